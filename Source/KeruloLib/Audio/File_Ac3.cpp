#include "KeruloLib/Audio/File_Ac3.h"

#include "KeruloLib/Audio/Ac3_Tables.h"

#include <utility>

namespace
{
/// Of frames whose checksum is wrong. Sync words that stand there by chance come to this in no stream of sound.
constexpr uint64_t Refused_Limit = 16 * 1024 * 1024;

constexpr uint8_t Ac3_Bsid_Maximum = 8;
constexpr uint8_t Eac3_Bsid_Minimum = 11;
constexpr uint8_t Eac3_Bsid = 16;

enum Element : uint8_t
{
    Element_Frame,
    Element_Access_Unit,
};

constexpr uint32_t Major_Sync_Truehd = 0xF8726FBA;
constexpr uint32_t Major_Sync_Mlp = 0xF8726FBB;

/// In 16-bit words by half of frmsizecod, then fscod (ATSC A/52, table 5.18). At 44.1 kHz an odd code has a word more.
constexpr uint16_t Ac3_Frame_Words[][3] = {
    {64, 69, 96},
    {80, 87, 120},
    {96, 104, 144},
    {112, 121, 168},
    {128, 139, 192},
    {160, 174, 240},
    {192, 208, 288},
    {224, 243, 336},
    {256, 278, 384},
    {320, 348, 480},
    {384, 417, 576},
    {448, 487, 672},
    {512, 557, 768},
    {640, 696, 960},
    {768, 835, 1152},
    {896, 975, 1344},
    {1024, 1114, 1536},
    {1152, 1253, 1728},
    {1280, 1393, 1920},
};

/// Of a whole frame without its sync word, it is 0.
constexpr auto Crc_Table = [] {
    std::array<uint16_t, 256> Table = {};
    for (uint32_t Index = 0; Index < Table.size(); Index++)
    {
        uint32_t Value = Index << 8;
        for (int Bit = 0; Bit < 8; Bit++)
            Value = Value << 1 ^ (Value & 0x8000 ? 0x8005 : 0);
        Table[Index] = static_cast<uint16_t>(Value);
    }
    return Table;
}();

bool Crc_Matches(std::span<const uint8_t> Frame)
{
    uint16_t Crc = 0;
    for (const auto Byte : Frame.subspan(2))
        Crc = static_cast<uint16_t>(Crc << 8 ^ Crc_Table[Crc >> 8 ^ Byte]);
    return !Crc;
}

bool Sync_Word_At(const uint8_t* Data)
{
    return Data[0] == 0x0B && Data[1] == 0x77;
}

/// Of the frame whose first 6 bytes these are; 0 for none.
size_t Frame_Size(const uint8_t* Header)
{
    const uint8_t Bsid = Header[5] >> 3;
    if (Bsid <= Ac3_Bsid_Maximum)
    {
        const uint8_t Rate = Header[4] >> 6;
        const uint8_t Code = Header[4] & 0x3F;
        if (Rate > 2 || Code / 2u >= std::size(Ac3_Frame_Words))
            return 0;
        return 2 * (Ac3_Frame_Words[Code / 2][Rate] + (Rate == 1 ? Code % 2 : 0));
    }
    if (Bsid < Eac3_Bsid_Minimum || Bsid > Eac3_Bsid)
        return 0;
    return 2 * (((Header[2] & 7u) << 8 | Header[3]) + 1);
}
}

File_Ac3::File_Ac3()
{
    Sync_Required = true;
    Sync_Budget = 32768;
    Frame_Count_Limit = 64;
}

bool File_Ac3::File_Header_Probe()
{
    if (Box_Ac3_Pending || Box_Eac3_Pending)
        return true;
    if (Span_Left() < 4)
        return false;
    constexpr uint32_t Matroska = 0x1A45DFA3;
    if (Buffer_Peek_Int32BE() != Matroska)
        return true;
    Parse_Reject();
    return false;
}

