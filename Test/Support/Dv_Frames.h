#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

/// The clock of a camera: timecodes and recording times.
struct Dv_Clock
{
    int Hours = 0;
    int Minutes = 0;
    int Seconds = 0;
    int Frames = 0;
    bool Drop_Frame = false;

    int Seconds_Of_Day() const { return (Hours * 60 + Minutes) * 60 + Seconds; }
    void Advance(int Rate)
    {
        if (++Frames < Rate)
            return;
        Frames = 0;
        if (++Seconds < 60)
            return;
        Seconds = 0;
        if (++Minutes == 60)
        {
            Minutes = 0;
            Hours = (Hours + 1) % 24;
        }
        if (Drop_Frame && Minutes % 10)
            Frames = 2;
    }
};

struct Dv_Format
{
    bool Is_50 = true;      ///< 625/50, else 525/60
    int Dif_Channels = 1;   ///< 2: DVCPRO 50, 4: DVCPRO HD with 1080 lines
    bool Recording = false; ///< with recording date and time, as from a camera
    Dv_Clock Timecode = {10, 0, 0, 0, false};
    Dv_Clock Recorded = {14, 30, 0, 0, false}; ///< on 2024-05-17

    int Rate() const { return Is_50 ? 25 : 30; }
    size_t Sequences() const { return Is_50 ? 12 : 10; }
};

/// One frame of DV as a camera writes it, and the ways in which a transfer spoils it.
class Dv_Frame
{
public:
    static constexpr size_t Block_Size = 80;
    static constexpr size_t Sequence_Blocks = 150;

    Dv_Frame(const Dv_Format& Frame_Format, uint8_t Arb)
        : Format(Frame_Format)
    {
        for (int Channel = 0; Channel < Format.Dif_Channels; Channel++)
            for (size_t Sequence = 0; Sequence < Format.Sequences(); Sequence++)
                Sequence_Append(
                    static_cast<uint8_t>(Sequence << 4 | (Channel & 1) << 3 | (Channel < 2 ? 0x07 : 0x03)), Arb);
    }

    /// A frame of a real file.
    explicit Dv_Frame(std::string Frame_Bytes)
        : Bytes(std::move(Frame_Bytes))
    {}

    /// The player hid errors: STA of that many video blocks, the first ones of the frame.
    void Video_Conceal(size_t Count, uint8_t Sta)
    {
        Blocks_Each(4, [&](uint8_t* Block) {
            if (Count && Count--)
                Block[3] = static_cast<uint8_t>(Sta << 4 | (Block[3] & 0x0F));
        });
    }

    /// The player could not read the audio of a run of sequences; of the second DIF channel with Fsc 1.
    void Audio_Lose(size_t First, size_t Count, int Fsc = 0)
    {
        Blocks_Each(3, [&](uint8_t* Block) {
            if (Block[1] >> 4 >= First && Block[1] >> 4 < First + Count && (Block[1] >> 3 & 1) == Fsc)
                for (size_t Byte = 8; Byte < Block_Size; Byte++)
                    Block[Byte] = Byte % 2 ? 0x00 : 0x80;
        });
    }

    /// The camera left a channel empty: the source packs of a run of sequences say so, and there is nothing to read.
    void Audio_Leave_Out(size_t First, size_t Count)
    {
        Audio_Lose(First, Count);
        Blocks_Each(3, [&](uint8_t* Block) {
            if (Block[3] == 0x50 && Block[1] >> 4 >= First && Block[1] >> 4 < First + Count)
                Block[5] |= 0x0F;
        });
    }

    /// No VAUX pack can be read, as on a tape that begins blank.
    void Vaux_Lose()
    {
        Blocks_Each(2, [&](uint8_t* Block) { std::fill(Block + 3, Block + Block_Size, uint8_t{0xFF}); });
    }

    /// The sequences from the given one on carry another timecode.
    void Timecode_Break(size_t First, const Dv_Clock& Other)
    {
        Blocks_Each(1, [&](uint8_t* Block) {
            if (Block[1] >> 4 >= First)
                for (size_t Ssyb = 0; Ssyb < 6; Ssyb++)
                    Clock_Write(Block + 3 + 8 * Ssyb + 4, Other);
        });
    }

    /// The header blocks say 525/60, whatever the frame is.
    void Headers_Say_525()
    {
        Blocks_Each(0, [](uint8_t* Block) { Block[3] &= 0x7F; });
    }

    /// Nothing was read.
    void Blocks_Clear(size_t First, size_t Count)
    {
        Bytes.replace(First * Block_Size, Count * Block_Size, Count * Block_Size, '\0');
    }

    /// Some video blocks belong to another frame.
    void Arb_Mix(size_t Count, uint8_t Arb)
    {
        Blocks_Each(4, [&](uint8_t* Block) {
            if (Count && Count--)
                Block[0] = static_cast<uint8_t>((Block[0] & 0xF0) | Arb);
        });
    }

    /// The camera began or ended a recording with this frame.
    void Recording_Mark(bool Starts, bool Ends)
    {
        Blocks_Each(3, [&](uint8_t* Block) {
            if (Block[3] == 0x51)
                Block[5] = static_cast<uint8_t>((Starts ? 0 : 0x80) | (Ends ? 0 : 0x40) | 0x3F);
        });
    }

    /// Every block of a section.
    void Blocks_Each(int Section, const std::function<void(uint8_t*)>& Change)
    {
        for (size_t Begin = 0; Begin < Bytes.size(); Begin += Block_Size)
            if (uint8_t* Block = reinterpret_cast<uint8_t*>(&Bytes[Begin]); Block[0] >> 5 == Section)
                Change(Block);
    }

