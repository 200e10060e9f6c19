#include "KeruloLib/Dv/File_DvDif.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{
constexpr size_t Block_Size = DvDif_System::Block_Size;
constexpr ptrdiff_t Block_Step = Block_Size;
constexpr size_t Sequence_Blocks = DvDif_System::Sequence_Blocks;

constexpr size_t In_Order_Needed = 16;       ///< blocks that tell DV from anything else
constexpr size_t In_Order_Needed_Inside = 3; ///< when a container says that it is DV

/// A stream whose frames have less than a tenth of the smallest size was made to keep us busy, and so was a container
/// that tells of as many without data.
constexpr uint64_t Frames_Always = 10000;
constexpr uint64_t Frame_Size_Least = DvDif_Frame_Smallest / 10;

/// The byte of a block's ID that tells its DIF sequence. The two blocks behind it overrule it: it may be damaged.
uint8_t Sequence_Id(const uint8_t* Block, size_t Place)
{
    const uint8_t* const Next = Block + Block_Size;
    const bool Is_Followed = Place + 2 < Sequence_Blocks && DvDif_Id_Fits(DvDif_Id_Read(Next), Place + 1) &&
                             DvDif_Next_Follows(Next, Place + 1);
    return Is_Followed ? Next[1] : Block[1];
}

/// In this many bytes at the beginning of a file DV must be found.
constexpr size_t Beginning_Size = 4 * DvDif_System::Sequence_Size;

/// Foreign bytes before the first frame, and those behind them that show whether it is followed by others: the largest
/// frame, and the sequence behind it.
constexpr size_t Foreign_Size_Maximum = 64 * 1024;
constexpr size_t Frames_Shown_Size = DvDif_Frame_Largest + DvDif_System::Sequence_Size;
}

void File_DvDif::Buffer_Parse()
{
    if (Analysis_Is_On())
    {
        Reporter.Host_Check(*Settings);
        Settings->Progress_Report(Buffer_Origin, Input_Size);
    }
    if (May_Begin_Late && !Beginning_Find())
        return;
    const uint8_t* const Begin = Buffer_Data + Buffer_Cursor + Span_Offset;
    Span_Offset += Blocks_Read(Begin, Buffer_Data + Buffer_Cursor + Span_Size, false);
    if (Is_Enough)
        Parse_Finish();
}

/// Passes over foreign bytes at the beginning. False: there is no DV, or more must be known first.
bool File_DvDif::Beginning_Find()
{
    const uint8_t* const Begin = Buffer_Data + Buffer_Cursor;
    if (Span_Size < Foreign_Size_Maximum + Frames_Shown_Size && Buffer_Origin + Buffer_Length < Input_Size)
        return false;
    const size_t Searched = std::min(Span_Size, Foreign_Size_Maximum + DvDif_Blocks_Follow_Size);
    Span_Offset = DvDif_Blocks_Find({Begin, Searched});
    May_Begin_Late = false;
    Is_Found_Late =
        Span_Offset < Searched && !Is_Archive() && DvDif_Frames_Follow({Begin + Span_Offset, Begin + Span_Size});
    if (!Is_Found_Late)
        Parse_Reject();
    return Is_Found_Late;
}

/// Archives and disc images hold a tape as it is, behind their own beginning.
bool File_DvDif::Is_Archive() const
{
    static constexpr struct
    {
        uint64_t Offset;
        std::string_view Text;
    } Signatures[] = {
        {0, "!<arch>\n"},  // ar
        {0, "0707"},       // cpio
        {0, "\xC7\x71"},   // the same in binary
        {0, "\x71\xC7"},   // on big-endian machines
        {0, "xar!"},       // XAR
        {0, "hsqs"},       // SquashFS
        {0, "MSWIM"},      // WIM
        {0, "\x60\xEA"},   // ARJ
        {2, "-lh0-"},      // LHA
        {54, "FAT1"},      // a small disk
        {0x8001, "CD001"}, // ISO 9660
    };
    return std::ranges::any_of(Signatures, [this](const auto& Signature) {
        const uint64_t Offset = Signature.Offset - Buffer_Origin;
        return Signature.Offset >= Buffer_Origin && Offset + Signature.Text.size() <= Buffer_Length &&
               !std::memcmp(Buffer_Data + Offset, Signature.Text.data(), Signature.Text.size());
    });
}

