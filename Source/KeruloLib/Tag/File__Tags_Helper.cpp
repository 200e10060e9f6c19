/*
 * Reads the tags around the audio data by handing their bytes to parsers of their own. At the read
 * position Tag_Look names the tag, Tag_Open finds its size and makes the parser, Tag_Parser_Feed
 * passes bytes on as buffers bring them, and Tag_Close keeps the parser until Tag_Parser_Merge
 * copies its fields. End_Tags_Search works backwards from the end of the input, and each tag it
 * finds moves Audio_Data_End nearer to the start. A jump towards the end waits for that search,
 * and Buffer_Parse resumes it with each new buffer.
 */
#include "KeruloLib/Tag/File__Tags_Helper.h"

#include "KeruloLib/Tag/File_ApeTag.h"
#include "KeruloLib/Tag/File_Id3.h"
#include "KeruloLib/Tag/File_Id3v2.h"
#include "KeruloLib/Tag/File_Lyrics3.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace
{
constexpr uint64_t Id3v1_Size = 128;
constexpr size_t Tags_Limit = 1000; // recordings joined together have one each
constexpr size_t Tags_Passed_Limit = 50 * Tags_Limit;
constexpr uint64_t Lyrics3_Longest = 5100;
constexpr uint64_t Lyrics3v2_Footer = 15; // six digits and "LYRICS200"
constexpr uint64_t Ape_Edge = 32;         // the header and the footer
constexpr uint64_t Search_Window = 8192;  // holds every signature, and Lyrics3 with an ID3v1 tag after it

uint32_t Int32_At(std::string_view Bytes, size_t Pos)
{
    uint32_t Value = 0;
    // The lowest byte comes first, so the loop starts at the fourth: D0 07 00 00 gives 2000. The
    // caller ensures that four bytes follow Pos.
    for (size_t Byte = 4; Byte-- > 0;)
        Value = Value << 8 | static_cast<uint8_t>(Bytes[Pos + Byte]);
    return Value;
}

std::string_view Chars(const uint8_t* Bytes, size_t Size)
{
    return {reinterpret_cast<const char*>(Bytes), Size};
}

/// Bytes of the whole tag, by the header that it may have.
uint64_t Ape_Size_Of(const uint8_t* Header)
{
    return Ape_Edge + Int32_At(Chars(Header, Ape_Edge), 12);
}
}

File__Tags_Helper::File__Tags_Helper() = default;
File__Tags_Helper::~File__Tags_Helper() = default;

void File__Tags_Helper::Buffer_Parse()
{
    // While a jump waits, the buffer holds bytes for the end search, so nothing in it may be read
    // as a tag or frame yet.
    if (Jump_Waits)
    {
        Jump_Go_On();
        return;
    }
    // A parser that synchronises asks for tags itself, but for those that it was sent to.
    const bool Sent_Here = Tag_Remaining || (Tag_Bytes_End && Span_Position() >= Audio_Data_End());
    if ((!Sync_Required || Sent_Here) && !Tag_Parser_Feed())
        Span_Wait_More();
}

// ---- Tags at the read position

/// What begins that many bytes after the cursor; false when it takes more bytes to tell.
bool File__Tags_Helper::Tag_Look(size_t Ahead, Tag& Found)
{
    Found = Tag::None;
    const uint64_t Position = Buffer_Origin + Buffer_Cursor + Ahead;
    const bool Has_End = !Is_Subparser && Input_Size != Unknown;
    if (Has_End && Buffer_Is_Last())
        End_Tags_Search();
    for (size_t Kind = 0; Position >= Audio_Data_End() && Kind < End_Tags.size(); ++Kind)
        if (End_Tags[Kind].Offset == Position)
        {
            Found = static_cast<Tag>(Kind);
            return true;
        }

    const size_t Left = Buffer_Length - std::min(Buffer_Cursor, Buffer_Length);
    if (Left <= Ahead)
        return Buffer_Is_Last();
    const auto Bytes = Chars(Buffer_Data + Buffer_Cursor + Ahead, std::min<size_t>(Left - Ahead, 10));
    if (Bytes.size() < 3)
        return Buffer_Is_Last();
    if (!Tag_May_Begin_With(Bytes.front()))
        return true;
    if (Bytes.starts_with("ID3"))
    {
        if (Bytes.size() == 10)
            Found = Tag::Id3v2;
        return Bytes.size() == 10 || Buffer_Is_Last();
    }
    // The remaining kinds stand at the end, so they can only be judged with a known input size;
    // once the end search is complete, the loop above has already answered for them.
    if (!Has_End || End_Tags_Known || Buffer_Is_Last())
        return true;
    if (Bytes.starts_with("TAG") && Position + Id3v1_Size == Input_Size)
    {
        Found = Tag::Id3v1;
        return true;
    }
    // Their ends tell for certain how long these are.
    const auto Begins = [Signature = Bytes.substr(0, 8)](
                            std::string_view Known) { return Known.starts_with(Signature); };
    const bool Is_Ape = Begins("APETAGEX");
    // A rest of at most Pending_Limit bytes is waited for until the buffer holds the end, where
    // the search gives the exact size. A signature cut short by the buffer counts as a match, so
    // "APE" waits too.
    if (Input_Size - Position <= Pending_Limit)
        return !Is_Ape && !Begins("LYRICSBE");
    if (Is_Ape && Left - Ahead < Ape_Edge)
        return false;
    if (Is_Ape && Ape_Size_Of(Buffer_Data + Buffer_Cursor + Ahead) <= Input_Size - Position)
        Found = Tag::Ape;
    return true;
}