    std::string Bytes;

private:
    static char Bcd(int Value, int Reserved) { return static_cast<char>(Value / 10 << 4 | Value % 10 | Reserved); }

    template<class Byte>
    static void Clock_Write(Byte* Payload, const Dv_Clock& Clock)
    {
        Payload[0] = Bcd(Clock.Frames, Clock.Drop_Frame ? 0x40 : 0);
        Payload[1] = Bcd(Clock.Seconds, 0x80);
        Payload[2] = Bcd(Clock.Minutes, 0x80);
        Payload[3] = Bcd(Clock.Hours, 0xC0);
    }

    std::string Clock_Pack(char Type, const Dv_Clock& Clock) const
    {
        std::string Pack(5, Type);
        Clock_Write(&Pack[1], Clock);
        return Pack;
    }

    std::string Source_Pack(char Type) const
    {
        const int Signal = Format.Dif_Channels == 4 ? 0x14 : Format.Dif_Channels == 2 ? 0x04 : 0;
        const char System = static_cast<char>((Format.Is_50 ? 0x20 : 0) | Signal | 0xC0);
        return Type == 0x50 ? std::string{Type, '\x50', '\x30', System, '\xC0'}
                            : std::string{Type, '\xFF', '\xFF', System, '\xFF'};
    }

    std::string Date_Pack(char Type) const { return {Type, '\xFF', Bcd(17, 0xC0), Bcd(5, 0xE0), Bcd(24, 0)}; }

    std::string Recorded_Pack(char Type) const
    {
        std::string Pack = Clock_Pack(Type, Format.Recorded);
        Pack[1] = '\xFF'; // cameras write no frame number
        return Pack;
    }

    void Block_Append(int Section, uint8_t Id, size_t Number, uint8_t Arb, const std::string& Data)
    {
        const size_t End = Bytes.size() + Block_Size;
        Bytes += static_cast<char>(Section << 5 | 0x10 | Arb);
        Bytes += static_cast<char>(Id);
        Bytes += static_cast<char>(Number);
        Bytes += Data;
        Bytes.resize(End, '\xFF');
    }

    std::string Aaux_Pack(size_t Sequence, size_t Number) const
    {
        switch (Number + (Sequence % 2 ? 3 : 0)) // the packs move with the sequence, so that no scratch takes them all
        {
        case 3:
            return Source_Pack(0x50);
        case 4:
            return {0x51, '\x3F', '\xFF', '\xA0', '\xFF'};
        case 5:
            return Format.Recording ? Date_Pack(0x52) : std::string(5, '\xFF');
        case 6:
            return Format.Recording ? Recorded_Pack(0x53) : std::string(5, '\xFF');
        default:
            return std::string(5, '\xFF');
        }
    }

    void Sequence_Append(uint8_t Id, uint8_t Arb)
    {
        Block_Append(0, Id, 0, Arb, {Format.Is_50 ? '\xBF' : '\x3F', '\x78', '\x78', '\x78', '\x78'});

        std::string Subcode;
        for (int Ssyb = 0; Ssyb < 6; Ssyb++)
            Subcode += std::string{'\x8F', static_cast<char>(0xF0 | Ssyb), '\xFF'} + Clock_Pack(0x13, Format.Timecode);
        for (size_t Number = 0; Number < 2; Number++)
            Block_Append(1, Id, Number, Arb, Subcode);

        std::string Vaux = Source_Pack(0x60) + std::string{0x61, '\x3F', '\xC8', '\xFC', '\xFF'};
        if (Format.Recording)
            Vaux += Date_Pack(0x62) + Recorded_Pack(0x63);
        for (size_t Number = 0; Number < 3; Number++)
            Block_Append(2, Id, Number, Arb, Vaux);

        for (size_t Number = 0; Number < 9; Number++)
        {
            Block_Append(3, Id, Number, Arb, Aaux_Pack(Id >> 4, Number) + std::string(72, '\x12'));
            for (size_t Video = 0; Video < 15; Video++)
                Block_Append(4, Id, 15 * Number + Video, Arb, {'\x0E', '\x52', '\x06'});
        }
    }

    Dv_Format Format;
};

using Dv_Frame_Change = std::function<void(size_t Number, Dv_Frame& Frame)>;

/// A stream of frames that follow each other; Change may spoil each of them, or take it out by emptying it.
inline std::string Dv_Stream_Make(Dv_Format Format, size_t Frames, const Dv_Frame_Change& Change = {})
{
    std::string Stream;
    for (size_t Number = 0; Number < Frames; Number++)
    {
        Dv_Frame Frame(Format, static_cast<uint8_t>(Number % 12));
        if (Change)
            Change(Number, Frame);
        Stream += Frame.Bytes;
        Format.Timecode.Advance(Format.Rate());
        Format.Recorded.Advance(Format.Rate());
    }
    return Stream;
}

/// The same for a stream of one DIF channel that ffmpeg made.
inline std::string Dv_Stream_Change(const std::string& Stream, const Dv_Frame_Change& Change)
{
    const size_t Sequences = Stream.at(3) & 0x80 ? 12 : 10;
    const size_t Frame_Size = Sequences * Dv_Frame::Sequence_Blocks * Dv_Frame::Block_Size;
    std::string Changed;
    for (size_t Number = 0; Number < Stream.size() / Frame_Size; Number++)
    {
        Dv_Frame Frame(Stream.substr(Number * Frame_Size, Frame_Size));
        Change(Number, Frame);
        Changed += Frame.Bytes;
    }
    return Changed;
}