/// Reads whole blocks, and tells how many bytes it is done with: some blocks are only understood with the next one.
size_t File_DvDif::Blocks_Read(const uint8_t* const Begin, const uint8_t* const End, bool Is_Rest)
{
    const uint8_t* Block = Begin;
    while (static_cast<size_t>(End - Block) >= Block_Size && !Is_Enough)
    {
        if (Gap_Open)
        {
            Block = Gap_Search(Block, End);
            if (Gap_Open)
                break;
            continue;
        }
        const auto Id = DvDif_Id_Read(Block);
        if (DvDif_Id_Fits(Id, Place))
        {
            const bool Tells_Times = Place < 6;
            const bool Is_Next_Known = static_cast<size_t>(End - Block) >= Block_Size + DvDif_Blocks_Follow_Size;
            if (Tells_Times && !Is_Next_Known && !Is_Rest)
                break;
            if ((!Place || Order_Lost) && (!Sequence_Begin(Block, End, Is_Rest) || Is_Enough))
                break;
            In_Order++;
            // Bytes that are missing within a block spoil the times it tells; then the next one is out of step.
            const uint32_t Next = Tells_Times && Is_Next_Known ? DvDif_Id_Read(Block + Block_Size) : 0;
            if (!(Next & DvDif_Id_Bits) || DvDif_Id_Fits(Next, DvDif_Place_After(Place)) ||
                DvDif_Blocks_Follow(Block + Block_Size))
                Block_Read(Block);
            Id_Last = Id;
        }
        else if (!(Id & DvDif_Id_Bits))
            Null_Block_Read();
        else if (Gap_Begin(Block, Block - Begin < Block_Step ? Block_Last.data() : Block - Block_Size, End, Is_Rest))
            continue;
        else
            break;
        Block += Block_Size;
        Place = DvDif_Place_After(Place);
        if (Place > 6 && Is_Accepted() && !Order_Lost)
            Block = Video_Blocks_Read(Block, End);
    }
    if (Block - Begin >= Block_Step)
        std::copy_n(Block - Block_Size, Block_Size, Block_Last.begin());
    else if (Block != Begin)
        Block_Last = {};
    return static_cast<size_t>(Block - Begin);
}

/// A block that stands where it should.
void File_DvDif::Block_Read(const uint8_t* Block)
{
    Reader.Read(Block);
    if (Is_Accepted() || !System.Is_Known() || In_Order < (Is_Subparser ? In_Order_Needed_Inside : In_Order_Needed))
        return;
    Parse_Accept();
    if (!Is_Subparser)
        Stream_Field_Set(General_Format, u"DV", Field_Write::Replace);
}

/// The video blocks up to the next audio block.
const uint8_t* File_DvDif::Video_Blocks_Read(const uint8_t* const Begin, const uint8_t* End)
{
    const size_t Left = std::min((Sequence_Blocks - Place) % 16, static_cast<size_t>(End - Begin) / Block_Size);
    const size_t Count = Reader.Video_Read(Begin, std::span(DvDif_Ids).subspan(Place, Left));
    if (Count)
        Id_Last = DvDif_Id_Read(Begin + (Count - 1) * Block_Size);
    Place = (Place + Count) % Sequence_Blocks;
    return Begin + Count * Block_Size;
}

/// The last bytes of a sample or of the stream: nothing comes behind them.
void File_DvDif::Rest_Read()
{
    if (Buffer_Cursor + Span_Offset < Buffer_Length)
        Blocks_Read(Buffer_Data + Buffer_Cursor + Span_Offset, Buffer_Data + Buffer_Length, true);
}