bool File__Tags_Helper::Tag_Sync_Check(bool& Found, size_t Ahead)
{
    Found = false;
    if (Tag_Remaining && !Tag_Parser_Feed())
        return false;
    auto Kind = Tag::None;
    if (!Tag_Look(Ahead, Kind))
        return false;
    // Of the tags at the cursor, only an ID3v2 tag starts a read here; Found stays false, since
    // the cursor moves behind it. Other kinds are reported and left in place.
    if (Kind == Tag::Id3v2 && !Ahead)
        return Tag_Parser_Feed();
    Found = Kind != Tag::None;
    return true;
}

bool File__Tags_Helper::Tag_Parser_Feed()
{
    // Tags may follow one another, so the loop ends with true only where no tag begins. With 2000
    // of a tag's 5000 bytes in the buffer it feeds those, returns false, and goes on with the
    // other 3000 next time.
    for (;;)
    {
        if (!Tag_Remaining)
        {
            auto Kind = Tag::None;
            if (!Tag_Look(0, Kind))
                return false;
            if (Kind == Tag::None)
                return true;
            if (Tags_Opened == Tags_Passed_Limit)
            {
                // The base's version, since the one of this class would begin a jump that looks
                // for still more tags.
                File__Analyze::Parse_Finish(); // tags and nothing else
                return false;
            }
            Tag_Open(Kind);
        }
        const size_t Count = std::min<uint64_t>(Tag_Remaining, Buffer_Length - std::min(Buffer_Cursor, Buffer_Length));
        Subparser_Feed_Buffer(Tag_Parser.get(), Buffer_Data + Buffer_Cursor, Count);
        Buffer_Cursor += Count;
        Tag_Bytes_Fed += Count;
        Tag_Remaining -= Count;
        if (Tag_Remaining)
            return false;
        Tag_Close();
    }
}

bool File__Tags_Helper::Signature_Probe(std::initializer_list<std::string_view> Signatures)
{
    return Tag_Parser_Feed() && File__Analyze::Signature_Probe(Signatures);
}

void File__Tags_Helper::Tag_Open(Tag Kind)
{
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    const auto& Place = End_Tags[static_cast<size_t>(Kind)];
    // The place found from the end comes first, as a Lyrics3 tag is only known from there; the
    // others fall back on their header or fixed size.
    Tag_Remaining = Place.Offset == Position ? Place.Size
                    : Kind == Tag::Id3v2     ? File_Id3v2::Size_Of(Buffer_Data + Buffer_Cursor)
                    : Kind == Tag::Ape       ? Ape_Size_Of(Buffer_Data + Buffer_Cursor)
                                             : Id3v1_Size;
    if (Position + Tag_Remaining >= Audio_Data_End())
        Audio_End_Reached();
    else
    {
        // Counts only tags that join on from the start of the input: 1000 bytes at 0 and 500 at
        // 1000 make 1500, but a later one between frames adds nothing.
        if (Position == Tag_Bytes_Start)
            Tag_Bytes_Start += Tag_Remaining;
        if (Sync_First_Offset == Unknown)
            Sync_Budget += Tag_Remaining;
    }

    if (Tags_Opened++ >= Tags_Limit)
        return; // passed over
    if (Kind == Tag::Id3v2)
        Tag_Parser = std::make_unique<File_Id3v2>();
    else if (Kind == Tag::Id3v1)
        Tag_Parser = std::make_unique<File_Id3>();
    else if (Kind == Tag::Ape)
        Tag_Parser = std::make_unique<File_ApeTag>();
    else if (Kind == Tag::Lyrics3)
        Tag_Parser = std::make_unique<File_Lyrics3>();
    else
        Tag_Parser = std::make_unique<File_Lyrics3v2>();
    Subparser_Open(Tag_Parser.get(), Position + Tag_Remaining);
}

