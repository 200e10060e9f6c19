#pragma once

#include "KeruloLib/Framework/Byte_Numbers.h"
#include "KeruloLib/Framework/File__Streams.h"
#include "TobalLib/BitStream.h"

#include <array>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>

/// The base of every format parser.
///
/// The driver opens a parser with the size of the input, feeds it buffers, follows its jumps and closes it. The
/// framework keeps what wasn't consumed, and calls the parser through the virtual operations below. A parser:
///  1. overrides File_Header_Probe to test the signature, by Signature_Probe where it can: Parse_Reject when it is
///     another format, false to wait for more bytes, Parse_Accept when it is sure;
///  2. overrides Span_Header_Read to read an element's header and to say Span_Code_Set and Span_Length_Set;
///  3. lists its elements in an Element_Table, and reads that from Span_Data_Read;
///  4. in each handler reads with the Buffer_ and Bits_ readers, checks Span_Is_Healthy once, then creates streams
///     and sets fields;
///  5. overrides Streams_Populate or Streams_Conclude for what is only known later;
///  6. tells Completeness where each element should end, and of the one that ends every file, so that a file that is
///     cut off doesn't pass for whole: it reads on to there, and says Streams_Fill once it knows enough.
///
/// What is found is completed in this order:
///  1. Streams_Populate describes the streams. Streams_Fill runs it once: when the parser or its container calls it
///     because enough is known, otherwise at the end.
///  2. Streams_Conclude adds what only the end of the parsing tells, such as a duration.
///  3. Streams_Complete_Pass and General_Complete_Pass derive what is still missing, from the streams and for the
///     whole, in turns. They run for the parser of the file alone, after it has merged those of its tracks.
///
/// Readers never leave the element. A short read gives 0 and moves to the element's end; when the element isn't
/// wholly in the buffer it is parsed again with more bytes, otherwise it is broken and counts as an error. Too many
/// errors reject the parser.
class File__Analyze : public File__Streams
{
public:
    File__Analyze();
    ~File__Analyze() override;

    // ---- Driving: by the driver, and by containers on the parsers of their tracks.

    void Input_Open(uint64_t Size = Unknown);
    void Input_Feed(const uint8_t* Data, size_t Size);
    void Input_Close();
    void Input_Reset(); ///< forgets the buffered bytes and the synchronisation, after a jump

    bool Is_Filled() const { return Status.Filled; }
    bool Is_Finished() const { return Status.Finished; }
    size_t Bytes_Kept() const { return Buffer_Length; }             ///< fed, but not consumed yet
    uint64_t Bytes_Before_Sync() const { return Sync_First_Bytes; } ///< consumed before synchronisation was first found
    uint64_t Frame_Counter = 0; ///< pictures, or frames of sound, met in the last buffer
    /// Runs Streams_Populate when the parser is accepted and wasn't filled.
    void Streams_Fill();

    // What whoever creates the parser may set before the first feed.
    bool Finish_Held = false;             ///< goes on after it would finish; its jumps are ignored
    bool Sync_Required = false;           ///< must synchronise (Sync_Seek, Sync_Verify) before it reads headers
    bool Payload_Whole = false;           ///< every buffer is one whole payload: nothing waits for the next
    uint64_t Frame_Count_Limit = Unknown; ///< after so many frames a parser of frames has seen enough
    bool Timing_Wanted = false;           ///< the parser asks its container for the three times below
    uint64_t Timing_Reference = Unknown;
    uint64_t Timing_Presentation = Unknown; ///< in nanoseconds
    uint64_t Timing_Decoding = Unknown;

    // What a container asks the parser of a track.

    /// What is fed from now on is this sample: one frame, whatever it holds. Without any data it was lost. By the
    /// seconds since the first sample of its track, where the container tells them, dropped frames are found.
    virtual void Sample_Begin(uint64_t /*Number*/, std::optional<double> /*Seconds*/) {}
    /// Where a sample without data ends, which isn't fed, and how long it lasts. The track ends there, unless another
    /// sample follows; before it is finished.
    virtual void Samples_End(double /*Seconds*/, double /*Length*/) {}
    /// Whether all of the track is wanted, because the parser analyses or copies it. Otherwise the container may end
    /// when the track is described.
    virtual bool Is_All_Wanted() const { return false; }
    /// That a frame lasts; 0 when the container decides.
    virtual double Frame_Seconds() const { return 0; }

    // ---- Parse status