void File_DvDif::Null_Block_Read()
{
    const auto Is_Complete = [this] { return !Is_Sampled && Frame_Open && Frame.Blocks >= System->Frame_Blocks(); };
    if (!Frames_Found && Is_Complete())
        System.Surplus_Add(); // no frame has shown yet how many sequences they have
    if (Is_Complete())
        Frame_Begin(); // this was its header
    Order_Lost = true;
    if (!Frame_Open)
    {
        Lead_Blocks++;
        return;
    }
    Frame.Blocks++;
    Frame.Null_Blocks++;
}

/// A header block, or a block behind some that are missing. False: what follows it must be known first.
bool File_DvDif::Sequence_Begin(const uint8_t* Block, const uint8_t* End, bool Is_Rest)
{
    const bool Is_Followed = static_cast<size_t>(End - Block) >= DvDif_Blocks_Follow_Size;
    if (!Is_Followed && !Is_Rest)
        return false;
    const uint8_t Id = Is_Followed ? Sequence_Id(Block, Place) : Block[1];
    Run_End();
    System.Id_Add(Id);
    if (!Is_Sampled)
    {
        if (!Frame_Open)
            Stream_Begin(System->Position(Id, Place));
        else if (Frame_Is_Over(Id) && !(Is_Followed && Is_Sequence_Repeated(Block)))
        {
            // In a frame that isn't complete the number of a single sequence may be damaged.
            const uint8_t* const Next = Block + Block_Size;
            const bool Is_Complete = Frame.Blocks >= System->Frame_Blocks();
            if (Is_Complete || !Is_Followed || Next[1] == Id ||
                !DvDif_Id_Fits(DvDif_Id_Read(Next), DvDif_Place_After(Place)))
                Frame_Begin();
        }
    }
    if (!Frame.Has_Data)
        Frame.Is_Second_Pair = !(Id & 0x04);
    const size_t Sequence = Id >> 4;
    Positions[System->Dif_Channel(Id)] = Sequence * Sequence_Blocks + Place;
    const bool Are_Pairs_Mixed = System->Dif_Channels == 4 && !System.Are_Pairs_Told();
    Run_Places = Are_Pairs_Mixed ? nullptr : &Places_Read[Id >> 2 & 3][Sequence];
    Run_Begin = Place;
    Order_Lost = false;
    return true;
}

/// Whether a sequence belongs to the next frame. Each frame begins with sequence 0 of the first DIF channel; when that
/// is missing, the sequences go back nevertheless.
bool File_DvDif::Frame_Is_Over(uint8_t Id) const
{
    const uint64_t Usual = System->Frame_Blocks();
    const bool Has_Pairs = System->Dif_Channels == 4;
    const bool Is_First = !(Id >> 4) && !(Id & 0x08) && ((Id & 0x04) || !Has_Pairs);
    if (Is_First && Frame.Blocks >= Usual)
        return true;
    if (Is_First && !Place)
    {
        if (Has_Pairs && !System.Are_Pairs_Told() && Frame.Blocks == Usual / 2)
            return false; // some writers don't tell the pairs apart

        return Frame.Has_Data || Frame.Blocks >= Usual / 2; // else NULL blocks took its beginning
    }
    const size_t Step_Back = Frame.Blocks < Usual ? Sequence_Blocks : 0;
    return (Id >> 4) * Sequence_Blocks + Place + Step_Back <= Positions[System->Dif_Channel(Id)];
}

/// Whether a header begins the sequence that came last once more, of the same frame: it has its timecode. Blocks come
/// again in the groups of six that the transfer carries.
bool File_DvDif::Is_Sequence_Repeated(const uint8_t* Block) const
{
    const uint8_t* const Subcode = Block + Block_Size;
    return !Place && DvDif_Place_Of(Id_Last) >= 5 && Frame.Timecode.Valid && Block[1] == (Id_Last >> 8 & 0xFF) &&
           Subcode[30] == 0x13 && Frame.Timecode.Frame_Equals(DvDif_Time_Record(Subcode + 31));
}