void File__Tags_Helper::Tag_Close()
{
    Tag_Remaining = 0;
    if (!Tag_Parser)
        return;
    Tag_Parser->Parse_Finish();
    Tags_Read.push_back(std::move(Tag_Parser));
    // Before the streams are filled the tag waits in Tags_Read for Streams_Populate; afterwards it
    // is merged at once.
    if (Is_Filled())
        Tag_Parser_Merge();
}

void File__Tags_Helper::Tag_Parser_Merge()
{
    const auto Tags = std::exchange(Tags_Read, {});
    for (const auto& Parser : Tags)
    {
        if (!Parser->Is_Accepted())
            continue;
        // Some tags call the title "Title", others "Track".
        if (!Stream_Field_Get(0, General_Title).empty() || !Stream_Field_Get(0, General_Track).empty())
        {
            Parser->Stream_Field_Erase(0, General_Title);
            Parser->Stream_Field_Erase(0, General_Track);
        }
        if (!Stream_Field_Get(0, General_Cover).empty())
            for (const Field_Ref Field :
                {General_Cover, General_Cover_Description, General_Cover_Type, General_Cover_Mime, General_Cover_Data})
                Parser->Stream_Field_Erase(0, Field); // what one tag says of its picture isn't true of another's
        for (const auto Kind : {Stream_Kind::General, Stream_Kind::Audio})
            Subparser_Stream_Merge(Parser.get(), {Kind, 0}, 0, Field_Write::Append);
    }
}

void File__Tags_Helper::Streams_Populate()
{
    Audio_Populate();
    Tag_Parser_Merge();
}

void File__Tags_Helper::Streams_Conclude()
{
    Audio_Conclude();
    Tag_Close(); // one that the input ended in
    if (Is_Subparser)
        return;
    const auto Other = Stream_Field_Get(0, General_StreamSize).UInt64_Parse();
    Stream_Field_Set(0, General_StreamSize, Other + Tag_Bytes_Fed, Field_Write::Replace);
    if (Stream_Count_Query(Stream_Kind::Audio) && Stream_Field_Get(0, Audio_StreamSize).empty() &&
        Input_Size != Unknown)
        Stream_Field_Set(0, Audio_StreamSize, Audio_Size());
}

// ---- Tags at the end of the input

/// The bytes before the end tags that are known: so many, or as far back as the buffer goes.
std::string_view File__Tags_Helper::End_Bytes(uint64_t Count) const
{
    const uint64_t End = Audio_Data_End();
    // Nothing is returned unless the end of the audio data lies within the buffer or at its edge;
    // the search takes a short result as a need for more bytes.
    if (End < Buffer_Origin || End > Buffer_Origin + Buffer_Length)
        return {};
    const size_t Held = End - Buffer_Origin;
    Count = std::min<uint64_t>(Count, Held);
    return Chars(Buffer_Data + (Held - Count), Count);
}

