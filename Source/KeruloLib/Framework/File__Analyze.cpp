#include "KeruloLib/Framework/File__Analyze.h"

#include "KeruloLib/Framework/Known_Signatures.h"
#include "KeruloLib/Settings/Event.h"

#include <algorithm>

namespace
{
constexpr size_t Pending_Minimum = 32768;
constexpr uint64_t Unaccepted_Reach = 16 * 1024 * 1024; ///< no file is read further at the trial of a foreign format

// An input with more elements that are smaller on average is all overhead, and read no further.
constexpr uint64_t Elements_Always = 5'000'000; ///< a day of speech has fewer, whose silence is a byte every 20 ms
constexpr uint64_t Element_Size_Usual = 16;

uint64_t Error_Budget_Of(size_t Buffer_Size)
{
    return Buffer_Size > 16384 ? Buffer_Size >> 13 : 2;
}
}

File__Analyze::File__Analyze()
{
    Span_Stack[0].End = Unknown;
}

File__Analyze::~File__Analyze() = default;

void File__Analyze::Input_Open(uint64_t Size)
{
    Input_Size = Span_Stack[0].End = Size;
    Elements_Limit = Elements_Always + Input_Size / Element_Size_Usual;
    Input_Opened();
    if (Buffer_Origin > Input_Size)
    {
        Parse_Reject();
        return;
    }
    if (Jump_Target != Unknown)
    {
        Sync_Locked = false;
        Jump_Target = Unknown;
        Input_Buffer_Release();
    }
    Skip_Left = 0;
    for (const uint64_t Budget :
        {Library_Settings::Get().FormatDetection_MaximumOffset_Read(), Settings ? Settings->Sync_Budget_Read() : 0})
        if (Budget)
            Sync_Budget = Budget;
    if (Settings && Settings->IsSub_Read())
        Is_Subparser = true;
}

void File__Analyze::Input_Feed(const uint8_t* Data, size_t Size)
{
    Frame_Counter = 0;
    if (Status.Finished || !Buffer_Fill(Data, Size))
        return;
    Error_Budget = Error_Factor * Error_Budget_Of(Buffer_Length);
    Checkpoints_Wanted = Library_Settings::Get().ParseSpeed_Read() < 1;
    // A jump forgets the buffer, but the driver goes on reading behind it.
    const uint64_t End = Buffer_Origin + Buffer_Length;
    Input_Buffer_Loop();
    Bytes_Consumed += std::min(Buffer_Cursor, Buffer_Length);
    Input_Buffer_End(End);
    // Never left on the caller's bytes.
    Buffer_Data = Pending_Data.data();
}

void File__Analyze::Input_Close()
{
    if (Input_Size == Unknown)
    {
        Input_Size = Buffer_Origin + Buffer_Length;
        for (size_t Level = 0; Level <= Span_Level; Level++)
            Span_Stack[Level].End = std::min(Span_Stack[Level].End, Input_Size);
        Input_Feed(nullptr, 0);
    }
    Span_Levels_Close();
    Streams_Fill();
    Parse_Finish();
    Completeness.Tell(*this, Input_Size);
    Input_Buffer_Release();
    if (Settings)
    {
        Event_Parser_End Event;
        Event.Bytes_Consumed = Bytes_Consumed;
        Settings->Event_Send(&Event, sizeof(Event));
    }
}

void File__Analyze::Input_Reset()
{
    Bytes_Consumed += std::min(Buffer_Cursor, Buffer_Length);
    Input_Buffer_Release();
    Skip_Left = 0;
    Input_Jumped();
    if (Sync_Locked)
    {
        // What was counted up to here no longer spans the whole.
        for (const auto Kind : {Stream_Kind::General, Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text,
                 Stream_Kind::Chapters, Stream_Kind::Image})
        {
            const auto Duration = Generic_Field_Index(Kind, Generic_Field::Duration);
            if (Duration.Kind == Stream_Kind::None)
                continue;
            for (size_t Pos = 0; Pos < Stream_Count_Query(Kind); Pos++)
                Stream_Field_Erase(Pos, Duration);
        }
        Sync_Locked = false;
    }
    Jump_Target = Unknown;
}