/// Behind blocks that followed one another: those that had come before stand in the place of others.
void File_DvDif::Run_End()
{
    Places* const Read = std::exchange(Run_Places, nullptr);
    if (!Read)
        return;
    const size_t Run_Size = DvDif_Place_Of(Id_Last) + 1 - Run_Begin;
    const Places Run = Places().set() >> (Sequence_Blocks - Run_Size) << Run_Begin;
    Frame.Repeated_Blocks += (*Read & Run).count();
    *Read |= Run;
}

/// The first block with data, at that position of its frame. NULL blocks may stand before it, for hours.
void File_DvDif::Stream_Begin(uint64_t Position)
{
    const uint64_t Missing = std::min(Lead_Blocks, Position);
    Lead_Blocks -= Missing;
    Frame_Clear();
    Frame_Is_Rest = Position - Missing >= Sequence_Blocks;
    Frame.Null_Blocks = Missing;
    Frame.Blocks = Frame_Is_Rest ? Position : Missing;
}

// ---- Gaps

/// A block that doesn't stand where it should. Goes on behind missing blocks, passes over one with a damaged ID, or
/// opens a gap. False: what follows must be known first.
bool File_DvDif::Gap_Begin(const uint8_t*& Block, const uint8_t* Last, const uint8_t* End, bool Is_Rest)
{
    const auto Left = static_cast<size_t>(End - Block);
    const bool Is_Foreign_Possible =
        !Is_Accepted() && !Is_Subparser && !Is_Found_Late; // a container knows what it holds
    const bool Is_Searchable = Left >= Beginning_Size || Buffer_Origin + Buffer_Length >= Input_Size;
    if (Left < (Is_Rest ? Block_Size + DvDif_Id_Read_Size : DvDif_Blocks_Follow_Size) ||
        (Is_Foreign_Possible && !Is_Searchable))
    {
        Block += Is_Rest ? Block_Size : 0;
        return Is_Rest;
    }

    const size_t Place_Own = DvDif_Place_Of(DvDif_Id_Read(Block));
    if (Place_Own < Sequence_Blocks && DvDif_Next_Follows(Block, Place_Own))
    {
        Place = Place_Own;
        Order_Lost = true;
        return true;
    }
    const bool Is_Foreign =
        Is_Foreign_Possible && (Is_Archive() || !Gap_Is_Of_Dv(Block, Block + std::min(Left, Beginning_Size)));
    In_Order = 0;
    if (Is_Foreign)
    {
        Parse_Reject();
        Is_Enough = true;
        return true;
    }
    const uint8_t* const Next = Block + Block_Size;
    if (const size_t Place_Next = DvDif_Place_After(Place);
        DvDif_Id_Fits(DvDif_Id_Read(Next), Place_Next) && (Next[1] == (Id_Last >> 8 & 0xFF) || Place_Next <= 1))
    {
        Place = DvDif_Place_After(Place);
        Order_Lost = true;
        Block += Block_Size;
        return true;
    }
    // The bytes may have been lost within the last block, where its STA stood.
    if (uint32_t& Sta_Count = Frame.Sta_Counts[Id_Last >> 28]; (Id_Last & 0xE0) == Section_Video << 5 && Sta_Count)
        Sta_Count--;
    Gap_Size = 0;
    Gap_Open = Left < DvDif_Blocks_Follow_Size || !Header_Early_Read(Block, Last);
    return true;
}