// ---- Synchronisation

/// Whether a frame of AC-3 or E-AC-3 stands wholly at the cursor, which has at least 6 bytes.
bool File_Ac3::Frame_At_Cursor()
{
    const uint8_t* const Frame = Buffer_Data + Buffer_Cursor;
    const size_t Size = Frame_Size(Frame);
    if (Size < 6 || Size > Buffer_Length - Buffer_Cursor)
        return false;
    if (Crc_Matches({Frame, Size}))
        return true;
    Refused_Bytes += Size;
    return false;
}

/// Units of TrueHD are never searched for: they are found behind the AC-3 that comes with them.
bool File_Ac3::Sync_Seek()
{
    if (Box_Ac3_Pending || Box_Eac3_Pending)
        return true;
    for (; Buffer_Length - Buffer_Cursor >= 8; Buffer_Cursor++)
    {
        const uint8_t* const Data = Buffer_Data + Buffer_Cursor;
        if (Integer_BE<4>(Data + 4) != Major_Sync_Mlp)
        {
            if (!Sync_Word_At(Data))
                continue;
            if (Frame_Size(Data) > Buffer_Length - Buffer_Cursor)
                return false;
            if (Refused_Bytes > Refused_Limit)
            {
                Parse_Finish();
                return false;
            }
            if (!Frame_At_Cursor())
                continue;
        }
        Parse_Accept();
        return true;
    }
    return false;
}

/// A frame that is damaged ends the parsing: the stream was described by those before it.
bool File_Ac3::Sync_Verify()
{
    if (Box_Ac3_Pending || Box_Eac3_Pending)
        return true;
    if (Buffer_Length - Buffer_Cursor < 6)
        return false;
    if (Sync_Word_At(Buffer_Data + Buffer_Cursor))
        return Frame_At_Cursor();
    // Anything else is TrueHD, when that follows every frame.
    const uint64_t Followed = Hd_After_Core_Count + (Hd_After_Core ? 0 : 1);
    return !Core_Seen || (Frame_Count && Followed == Frame_Count && bsid <= Ac3_Bsid_Maximum);
}

void File_Ac3::Span_Header_Read()
{
    if (Span_Left() >= 6 && Sync_Word_At(Buffer_Data + Buffer_Cursor))
    {
        Span_Code_Set(Element_Frame);
        Span_Length_Set(Frame_Size(Buffer_Data + Buffer_Cursor));
        return;
    }
    size_t Words = Buffer_Read_Int16BE() & 0xFFF;
    Buffer_Skip_Bytes(2); // input timing
    if (Words < 2)
    {
        Words = 2;
        Sync_Locked = false;
    }
    Span_Code_Set(Element_Access_Unit);
    Span_Length_Set(Words * 2);
}

void File_Ac3::Span_Data_Read()
{
    if (Span_Code == Element_Frame)
        Syncframe_Read();
    else
        Access_Unit_Read();
}

void File_Ac3::Frame_Count_Check()
{
    if (Is_Filled() || Frame_Count < Frame_Count_Limit)
        return;
    if (Eac3_Seen && !Program_Last.Size)
        return; // frames with further channels may follow
    Streams_Fill();
    if (Library_Settings::Get().ParseSpeed_Read() < 1)
        Parse_Finish();
}

// ---- Frames of AC-3 and E-AC-3

void File_Ac3::Syncframe_Read()
{
    const uint64_t Size = Span_Size;
    const bool Is_Last = Buffer_Origin + Buffer_Cursor + Size == Input_Size;
    bsid = Buffer_Data[Buffer_Cursor + 5] >> 3;
    if (bsid <= Ac3_Bsid_Maximum)
        Ac3_Header_Read();
    else
        Eac3_Header_Read();
    Bits_Detach();
    if (!Span_Is_Healthy())
        return;
    Span_Skip();

    Parse_Accept();
    Program_Current.Size += Size;
    if (!std::exchange(Core_Seen, true))
        Frame_Count = 0;
    if (Is_Last)
        Frame_Count_Limit = Frame_Count;
    Frame_Count++;
    Hd_After_Core = false;
    Frame_Count_Check();
}