/// Takes the bytes that parsing can go on with, after a jump or a skip; false when there are none yet.
bool File__Analyze::Buffer_Fill(const uint8_t* Data, size_t Size)
{
    if (Jump_Target != Unknown && Jump_Target < Buffer_Origin)
        return false;
    const uint64_t Skip = Jump_Target != Unknown ? Jump_Target - Buffer_Origin : Skip_Left;
    if (Skip)
    {
        const size_t Dropped = std::min<uint64_t>(Skip, Size);
        Data += Dropped;
        Size -= Dropped;
        Buffer_Origin += Dropped;
        Skip_Left -= std::min<uint64_t>(Skip_Left, Dropped);
        if (!Size)
            return false;
    }
    Jump_Target = Unknown;

    Buffer_Cursor = 0;
    if (Pending_Data.empty())
    {
        Buffer_Data = Data;
        Buffer_Length = Size;
        return true;
    }
    Pending_Data.insert(Pending_Data.end(), Data, Data + Size);
    Buffer_Data = Pending_Data.data();
    Buffer_Length = Pending_Data.size();
    return true;
}

void File__Analyze::Input_Buffer_Loop()
{
    bool Elements_Read = false;
    do
        Elements_Read = Input_Buffer_Pass();
    while (Input_Buffer_Jump());
    if (Elements_Read && !Is_Subparser && Accepted)
        Checkpoint_Run();
}

/// Reads the buffer from the cursor on; true when it came to the elements.
bool File__Analyze::Input_Buffer_Pass()
{
    if ((Header_Pending && !File_Header_Phase()) || Parse_Stopped())
        return false;
    if (!Sync_Required)
        Sync_First_Mark();

    Buffer_Span_Begin();
    Buffer_Parse();
    Bits_Detach();
    const size_t Consumed = Span_Is_Waiting() ? 0 : Span_Offset;
    Span_Offset = 0;
    Buffer_Cursor += Consumed;
    if (Span_Is_Waiting() || Parse_Stopped() || Buffer_Cursor >= Buffer_Length)
        return false;

    while (Span_Step())
        ;
    return true;
}

/// Applies a jump that stays within the buffer. After Parse_Jump the buffer is empty, and the driver goes there.
bool File__Analyze::Input_Buffer_Jump()
{
    if (Status.Finished || Jump_Target == Unknown || Jump_Target < Buffer_Origin ||
        Jump_Target - Buffer_Origin >= Buffer_Length)
        return false;
    Buffer_Cursor = Jump_Target - Buffer_Origin;
    Span_Levels_Leave(Jump_Target);
    Jump_Target = Unknown;
    return true;
}

/// Makes the rest of the buffer the current element.
void File__Analyze::Buffer_Span_Begin()
{
    Span_Offset = 0;
    Span_Size = Buffer_Length - std::min(Buffer_Cursor, Buffer_Length);
    auto& Level = Span_Stack[Span_Level];
    Level.Wait_More = Level.Broken = false;
    Level.Complete = Payload_Whole || Buffer_Origin + Buffer_Length >= Input_Size;
}

/// The same for a parser that synchronises: it looks ahead, and where the buffer ends it only has to wait.
void File__Analyze::Sync_Span_Begin()
{
    Buffer_Span_Begin();
    Span_Stack[Span_Level].Complete = false;
}

bool File__Analyze::File_Header_Phase()
{
    if (Sync_Required && !Is_Subparser && !Buffer_Origin && !Buffer_Cursor)
    {
        // What an archive or an image holds may look like a stream that begins late.
        if (Buffer_Length < std::min<uint64_t>(Tar_Header_Size, Input_Size))
            return false;
        if (Holder_Signature_Check({Buffer_Data, Buffer_Length}))
        {
            Parse_Reject();
            return false;
        }
    }

    Buffer_Span_Begin();
    if (!File_Header_Probe() || Parse_Stopped())
        return false;

    Buffer_Span_Begin();
    Span_Open();
    File_Header_Read();
    Bits_Detach();
    Span_Levels_Close();
    if (Status.Finished)
        return false;
    if (Jump_Target == Unknown && !Span_Is_Healthy())
    {
        Span_Offset = 0;
        return false;
    }
    Header_Pending = false;
    Buffer_Cursor += Span_Offset;
    Span_Offset = 0;
    return true;
}