    void Parse_Accept();
    void Parse_Reject();
    void Parse_Finish();
    /// Asks that parsing goes on at an offset of the input. Return from the handler right after it: the buffer is gone.
    /// The end of the input finishes the parser. One that hasn't accepted may only go a few MiB ahead, and is rejected
    /// otherwise.
    void Parse_Jump(uint64_t Offset);

    // ---- Elements

    void Span_Code_Set(uint64_t Code);
    void Span_Length_Set(uint64_t Length); ///< header included; 0 is an error
    /// While the header of a child is read: the parent ends that many bytes behind the child's beginning.
    void Span_Parent_End(uint64_t Length) { Span_Stack[Span_Level - 2].End = Buffer_Origin + Buffer_Cursor + Length; }
    size_t Span_Level_Read() const { return Span_Level; }
    uint64_t Span_Code_At(size_t Level) const { return Span_Stack[Level].Code; }
    uint64_t Span_End_At(size_t Level) const { return Span_Stack[Level].End; }
    /// Bytes from the next one to read up to the end of the level that many above the current one.
    uint64_t Span_Remain_At(size_t Above) const;
    bool Span_Is_Complete() const { return Span_Stack[Span_Level].Complete; }
    bool Span_Is_Waiting() const { return Span_Stack[Span_Level].Wait_More; }
    bool Span_Is_Healthy() const { return !Span_Stack[Span_Level].Wait_More && !Span_Stack[Span_Level].Broken; }
    void Span_Wait_More() { Span_Stack[Span_Level].Wait_More = true; }
    void Span_Mark_Broken();
    void Span_Children_Enter() { Span_Into_Children = true; } ///< the element stays open around those that follow
    void Span_Skip() { Span_Offset += Span_Remain_At(0); }    ///< passes over the rest of the element, children too
    /// Whether the element is wholly in the buffer. Otherwise it is parsed again when it is, or skipped when it is
    /// larger than what the parser may keep: return from the handler.
    bool Span_Whole_Or_Wait();
    /// Offset in the input of the next byte to read.
    uint64_t Span_Position() const { return Buffer_Origin + Buffer_Cursor + Span_Offset; }

    // ---- Parsers of tracks. The container owns them; a null parser is allowed everywhere.

    void Subparser_Open(File__Analyze* Child, uint64_t Size = Unknown);
    void Subparser_Feed_Buffer(File__Analyze* Child, const uint8_t* Data, size_t Size);
    /// The next bytes of the element, and moves past them.
    void Subparser_Feed_Bytes(File__Analyze* Child, size_t Count);
    void Subparser_Feed_Rest(File__Analyze* Child);
    void Subparser_Populate(File__Analyze* Child);

protected:
    // ---- What a parser overrides

    virtual void Input_Opened() {}
    virtual void Input_Jumped() {} ///< the bytes that follow come from elsewhere
    /// The whole buffer, for parsers that don't work element by element; Span_Offset says what was consumed.
    virtual void Buffer_Parse() {}
    virtual bool File_Header_Probe() { return true; } ///< false: more bytes are needed
    virtual void File_Header_Read() {}
    /// Moves Buffer_Cursor to where an element may begin. Readers read there, and a short read is no error here and in
    /// Sync_Verify: return false to wait for more bytes.
    virtual bool Sync_Seek();
    virtual bool Sync_Verify() { return true; } ///< clears Sync_Locked when no element begins at the cursor
    virtual void Sync_First_Found() {} ///< once, before the first element; also when nothing has to synchronise
    virtual bool Span_Header_Ready() { return true; }
    virtual void Span_Header_Read();
    virtual void Span_Data_Read() {}
    virtual void Streams_Populate() {}
    virtual void Streams_Conclude() {}
    virtual void Sampling_Checkpoint() {} ///< with a parse speed below 1: a chance to skip ahead
    virtual bool Saved_Position_Wanted() { return false; }

    // ---- Readers of the current element

    /// Bytes that can be read; never past the buffer, whatever a parser set.
    size_t Span_Left() const
    {
        const size_t Buffered = Buffer_Cursor < Buffer_Length ? Buffer_Length - Buffer_Cursor : 0;
        const size_t End = Span_Size < Buffered ? Span_Size : Buffered;
        return Span_Offset < End ? End - Span_Offset : 0;
    }

