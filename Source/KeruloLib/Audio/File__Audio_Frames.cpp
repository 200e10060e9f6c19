/*
 * Finds and counts the frames of audio whose frames begin with a recognizable header. Sync_Seek
 * skips junk until Frames_Check sees frames that follow each other, Sync_Verify tests that a frame
 * still begins at the cursor, and Frame_Count accepts and fills the stream once enough frames came
 * in a row. They share Frames_In_Sync: losing the sync sets it to 0, and the count starts over.
 */
#include "KeruloLib/Audio/File__Audio_Frames.h"

namespace
{
constexpr size_t Begin_Size = 3;
constexpr uint64_t Junk_Limit = 8 * 1024 * 1024; ///< between frames: what comes behind more tells nothing new
}

File__Audio_Frames::File__Audio_Frames(size_t Size_Of_Header)
    : Frame_Header_Size(Size_Of_Header)
{
    Frame_Count_Limit = 128;
    Sync_Required = true;
    Sync_Budget = 0x10000;
}

bool File__Audio_Frames::Sync_Seek()
{
    if (Junk_Bytes > Junk_Limit)
    {
        Streams_Fill();
        Parse_Finish();
        return false;
    }
    // Tags passed on the way don't count as junk: if the cursor moves by 1000 bytes, 400 of them
    // fed to tags, the junk grows by 600.
    const uint64_t Begin = Buffer_Cursor - Tag_Bytes_Fed;
    const bool Found = Frame_Seek();
    Junk_Bytes += Buffer_Cursor - Tag_Bytes_Fed - Begin;
    return Found;
}

bool File__Audio_Frames::Frame_Seek()
{
    for (;;)
    {
        bool Is_End = false;
        if (!Tag_Sync_Check(Is_End))
            return false;
        if (Is_End)
            return true;
        if (Buffer_Length - Buffer_Cursor < Begin_Size)
            return false;
        if (const auto Result = Frames_Check(); Result != Check::Refused)
            return Result == Check::Found;
        // Moves by at least one byte, as the refused position would otherwise be checked again for
        // ever.
        do
            Buffer_Cursor++;
        while (Buffer_Length - Buffer_Cursor >= Begin_Size && !Tag_May_Begin() &&
               !Frame_Begins(Buffer_Data + Buffer_Cursor));
    }
}

// Follows the lengths of two frames and wants a third to begin behind them, since a header alone
// is easily found by chance: with lengths of 417 and 418 it must be at offset 835. Unsure means
// that the buffer ends too early to decide.
File__Audio_Frames::Check File__Audio_Frames::Frames_Check()
{
    const uint8_t* const Begin = Buffer_Data + Buffer_Cursor;
    const size_t Left = Buffer_Length - Buffer_Cursor;
    size_t Offset = 0;
    for (int Frame = 0; Frame < 2; Frame++)
    {
        if (!Frame_Begins(Begin + Offset))
            return Check::Refused;
        if (Left - Offset < Frame_Header_Size)
            return Check::Unsure;
        const size_t Length = Frame_Length(Begin + Offset);
        if (!Length)
            return Check::Refused;
        Offset += Length;

        const uint64_t End = Buffer_Origin + Buffer_Cursor + Offset;
        if (Is_Subparser && Offset == Left)
            return Check::Found;
        if (!Is_Subparser && End >= Audio_Data_End())
            return End == Audio_Data_End() && Last_Frames_Suffice() ? Check::Found : Check::Refused;
        if (Offset > Left || Left - Offset < Begin_Size)
            return Check::Unsure;
        bool Is_End = false;
        if (!Tag_Sync_Check(Is_End, Offset))
            return Check::Unsure;
        if (Is_End)
            return Last_Frames_Suffice() ? Check::Found : Check::Refused;
    }
    return Frame_Begins(Begin + Offset) ? Check::Found : Check::Refused;
}

/// A header that fits the end of a file by chance is common. One or two frames are enough only where the stream begins
/// with them, or in a stream that is known.
bool File__Audio_Frames::Last_Frames_Suffice() const
{
    return Is_Subparser || Sync_First_Offset != Unknown || Buffer_Origin + Buffer_Cursor == Tag_Bytes_Start;
}

bool File__Audio_Frames::Sync_Verify()
{
    if (!Tag_Parser_Feed() || Buffer_Length - Buffer_Cursor < Begin_Size)
        return false;
    if (Frame_Begins(Buffer_Data + Buffer_Cursor))
        return true;

    // The result is true here too, as false is for too few bytes; the loss of the sync shows in
    // Sync_Locked.
    Frames_In_Sync = 0;
    Sync_Locked = false;
    return true;
}

void File__Audio_Frames::Audio_End_Reached()
{
    // A short stream may end before enough frames came for acceptance; even one frame in sync is
    // accepted here.
    if (!Frames_In_Sync)
        return;
    Parse_Accept();
    Streams_Fill();
}

bool File__Audio_Frames::Frame_Count(uint64_t Frames_To_Accept, double Seconds)
{
    Frame_Counter++;
    Frame_Duration = Seconds;
    const bool Is_Cut = !Is_Subparser && Frame_End() > Audio_Data_End();
    if (Seconds > 0 && !Is_Cut)
        Sound.Frame_Add(Span_Header_Size + Span_Size, Seconds);
    // The last one may be cut, or have no more than the header of another behind it.
    if (Frame_End() + Frame_Header_Size >= Audio_Data_End())
        Frame_Count_Limit = Frames_In_Sync;
    // Counted after the limit was lowered: with 5 frames so far the limit becomes 5 and the count
    // 6, so this last frame accepts and fills the stream.
    Frames_In_Sync++;
    if (Is_Subparser || Frames_In_Sync >= std::min(Frames_To_Accept, Frame_Count_Limit))
        Parse_Accept();
    if (!Is_Filled() && Frames_In_Sync >= Frame_Count_Limit)
    {
        Streams_Fill();
        Error_Factor = 64; // damage behind it doesn't undo the description
        const bool All_Wanted = Sound.Bytes() && !Sound_Length_Told && Library_Settings::Get().ParseSpeed_Read() >= 1;
        Frames_Skipped = !All_Wanted && Frame_End() < Audio_Data_End();
        if (Is_Subparser || !All_Wanted)
            return true;
    }
    if (Is_Cut && Is_Accepted())
        Parse_Finish(); // with the tags that it runs into
    return false;
}

void File__Audio_Frames::Frame_Refuse()
{
    Span_Offset = Span_Size;
    if (Sync_Required)
    {
        // Just one byte is given up, so that a true frame beginning inside the false one can still
        // be found.
        Span_Offset = 1;
        Sync_Locked = false;
        Frames_In_Sync = 0;
    }
    Span_Length_Set(Span_Offset);
}