/// What is left of a buffer that ended at that offset of the input.
void File__Analyze::Input_Buffer_End(uint64_t End)
{
    if (Buffer_Cursor > Buffer_Length && Jump_Target == Unknown)
    {
        // The parser went past the buffer.
        const uint64_t Target = Buffer_Origin + Buffer_Cursor;
        if (Jump_Allowed())
            Jump_Target = std::min(Target, Input_Size);
        else if (!Payload_Whole)
            Skip_Left = Target - End;
        Buffer_Cursor = Buffer_Length;
    }

    const uint64_t Position = Jump_Target != Unknown ? Jump_Target : Buffer_Origin + Buffer_Cursor;
    if (Position >= Input_Size && !Status.Finished)
    {
        const uint64_t Target = Jump_Target;
        Jump_Target = Unknown;
        Span_Stack_Restore();
        if (Jump_Target == Unknown)
        {
            Jump_Target = Target;
            Span_Levels_Close();
        }
    }

    if (Jump_Target != Unknown)
        Span_Levels_Leave(Jump_Target);
    if (Payload_Whole)
        Span_Levels_Close();
    else if (!Parse_Stopped() && Position < Input_Size && Buffer_Cursor < Buffer_Length)
    {
        // A tail that can never be completed, or more than the parser may keep.
        if (End >= Input_Size || Buffer_Length - Buffer_Cursor > Pending_Limit)
            Parse_Finish();
        else
        {
            Input_Buffer_Keep();
            return;
        }
    }
    Input_Buffer_Release();
    Buffer_Origin = End;
    if (Status.Finished)
        Pending_Data = {};
}

void File__Analyze::Input_Buffer_Keep()
{
    const uint8_t* Kept = Buffer_Data + Buffer_Cursor;
    const size_t Size = Buffer_Length - Buffer_Cursor;
    if (Pending_Data.empty())
    {
        Pending_Data.reserve(std::max(Size, Pending_Minimum));
        Pending_Data.assign(Kept, Kept + Size);
    }
    else
        Pending_Data.erase(Pending_Data.begin(), Pending_Data.end() - static_cast<ptrdiff_t>(Size));
    Buffer_Length = Size;
    Buffer_Origin += Buffer_Cursor;
    if (Scan_Offset >= Buffer_Cursor)
        Scan_Offset -= Buffer_Cursor;
    Buffer_Cursor = 0;
}

/// Keeps the memory: the code of the parser may still run on it, and the next feed will need it.
void File__Analyze::Input_Buffer_Release()
{
    Bits_Unbind();
    Pending_Data.clear();
    Buffer_Length = Buffer_Cursor = Scan_Offset = 0;
    Span_Offset = Span_Size = 0;
}

void File__Analyze::Streams_Fill()
{
    if (!Accepted || Status.Filled)
        return;
    Streams_Populate();
    Status.Filled = true;
}

void File__Analyze::Parse_Accept()
{
    if (Accepted || Status.Finished)
        return;
    Accepted = true;
    Stream_Create(Stream_Kind::General);
    if (!Is_Subparser && Settings)
    {
        const Event_Parser_Accept Event;
        Settings->Event_Send(&Event, sizeof(Event));
    }
}

void File__Analyze::Parse_Reject()
{
    Accepted = false;
    Status.Finished = true;
    Stream_Tables_Clear();
}

void File__Analyze::Parse_Finish()
{
    if (Finish_Held || Finishing || Status.Finished)
        return;
    Finishing = true;
    if (Accepted)
    {
        Streams_Fill();
        Streams_Conclude();
        if (!Is_Subparser)
        {
            // What one pass derives may be what the other needs.
            Streams_Complete_Pass();
            for (int Round = 0; Round < 3; Round++)
            {
                General_Complete_Pass();
                Streams_Complete_Pass();
            }
        }
    }
    Finishing = false;
    Status.Finished = true;
}

void File__Analyze::Parse_Jump(uint64_t Offset)
{
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    if (!Accepted && (!Jump_Allowed() || Offset <= Position || Offset > Unaccepted_Reach))
    {
        Parse_Reject();
        return;
    }
    if (Jump_Target != Unknown)
        return; // the first request wins
    if (Offset >= Input_Size)
    {
        Span_Stack_Restore();
        if (Jump_Target == Unknown)
            Parse_Finish();
        return;
    }
    if (!Jump_Allowed())
        return;
    // Offsets come from the file, and may lead round in a circle, where the parser gets no further than before.
    if (Position > Jumped_From)
    {
        Jumped_From = Position;
        Jumps_Back = 0;
    }
    if (Offset <= Position && ++Jumps_Back > Jumps_Back_Limit)
    {
        Parse_Finish();
        return;
    }
    Input_Reset();
    Jump_Target = Offset;
}

bool File__Analyze::Checkpoint_Take()
{
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    Span_Stack[Span_Level].Wait_More = false;
    Sampling_Checkpoint();
    if (Status.Finished || (Jump_Target != Unknown && Jump_Target > Position))
        Checkpoint_Done = true;
    return Parse_Stopped();
}