void File_Ac3::Ac3_Header_Read()
{
    Eac3_Program_Begin();
    numblks = 6;

    Buffer_Skip_Bytes(4); // sync word, crc1
    Bits_Attach();
    fscod = Bits_Read_U8(2);
    frmsizecod = Bits_Read_U8(6);
    Bits_Skip(5); // bsid
    bsmod = Bits_Read_U8(3);
    acmod = Bits_Read_U8(3);
    if (acmod & 1 && acmod != 1)
        Bits_Skip(2); // cmixlev
    if (acmod & 4)
        Bits_Skip(2); // surmixlev
    if (acmod == 2)
        dsurmod = Bits_Read_U8(2);
    lfeon = Bits_Read_Flag();

    const auto Optional_Skip = [this](size_t Count) {
        if (Bits_Read_Flag())
            Bits_Skip(Count);
    };
    const auto Gain_Read = [this]() -> std::optional<uint8_t> {
        if (Bits_Read_Flag())
            return Bits_Read_U8(8);
        return {};
    };
    const auto Dialnorm = Bits_Read_U8(5);
    const auto Compr = Gain_Read();
    Optional_Skip(8); // langcod
    Optional_Skip(7); // mixlevel, roomtyp
    if (!acmod)
    {
        Bits_Skip(5); // the same of the second channel
        Optional_Skip(8);
        Optional_Skip(8);
        Optional_Skip(7);
    }
    Bits_Skip(2);      // copyrightb, origbs
    Optional_Skip(14); // timecod1
    Optional_Skip(14); // timecod2
    if (Bits_Read_Flag())
        Bits_Skip((Bits_Read_U8(6) + 1) * 8u); // addbsi

    // The first audio block
    Bits_Skip(2u * Ac3_Channels[acmod]); // blksw, dithflag
    const auto Dynrng = Gain_Read();
    if (Span_Is_Healthy() && !Core_Seen)
    {
        dialnorm = Dialnorm;
        compr = Compr;
        dynrng = Dynrng;
    }
}

/// The program that came before is complete.
void File_Ac3::Eac3_Program_Begin()
{
    if (Program_Current.Size)
        Program_Last = std::exchange(Program_Current, {});
    Is_Main_Program = true;
}

void File_Ac3::Eac3_Header_Read()
{
    Buffer_Skip_Bytes(2); // sync word
    Bits_Attach();
    const bool Is_Dependent = Bits_Read_U8(2) == 1;
    const auto Substream = Bits_Read_U8(3);
    Bits_Skip(11); // frmsiz
    const auto Rate = Bits_Read_U8(2);
    const auto Rate_Low_Or_Blocks = Bits_Read_U8(2);
    const auto Mode = Bits_Read_U8(3);
    const bool Has_Lfe = Bits_Read_Flag();
    Bits_Skip(10); // bsid, dialnorm
    for (int Channel = 0; Channel < (Mode ? 1 : 2); Channel++)
    {
        if (Channel)
            Bits_Skip(5); // dialnorm2
        if (Bits_Read_Flag())
            Bits_Skip(8); // compr
    }
    const uint16_t Channel_Map = Is_Dependent && Bits_Read_Flag() ? Bits_Read_U16(16) : 0;
    if (!Span_Is_Healthy())
        return;

    Eac3_Seen |= bsid == Eac3_Bsid;
    if (!Is_Dependent)
    {
        Is_Main_Program = !Substream;
        if (!Substream)
            Eac3_Program_Begin();
    }
    if (!Is_Main_Program)
        return; // a program of its own, that goes along
    if (Is_Dependent)
    {
        Program_Current.Channel_Map |= Channel_Map;
        return;
    }
    constexpr uint8_t Blocks[] = {1, 2, 3, 6};
    fscod = Rate;
    fscod2 = Rate_Low_Or_Blocks;
    numblks = Rate == 3 ? 6 : Blocks[Rate_Low_Or_Blocks];
    acmod = Mode;
    lfeon = Has_Lfe;
}