/// Bytes that are missing at the end of a sequence bring the next header forward, into the block that was read last.
bool File_DvDif::Header_Early_Read(const uint8_t*& Block, const uint8_t* Last)
{
    if (DvDif_Id_Read(Last) != Id_Last)
        return false;
    std::array<uint8_t, Block_Size + DvDif_Blocks_Follow_Size> Bytes;
    std::copy_n(Block, DvDif_Blocks_Follow_Size, std::copy_n(Last, Block_Size, Bytes.begin()));
    const uint8_t* Header = Bytes.data() + 1;
    while (!DvDif_Sequence_Begins(Header))
        if (++Header == Bytes.data() + Block_Size)
            return false;

    if (const bool Is_Counted = !Place || Place > 6; Is_Counted && Frame.Blocks)
        Frame.Blocks--;
    Place = 0;
    Gap_End(System->Position(Header[1], Place));
    Sequence_Begin(Header, Bytes.data() + Bytes.size(), true);
    Block_Read(Header);
    Id_Last = DvDif_Id_Read(Header);
    In_Order = 1;
    Place = 1;
    Block += Header - Bytes.data();
    return true;
}

/// At the beginning of a file: whether DV goes on here. Some of its bytes may be missing, but other formats have some
/// of their own before it.
bool File_DvDif::Gap_Is_Of_Dv(const uint8_t* Block, const uint8_t* End) const
{
    uint64_t Offset = Buffer_Origin + static_cast<uint64_t>(Block - Buffer_Data);
    for (; static_cast<size_t>(End - Block) >= DvDif_Blocks_Follow_Size; Block++, Offset++)
        if (DvDif_Blocks_Follow(Block))
        {
            const bool Is_Begun = In_Order && Block[1] == (Id_Last >> 8 & 0xFF);
            return Offset <= DvDif_Position(Block) * Block_Size || Is_Begun || Lead_Blocks >= Sequence_Blocks;
        }
    return false;
}

/// Goes on where a DIF sequence begins, at whatever byte, or where the blocks are in step as before.
const uint8_t* File_DvDif::Gap_Search(const uint8_t* Byte, const uint8_t* End)
{
    while (static_cast<size_t>(End - Byte) >= DvDif_Blocks_Follow_Size)
    {
        const size_t Within = Gap_Size % Block_Size;
        const uint8_t* Found = !Within && DvDif_Blocks_Follow(Byte) ? Byte : nullptr;
        const size_t Count =
            std::min(Block_Size - Within, static_cast<size_t>(End - Byte) - DvDif_Blocks_Follow_Size + 1);
        // The third byte of a header block is 0.
        for (const uint8_t* Zero = Byte + 2; !Found && Zero < Byte + 2 + Count; Zero++)
        {
            Zero = static_cast<const uint8_t*>(std::memchr(Zero, 0, static_cast<size_t>(Byte + 2 + Count - Zero)));
            if (!Zero)
                break;
            if (DvDif_Sequence_Begins(Zero - 2))
                Found = Zero - 2;
        }
        Gap_Size += Found ? static_cast<size_t>(Found - Byte) : Count;
        if (Found)
        {
            Place = DvDif_Place_Of(DvDif_Id_Read(Found));
            Gap_End(System->Position(Found[1], Place));
            return Found;
        }
        Byte += Count;
    }
    return Byte;
}

/// Where the stream goes on, in its frame. Frames that would have fitted into the gap are lost.
void File_DvDif::Gap_End(uint64_t Position)
{
    Gap_Open = false;
    Order_Lost = true;
    const uint64_t Passed = Gap_Size / Block_Size;
    if (!Frame_Open)
    {
        Lead_Blocks += Passed;
        return;
    }
    const uint64_t Usual = System->Frame_Blocks();
    const uint64_t Reached = Frame.Blocks + Passed + Usual / 2;
    const uint64_t Begun = Is_Sampled || Reached < Position ? 0 : (Reached - Position) / Usual;
    Frame.Has_Gap |= !Begun || (Begun == 1 && !Position); // else the frames behind it show what is missing
    for (uint64_t Number = 0; Number < Begun; Number++)
        Frame_Begin();
}

// ---- Frames

void File_DvDif::Frame_Begin()
{
    Frame_End();
    Frame_Clear();
}

void File_DvDif::Frame_Clear()
{
    Frame = {};
    Frame.Is_Cut_Blindly = !Is_Sampled && !System.Is_Told();
    Frame_Open = true;
    Frame_Is_Rest = false;
    Positions = {};
    Places_Read = {};
    Run_Places = nullptr;
}