    uint8_t Buffer_Read_Int8() { return Integer_BE<1>(Bytes_Take(1)); }
    uint16_t Buffer_Read_Int16BE() { return Integer_BE<2>(Bytes_Take(2)); }
    uint32_t Buffer_Read_Int24BE() { return static_cast<uint32_t>(Integer_BE<3>(Bytes_Take(3))); }
    uint32_t Buffer_Read_Int32BE() { return static_cast<uint32_t>(Integer_BE<4>(Bytes_Take(4))); }
    uint64_t Buffer_Read_Int40BE() { return Integer_BE<5>(Bytes_Take(5)); }
    uint64_t Buffer_Read_Int48BE() { return Integer_BE<6>(Bytes_Take(6)); }
    uint64_t Buffer_Read_Int64BE() { return Integer_BE<8>(Bytes_Take(8)); }
    UInt128 Buffer_Read_Int128BE();
    uint16_t Buffer_Read_Int16LE() { return Integer_LE<2>(Bytes_Take(2)); }
    uint32_t Buffer_Read_Int24LE() { return static_cast<uint32_t>(Integer_LE<3>(Bytes_Take(3))); }
    uint32_t Buffer_Read_Int32LE() { return static_cast<uint32_t>(Integer_LE<4>(Bytes_Take(4))); }
    uint64_t Buffer_Read_Int64LE() { return Integer_LE<8>(Bytes_Take(8)); }
    UInt128 Buffer_Read_Guid(); ///< high half little-endian, low half big-endian
    float Buffer_Read_F32BE();
    double Buffer_Read_F64BE();
    double Buffer_Read_F80BE();

    uint8_t Buffer_Peek_Int8() { return Integer_BE<1>(Bytes_Peek(1)); }
    uint16_t Buffer_Peek_Int16BE() { return Integer_BE<2>(Bytes_Peek(2)); }
    uint32_t Buffer_Peek_Int24BE() { return static_cast<uint32_t>(Integer_BE<3>(Bytes_Peek(3))); }
    uint32_t Buffer_Peek_Int32BE() { return static_cast<uint32_t>(Integer_BE<4>(Bytes_Peek(4))); }
    uint64_t Buffer_Peek_Int40BE() { return Integer_BE<5>(Bytes_Peek(5)); }
    uint64_t Buffer_Peek_Int64BE() { return Integer_BE<8>(Bytes_Peek(8)); }

    Text_String Buffer_Read_Text_Utf8(size_t Size);
    Text_String Buffer_Read_Text_Local(size_t Size); ///< of no declared encoding
    Text_String Buffer_Peek_Text_Local(size_t Size);
    Text_String Buffer_Read_Text_Utf16(size_t Size); ///< byte order from its mark
    Text_String Buffer_Read_Text_Utf16BE(size_t Size);
    std::string Buffer_Read_Bytes(size_t Size);
    std::span<const uint8_t> Buffer_Read_Span(size_t Size); ///< in place, valid while the handler runs
    void Buffer_Skip_Bytes(size_t Size);
    void Buffer_Skip_Rest() { Buffer_Skip_Bytes(Span_Left()); }

    uint64_t Buffer_Read_Ebml_Size();
    int64_t Buffer_Read_Ebml_Signed();

    // Bits: attach, read, detach; no byte reader in between.
    void Bits_Attach();
    void Bits_Detach()
    {
        if (Bits_Bound)
            Bits_Consume();
    }
    void Bits_Attach_LE();
    void Bits_Detach_LE();
    size_t Bits_Left() const;
    bool Bits_Read_Flag();
    bool Bits_Peek_Flag();
    void Bits_Skip_Flag();
    void Bits_Skip(size_t Count);
    uint8_t Bits_Read_U8(size_t Count);
    uint16_t Bits_Read_U16(size_t Count);
    uint32_t Bits_Read_U32(size_t Count);
    void Bits_Expect_Zero();
    void Bits_Expect_One();
    uint32_t Bits_Read_Golomb();
    int32_t Bits_Read_Golomb_Signed();
    void Bits_Skip_Golomb();
    uint32_t Bits_Read_Golomb_Interleaved();
    uint8_t Bits_Read_Prefix_Code();
    // These three read whole bytes, without attaching.
    float Bits_Read_Fixed32(int Integer_Bits);
    uint64_t Bits_Read_Size7();
    void Bits_Skip_Size7();

    /// Narrows the readers to a block of the element. When the scope ends the element's end is back and the position
    /// is the block's end, whatever was read; a short read inside spoils the block only.
    class Span_Narrow
    {
    public:
        Span_Narrow(File__Analyze& Owner, size_t Size);
        ~Span_Narrow();
        Span_Narrow(const Span_Narrow&) = delete;
        Span_Narrow& operator=(const Span_Narrow&) = delete;