// ---- Access units of MLP and TrueHD

void File_Ac3::Access_Unit_Read()
{
    if (Span_Left() < 3)
    {
        Span_Data_Short();
        return;
    }
    if (Buffer_Peek_Int24BE() == Major_Sync_Mlp >> 8 && !Major_Sync_Read())
        return;
    if (Major_Sync_Seen)
    {
        uint64_t Payload_Size = 0;
        for (uint8_t Substream = 0; Substream < Hd_Substreams; Substream++)
        {
            const auto Entry = Buffer_Read_Int16BE();
            if (Entry & 0x8000)
                Buffer_Skip_Bytes(2); // extra substream word
            Payload_Size = (Entry & 0xFFF) * 2;
        }
        // Extended streams have data of their own behind the substreams.
        if (Span_Is_Healthy() && (Payload_Size > Span_Left() || (Payload_Size < Span_Left() && !Hd_Extended)))
            Span_Data_Short();
        if (!Span_Is_Healthy())
            return;
    }
    Span_Skip();

    if (!Core_Seen)
        Frame_Count++;
    if (!std::exchange(Hd_After_Core, true))
        Hd_After_Core_Count++;
    Frame_Count_Check();
}

/// False when the unit can't be read on.
bool File_Ac3::Major_Sync_Read()
{
    const auto Format = static_cast<uint8_t>(Buffer_Read_Int32BE());
    if (Format != (Major_Sync_Truehd & 0xFF) && Format != (Major_Sync_Mlp & 0xFF))
    {
        Span_Skip();
        return false;
    }
    const auto Info = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(6); // signature, flags
    const auto Peak_Data_Rate = Buffer_Read_Int16BE() & 0x7FFF;
    const auto Substreams = Buffer_Read_Int8() >> 4;
    Buffer_Skip_Bytes(8);
    const bool Is_Extended = Buffer_Read_Int8() & 1 && Format == (Major_Sync_Truehd & 0xFF);
    if (Is_Extended)
        Buffer_Skip_Bytes((Buffer_Peek_Int8() >> 4) * 2 + 2);
    Buffer_Skip_Bytes(2); // checksum
    if (!Span_Is_Healthy())
        return false;

    Major_Sync_Seen = true;
    Hd_Format_Sync = Format;
    Hd_Extended = Is_Extended;
    Hd_Peak_Data_Rate = static_cast<uint16_t>(Peak_Data_Rate);
    Hd_Substreams = static_cast<uint8_t>(Substreams);
    if (Format == (Major_Sync_Truehd & 0xFF))
    {
        Hd_Sampling_1 = Hd_Sampling_2 = Info >> 28;
        Hd_Assignment_6ch = Info >> 15 & 0x1F;
        Hd_Assignment_8ch = Info & 0x1FFF;
        Hd_Quantization_1 = Hd_Quantization_2 = 24;
    }
    else
    {
        Hd_Quantization_1 = Info >> 28;
        Hd_Quantization_2 = Info >> 24 & 0xF;
        Hd_Sampling_1 = Info >> 20 & 0xF;
        Hd_Sampling_2 = Info >> 16 & 0xF;
        Hd_Assignment_6ch = Info & 0x1F;
        Hd_Assignment_8ch = Hd_Assignment_6ch;
        if (Substreams == 1)
        {
            Hd_Quantization_2 = Hd_Quantization_1;
            Hd_Sampling_2 = Hd_Sampling_1;
        }
    }
    Parse_Accept();
    return true;
}