/// Finds the tags from the end of the input on backwards; false when the buffer lacks the bytes for it.
bool File__Tags_Helper::End_Tags_Search()
{
    // Each round takes one tag off the end: with 10000 bytes, an ID3v1 tag moves the end to 9872
    // and an APE tag of 232 before it to 9640. What was found stays when the search returns false,
    // so the next call goes on from there.
    while (!End_Tags_Known)
    {
        const uint64_t End = Audio_Data_End();
        const auto Tail = End_Bytes(Id3v1_Size);
        const auto Ends_With = [Tail](std::string_view Signature, size_t Before) {
            return Tail.size() >= Before && Tail.substr(Tail.size() - Before).starts_with(Signature);
        };

        auto Kind = Tag::None;
        uint64_t Size = 0;
        // The header of a short APE tag may have these letters there.
        if (Ends_With("TAG", Id3v1_Size) && !End_Bytes(Id3v1_Size + 3).starts_with("APETAGEX"))
        {
            // An APE tag of 131 bytes has the "TAG" of its "APETAGEX" exactly 128 from the end,
            // which the condition rules out.
            Kind = Tag::Id3v1;
            Size = Id3v1_Size;
        }
        else if (Ends_With("LYRICSEND", 9))
        {
            // This version stores no size, so its begin is searched for in the longest stretch it
            // can take. The search gives up only when all of that stretch was there.
            const auto Text = End_Bytes(Lyrics3_Longest);
            Kind = Tag::Lyrics3;
            if (const auto Begin = Text.rfind("LYRICSBEGIN"); Begin != std::string_view::npos)
                Size = Text.size() - Begin;
            else if (Text.size() < std::min(Lyrics3_Longest, End))
                return false;
        }
        else if (Ends_With("LYRICS200", 9) && Tail.size() >= Lyrics3v2_Footer)
        {
            // The digits count everything before themselves: "000200" gives 200 + 15 = 215. If one
            // isn't a digit, Size stays 0 and the search ends.
            const char* const Digits = Tail.data() + Tail.size() - Lyrics3v2_Footer;
            uint32_t Number = 0;
            Kind = Tag::Lyrics3v2;
            if (std::from_chars(Digits, Digits + 6, Number).ptr == Digits + 6)
                Size = Number + Lyrics3v2_Footer;
        }
        else if (Ends_With("APETAGEX", Ape_Edge))
        {
            const auto Footer = Tail.substr(Tail.size() - Ape_Edge);
            Kind = Tag::Ape;
            Size = Int32_At(Footer, 12);
            // Version 2 may have a header. The flag that says so isn't always set.
            if (Int32_At(Footer, 8) == 2000 && Size + Ape_Edge <= End &&
                (Int32_At(Footer, 20) >> 31 || End_Bytes(Size + Ape_Edge).starts_with("APETAGEX")))
                Size += Ape_Edge;
        }

        else if (Ends_With("3DI", File_Id3v2::Header_Size))
        {
            Kind = Tag::Id3v2;
            Size = File_Id3v2::Size_Of(reinterpret_cast<const uint8_t*>(Tail.end()) - File_Id3v2::Header_Size);
        }
        else if (Tail.size() < std::min(Id3v1_Size, End))
            return false;

        // A tag can't be longer than what is left, and stands there once.
        if (!Size || Size > End || End_Tags[static_cast<size_t>(Kind)].Size)
            End_Tags_Known = true;
        else
        {
            Tag_Bytes_End += Size;
            End_Tags[static_cast<size_t>(Kind)] = {End - Size, Size};
        }
    }
    return true;
}

// ---- Jumps that wait for the end tags

void File__Tags_Helper::Parse_Finish()
{
    Parse_Jump_From_End(0);
}

void File__Tags_Helper::Parse_Jump_From_End(uint64_t Distance)
{
    if (Is_Subparser || Finish_Held || Input_Size == Unknown || !Is_Accepted())
    {
        Parse_Jump(Input_Size - (Distance > Input_Size ? 0 : Distance));
        return;
    }
    if (!Jump_Waits)
    {
        Jump_Waits = true;
        Jump_Lowest = Span_Position();
        Jump_Distance = Distance;
        Search_From = Unknown;
    }
    Jump_Go_On();
}

void File__Tags_Helper::Jump_Go_On()
{
    const bool Known = End_Tags_Search();
    const uint64_t End = Audio_Data_End();
    if (!Known)
    {
        const uint64_t From = End - std::min(End, Search_Window);
        // Once the read position is at the place asked for, more bytes are awaited instead of
        // asking again. When an end tag is found the window moves: from 991808 for an end at
        // 1000000 to 941808 for one at 950000.
        if (Search_From == From && Span_Position() == From)
            Span_Wait_More();
        else
            Parse_Jump(Search_From = From);
        return;
    }

    Jump_Waits = false;
    // Audio data from 1000 to 9640 is 8640 bytes long: a distance of 5000 leads to 4640, but one
    // of 9000 to the end at 9640.
    const uint64_t Wanted = End - (End - std::min(End, Tag_Bytes_Start) < Jump_Distance ? 0 : Jump_Distance);
    // Never before the place where the jump was asked for, unless that is already behind the audio
    // data.
    Parse_Jump(std::min(std::max(Jump_Lowest, Wanted), End));
}