    private:
        File__Analyze& Parser;
        size_t Outer_Size;
        size_t Outer_Level;
        size_t Block_End;
        bool Outer_Complete;
        bool Outer_Broken;
        bool Outer_Waiting;
        bool Outer_Locked;
    };

    /// Lets the readers read other bytes in place of the element's next ones, such as a copy without escape bytes. When
    /// the scope ends the position before it is back; a short read spoils the element.
    class Span_Substitute
    {
    public:
        Span_Substitute(File__Analyze& Owner, std::span<const uint8_t> Bytes);
        ~Span_Substitute();
        Span_Substitute(const Span_Substitute&) = delete;
        Span_Substitute& operator=(const Span_Substitute&) = delete;

    private:
        struct Place
        {
            const uint8_t* Data;
            size_t Length;
            size_t Cursor;
            size_t Offset;
            size_t Size;
            uint64_t Origin;
        };
        File__Analyze& Parser;
        Place Outer;
        size_t Outer_Level;
        uint64_t Outer_End;
        bool Outer_Complete;
    };

    /// Asked before reading a tag, a chapter or another field that the file names itself: it gets a thousand of them.
    bool Tag_Is_Wanted() { return Tags_Read < 1000 && ++Tags_Read; }
    /// Asked before reading what describes a stream or the file, where the file may repeat it: it gets as many.
    bool Header_Is_Wanted() { return Headers_Read < 1000 && ++Headers_Read; }

    // ---- Help for parsers that synchronise or jump

    void Span_Data_Short(); ///< the rule of every reader that runs short
    bool Span_Code_Expected();
    void Span_Open(uint64_t Length = Unknown); ///< a level of the parser's own, up to the parent's end at most
    void Span_Close();
    void Span_Stack_Save();    ///< before a jump to the end of the input ...
    void Span_Stack_Restore(); ///< ... to come back later, if Saved_Position_Wanted
    bool Start_Code_Seek();    ///< a Sync_Seek for 00 00 01
    /// Offset in the buffer of the first 00 00 01 from there on, or Text_None.
    size_t Start_Code_Find(size_t From) const;
    /// Synchronises, for a Buffer_Parse that needs it; true when an element begins at the cursor.
    bool Sync_Phase();
    /// A File_Header_Probe for parsers whose input begins with one of these signatures, or has it at that offset: false
    /// until it is there, and other inputs are rejected.
    bool Signature_Probe(std::initializer_list<std::string_view> Signatures, size_t Offset = 0);
    bool Foreign_Signature_Check(); ///< a File_Header_Probe for parsers without a signature of their own
    void Demux_Send(const uint8_t* Data, size_t Size, uint8_t Flag = 0);

    // ---- State that parsers read and set

    const uint8_t* Buffer_Data = nullptr; ///< the bytes being parsed
    size_t Buffer_Length = 0;
    size_t Buffer_Cursor = 0; ///< the first byte not consumed: where the element's header or data begins
    size_t Span_Offset = 0;   ///< read position within the element, from Buffer_Cursor
    size_t Span_Size = 0;     ///< bytes of the element available from Buffer_Cursor
    uint64_t Span_Code = 0;   ///< of the element whose data is being read
    size_t Span_Header_Size = 0;
    size_t Span_Level = 0; ///< 0 is the whole input
    bool Span_Into_Children = false;
    /// An element is parsed only when all its bytes are in the buffer, unless it is larger than Pending_Limit.
    bool Whole_Element_Wanted = true;
    bool Sync_Locked = false;
    bool Checkpoint_Done = false;
    uint64_t Sync_First_Bytes = 0;      ///< consumed before synchronisation was first found
    uint64_t Sync_Budget = 1024 * 1024; ///< bytes a parser may consume without ever synchronising
    size_t Fed_Block_Size = 0;          ///< of a stream in blocks of one size that are read as they come
    uint64_t Error_Factor = 1;
    uint64_t Error_Budget = 0; ///< errors that the current buffer may still have
    uint64_t Bytes_Consumed = 0;
    size_t Scan_Offset = 0; ///< a search position of the parser's own, kept relative to the buffer across feeds
    uint64_t Pending_Limit = 1024 * 1024;          ///< more unconsumed bytes than this finish the parser
    std::span<const uint64_t> Span_Codes_Expected; ///< in order, in a table of the parser