uint64_t File_DvDif::Frames_Possible() const
{
    return Frames_Always + Input_Size / Frame_Size_Least;
}

void File_DvDif::Frame_End()
{
    Run_End();
    System.Frame_End();
    Description.Frame_End(Frame.Is_Blank());
    if (const auto& Captions = Description.Captions())
        Captions_Feed(*Captions);
    if (!Analysis_Enabled)
    {
        Frames_Described += Frame_Open;
        Is_Enough |= Is_Accepted() && Is_Described();
        return;
    }
    if (!Frame_Open || Frame_Is_Rest)
        return;
    if (!Is_Accepted())
    {
        Lead_Samples.push_back(Frame.Begin); // nothing tells yet how many blocks it lacks
        return;
    }
    if (Frame.Blocks && Frames_Found - Frames_Dropped >= Frames_Possible())
    {
        Is_Enough = true;
        return;
    }
    if (!Frame.Blocks && Frames_Dropped++ >= Frames_Possible())
        return;
    const uint64_t Usual = System->Frame_Blocks();
    for (const auto& Begin : std::exchange(Lead_Samples, {}))
        Frames_Drop(1, Begin);
    Frames_Drop((std::exchange(Lead_Blocks, 0) + Usual / 2) / Usual);
    if (const auto* const Range = Stts_Range_Find())
        (Range->Is_Rounded ? Frame.Has_Rounded_Duration : Frame.Has_Other_Duration) = true;
    Frame_Add(Frame);
}

/// Frames that nothing is there of.
void File_DvDif::Frames_Drop(uint64_t Count, std::optional<double> Begin)
{
    Count = std::min(Count, Frames_Possible() - std::min(Frames_Possible(), Frames_Dropped));
    Frames_Dropped += Count;
    for (; Count; Count--)
    {
        DvDif_Frame_Record Dropped;
        Dropped.Begin = Begin;
        Dropped.Is_Cut_Blindly = !Is_Sampled && !System.Is_Told();
        Frame_Add(Dropped);
    }
}

void File_DvDif::Frame_Add(DvDif_Frame_Record& Found)
{
    Frames_Found++;
    Found.System = &*System;
    Found.Is_System_Told = System.Is_Told();
    Found.May_Be_50 = System.May_Be_50();
    Reporter.Frame_Add(Found);
}

void File_DvDif::Sample_Begin(uint64_t Number, std::optional<double> Seconds)
{
    if (Is_Finished())
        return;
    Sample_End();
    if (Bytes_Kept())
        Input_Reset(); // a frame that lacks its end doesn't shift those after it
    Is_Sampled = true;
    Frame_Clear();
    Sample_Number = Number;
    Place = 0;
    Order_Lost = true;
    Gap_Open = false;
    Frame.Begin = Seconds;
    Reporter.Drops().End.reset();                             // the track goes on
    Reporter.Drops().Longest = Input_Size / Frame_Size_Least; // a gap that is longer than any tape here is damage
}

/// The sample stands for a frame that was dropped, or it fills the time of the one before it, which a piece of a tape
/// may lack.
void File_DvDif::Samples_End(double Seconds, double Length)
{
    if (!DvDif_Sample_Is_Filler(Length, Frame_Seconds()))
        Reporter.Drops().End = Seconds;
    else if (!Is_Sampled)
        Reporter.Drops().First_Due = Seconds;
}

void File_DvDif::Sample_End()
{
    Rest_Read();
    if (Gap_Open)
        Gap_End(System->Frame_Blocks());
    Frame_End();
}

const Stts_Range* File_DvDif::Stts_Range_Find() const
{
    const uint64_t Number = Is_Sampled ? Sample_Number : Frames_Found;
    const auto Range = std::ranges::upper_bound(Stts_Ranges, Number, {}, &Stts_Range::End_Frame);
    return Range != Stts_Ranges.end() && Range->First_Frame <= Number ? &*Range : nullptr;
}