    uint8_t Parser_Id = 0;  ///< in the events of demultiplexed payloads
    size_t Chain_Depth = 1; ///< parsers from the top-level one down to this one

private:
    static constexpr size_t Chain_Limit = 16;
    static constexpr size_t Span_Limit = 62;   ///< elements deeper than this are not entered
    static constexpr size_t Span_Levels = 128; ///< leaves room for the header of the deepest one, and for Span_Open
    static constexpr size_t Jumps_Back_Limit = 10000;

    template<class Parser>
    friend class Element_Table;

    // What the element table found last.
    const void* Table_Siblings = nullptr;
    uint64_t Table_Code = 0;
    const void* Table_Row = nullptr;

    struct Span_Entry
    {
        uint64_t Code;
        uint64_t Begin;             ///< offset in the input of the element's data
        uint64_t End;               ///< offset in the input of the first byte after the element
        bool Wait_More;             ///< parsed again when more bytes arrive
        bool Complete;              ///< all its bytes are in the buffer, so a short read is an error
        bool Broken;                ///< could not be read; its data is skipped
        const void* Table_Children; ///< the element table's rows for what it holds
    };

    struct
    {
        bool Filled = false;
        bool Finished = false;
    } Status;

    // The parse loop
    bool Jump_Allowed() const { return !Is_Subparser && !Finish_Held; }
    bool Parse_Stopped() const { return Status.Finished || Jump_Target != Unknown; }
    bool Buffer_Fill(const uint8_t* Data, size_t Size);
    void Input_Buffer_Loop();
    bool Input_Buffer_Pass();
    bool Input_Buffer_Jump();
    void Input_Buffer_End(uint64_t End);
    void Input_Buffer_Keep();
    void Input_Buffer_Release();
    void Buffer_Span_Begin();
    bool File_Header_Phase();
    bool Span_Step();
    void Sync_Span_Begin();
    void Sync_First_Mark();
    bool Span_Header_Phase();
    void Span_Header_Finish();
    bool Span_Data_Phase();
    bool Span_Data_Next();
    bool Checkpoint_Run() { return Checkpoints_Wanted && !Checkpoint_Done && !Parse_Stopped() && Checkpoint_Take(); }
    bool Checkpoint_Take();
    void Span_Levels_Close(size_t Down_To = 0);
    void Span_Levels_Leave(uint64_t Position);

    // The readers
    /// The next bytes, or null when the element has fewer.
    const uint8_t* Bytes_Peek(size_t Count)
    {
        if (Count <= Span_Left())
            return Buffer_Data + Buffer_Cursor + Span_Offset;
        Span_Data_Short();
        return nullptr;
    }
    const uint8_t* Bytes_Take(size_t Count)
    {
        const uint8_t* const Bytes = Bytes_Peek(Count);
        if (Bytes)
            Span_Offset += Count;
        return Bytes;
    }
    std::pair<uint64_t, size_t> Ebml_Number_Read();
    void Bits_Unbind();
    void Bits_Consume();
    bool Bits_Need(size_t Count);
    size_t Golomb_Zeros_Count();
    uint64_t Golomb_Code_Read();

    std::array<Span_Entry, Span_Levels> Span_Stack = {}; ///< zeros alone: tables have a parser for each section
    std::unique_ptr<BitStream> Bits = std::make_unique<BitStream>();
    bool Bits_Bound = false;
    bool Bits_Little_Endian = false;
    std::vector<uint8_t> Pending_Data; ///< bytes kept from earlier feeds
    uint64_t Skip_Left = 0;            ///< bytes to come that a parser which can't jump passes over
    uint64_t Elements_Begun = 0;
    uint64_t Elements_Limit = 0;
    bool Checkpoints_Wanted = false; ///< with a parse speed below 1
    bool Header_Pending = true;
    uint64_t Jumped_From = 0; ///< the furthest place that the parser jumped from ...
    size_t Jumps_Back = 0;    ///< ... and the jumps back since it came there
    bool Finishing = false;
    bool Marked_Broken = false;  ///< the bytes are there, but wrong
    bool Stack_Restored = false; ///< while a handler ran
    std::vector<Span_Entry> Saved_Levels;
    uint64_t Saved_Position = 0;

    size_t Tags_Read = 0;
    size_t Headers_Read = 0;

    std::array<uint64_t, Chain_Limit> Chain_Codes = {};
    std::array<uint8_t, Chain_Limit> Chain_Ids = {};
    Text_String Chain_Name;
};
