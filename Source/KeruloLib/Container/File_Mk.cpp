/*
 * Walks the elements of a Matroska file and collects what they tell of tracks, chapters,
 * attachments and lengths. For each element Span_Header_Read finds the code and the end,
 * Span_Data_Read handles whatever must happen between elements, and the table Elements then picks
 * the function for its content. Functions that begin an edition, chapter, display or attachment
 * append an item, and those for the parts inside fill the last one, so the order in the file
 * matters. A cluster ends at its own header, which makes its blocks elements of the segment.
 */
#include "KeruloLib/Container/File_Mk.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
// Counts for each edition, and also for the displays of one chapter. These limits keep a file from
// growing the lists without end.
constexpr size_t Chapters_Limit = 10000;
constexpr size_t Editions_Limit = 100;
constexpr size_t Attachments_Limit = 1000;
constexpr size_t Lengths_Limit = 1000;

/// IDs stand in the file with the bit that marks their length, which isn't part of the code.
constexpr uint64_t Id(uint64_t Written)
{
    // The highest set bit is removed: 0xEC loses 0x80 and gives 0x6C, and 0x1F43B675 gives
    // 0xF43B675, the value of Cluster.
    return Written ^ std::bit_floor(Written);
}
constexpr uint64_t Ebml = Id(0x1A45DFA3);
constexpr uint64_t Segment = Id(0x18538067);
// Kept as written, with the length bit, because Seek_Id_Read gets the ID as plain content and
// compares it in this form. The table applies Id to it.
constexpr uint64_t Tags = 0x1254C367;

/// All ones, or 0.
bool Size_Is_Unwritten(uint64_t Size)
{
    // In one byte, all ones leave 127 once the length bit is gone, and 127 + 1 = 128 has a single
    // bit, as has 0 + 1.
    return std::has_single_bit(Size + 1);
}
}

// The rows are nested as the elements are in the file, and a null function marks an element of
// which only the parts inside matter. Codes are given without their length bit, as
// Span_Header_Read sets them.
const Element_Table<File_Mk> File_Mk::Elements = {
    {Ebml, nullptr, {{Id(0x4282), &File_Mk::Doc_Type_Read}}},
    {Segment, &File_Mk::Segment_Begin,
        {
            {Id(0x114D9B74), nullptr, // SeekHead
                {{Id(0x4DBB), nullptr,
                    {{Id(0x53AB), &File_Mk::Seek_Id_Read}, {Id(0x53AC), &File_Mk::Seek_Position_Read}}}}},
            {Id(0xEC), &File_Mk::Void_Begin, Element_Wait::Header},
            {Id(0x1549A966), nullptr, // Info
                {
                    {Id(0x2AD7B1), &File_Mk::Time_Scale_Read},
                    {Id(0x4489), &File_Mk::Duration_Read},
                    {Id(0x4461), &File_Mk::Date_Read},
                    {Id(0x7BA9), &File_Mk::General_Text_Read<General_Title>},
                    {Id(0x4D80), &File_Mk::General_Text_Read<General_Encoded_Library>},
                    {Id(0x5741), &File_Mk::General_Text_Read<General_Encoded_Application>},
                }},
            {Id(0x1654AE6B), nullptr, // Tracks
                {{Id(0xAE), &File_Mk::Track_Begin,
                    {
                        {Id(0xD7), &File_Mk::Entry_Integer_Read<&Track_Entry::Number>},
                        {Id(0x83), &File_Mk::Entry_Integer_Read<&Track_Entry::Type>},
                        {Id(0x73C5), &File_Mk::Entry_Integer_Read<&Track_Entry::Uid>},
                        {Id(0x86), &File_Mk::Entry_Text_Read<&Track_Entry::Codec>},
                        {Id(0x63A2), &File_Mk::Entry_Bytes_Read<&Track_Entry::Codec_Private>},
                        {Id(0x23E383), &File_Mk::Entry_Integer_Read<&Track_Entry::Default_Duration>},
                        {Id(0x536E), &File_Mk::Entry_Text_Read<&Track_Entry::Name>},
                        {Id(0x22B59C), &File_Mk::Entry_Text_Read<&Track_Entry::Language>},
                        {Id(0x22B59D), &File_Mk::Entry_Text_Read<&Track_Entry::Language_Tag>},
                        {Id(0xE0), nullptr, // Video
                            {
                                {Id(0xB0), &File_Mk::Entry_Integer_Read<&Track_Entry::Width>},
                                {Id(0xBA), &File_Mk::Entry_Integer_Read<&Track_Entry::Height>},
                                {Id(0x54B0), &File_Mk::Entry_Integer_Read<&Track_Entry::Display_Width>},
                                {Id(0x54BA), &File_Mk::Entry_Integer_Read<&Track_Entry::Display_Height>},
                                {Id(0x2EB524), &File_Mk::Entry_Text_Read<&Track_Entry::Colour_Space>},
                            }},
                        {Id(0xE1), &File_Mk::Audio_Begin,
                            {
                                {Id(0x9F), &File_Mk::Entry_Integer_Read<&Track_Entry::Channels>},
                                {Id(0xB5), &File_Mk::Sampling_Rate_Read},
                                {Id(0x78B5), &File_Mk::Sampling_Rate_Read}, // at the output: the later one counts
                                {Id(0x6264), &File_Mk::Entry_Integer_Read<&Track_Entry::Resolution>},
                            }},
                        {Id(0x6D80), nullptr, // ContentEncodings
                            {{Id(0x6240), nullptr,
                                {{Id(0x5034), nullptr,
                                    {
                                        {Id(0x4254), &File_Mk::Entry_Integer_Read<&Track_Entry::Compression>},
                                        {Id(0x4255), &File_Mk::Entry_Bytes_Read<&Track_Entry::Stripped_Header>},
                                    }}}}}},
                    }}}},
            {Id(0x1043A770), nullptr, // Chapters
                {{Id(0x45B9), &File_Mk::Edition_Begin,
                    {{Id(0xB6), &File_Mk::Atom_Begin,
                        {
                            {Id(0x91), &File_Mk::Atom_Time_Read},
                            {Id(0x80), &File_Mk::Display_Begin,
                                {
                                    {Id(0x85), &File_Mk::Display_Name_Read},
                                    {Id(0x437C), &File_Mk::Display_Language_Read},
                                }},
                        }}}}}},
            {Id(0x1941A469), nullptr, // Attachments
                {{Id(0x61A7), &File_Mk::Attachment_Begin,
                    {
                        {Id(0x467E), &File_Mk::Attachment_Description_Read},
                        {Id(0x4660), &File_Mk::Attachment_Type_Read},
                        {Id(0x465C), &File_Mk::Attachment_Data_Read, Element_Wait::Header},
                    }}}},
            {Id(Tags), nullptr,
                {{Id(0x7373), &File_Mk::Tag_Begin,
                    {
                        {Id(0x63C0), nullptr, {{Id(0x63C5), &File_Mk::Tag_Track_Read}}},
                        {Id(0x67C8), nullptr,
                            {{Id(0x45A3), &File_Mk::Tag_Name_Read}, {Id(0x4487), &File_Mk::Tag_Text_Read}}},
                    }}}},
            {Cluster, &File_Mk::Cluster_Begin, Element_Wait::Header},
            // The elements of a cluster.
            {Id(0xE7), &File_Mk::Cluster_Time_Read},
            {Id(0xA3), &File_Mk::Block_Read},
            {Id(0xA0), nullptr, {{Id(0xA1), &File_Mk::Block_Read}, {Id(0x9B), &File_Mk::Block_Duration_Read}}},
        }},
};

File_Mk::File_Mk()
{
    Whole_Element_Wanted = false;
}

// Sets the code and the length of the next element, header included. The cases are tried in order:
// a segment whose beginning was lost, a tape that may be damaged, a run of zeros, and last an
// ordinary header.
void File_Mk::Span_Header_Read()
{
    // Beside the elements of a cluster, or one of them.
    const bool Is_In_Segment = Span_Level == 3 && Span_Code_At(1) == Segment;
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Span_Left());
    // No bytes are read for this segment. It is only put around the elements that follow, so that
    // they stand at the level where the table expects them.
    if (Is_Headless && Span_Level == 2)
    {
        Span_Code_Set(Segment);
        Span_Length_Set(Unknown);
        return;
    }
    if (Is_In_Segment && Is_Tape_Possible)
    {
        Tape_Header_Read(Bytes);
        return;
    }
    // An ID can't begin with a zero byte, so a run of them becomes one Filler: five zeros before
    // 0xA3 give a length of 5. If the buffer holds nothing else, the run ends with the buffer, and
    // further zeros make another one.
    if (!Buffer_Peek_Int8())
    {
        Span_Code_Set(Filler);
        Span_Length_Set(std::min(Bytes.find_first_not_of('\0'), Bytes.size()));
        return;
    }
    const auto Code = Buffer_Read_Ebml_Size();
    auto Size = Buffer_Read_Ebml_Size();
    if (!Span_Is_Healthy() && !Span_Is_Waiting() && !Clusters_Started)
        Completeness.Part_Lose(); // zeros took its size
    Span_Code_Set(Code);
    if (Code == Segment && Size_Is_Unwritten(Size))
        Size = Unknown;
    if (Code == Segment || Code == Cluster)
        End_Tell(Code, Size);
    // What a cluster holds is read as if it stood beside it: clusters of live recordings don't tell where they end.
    if (Code == Cluster)
        Span_Length_Set(Span_Offset);
    else
        Span_Length_Set(Size > Unknown - Span_Offset ? Unknown : Span_Offset + Size);
}

void File_Mk::Span_Data_Read()
{
    // At the top level only the EBML header and the segment belong to the file; anything else ends
    // the parse. So does an element that begins at Read_From, as all from there on was read
    // before.
    const bool Is_Foreign = Span_Level_Read() == 1 && Span_Code != Ebml && Span_Code != Segment;
    if (Is_Foreign || Span_Position() - Span_Header_Size == Read_From)
    {
        Parse_Finish();
        return;
    }
    const bool Has_Tracks = Span_Level_Read() == 2 && (Entry_Open || !Tracks.empty());
    if (Span_Code == Filler && !Clusters_Started && !Has_Tracks)
        Completeness.Part_Lose(); // the element that was here may have told of a track
    // Nothing may be jumped over before the file is accepted.
    if (Span_Level_Read() == 1 && Span_Code == Ebml && !Span_Whole_Or_Wait())
        return;
    // The parts of an entry come in any order, so it can only be understood once the next element
    // of the segment shows that it is over. This is done before that element's own function runs.
    if (Span_Level_Read() == 2 && Entry_Open && Is_Accepted())
        Track_Complete(); // the last one
    // On a tape, bytes between elements are kept for the search for frames and never reach the
    // table. The first real element closes the gap before it is read itself.
    if (Span_Level_Read() == 2 && Is_Tape_Possible)
    {
        if (Span_Code == Filler)
        {
            Gap_Keep();
            return;
        }
        Gap_End();
    }
    Elements.Read(*this);
}

// ---- Values

uint64_t File_Mk::Integer_Read()
{
    // Big-endian, so the bytes 01 00 give 256. An empty element gives 0, and so does one of more
    // than 8 bytes, of which nothing is read.
    const size_t Size = Span_Left();
    uint64_t Value = 0;
    if (Size <= 8)
        for (const uint8_t Byte : Buffer_Read_Span(Size))
            Value = Value << 8 | Byte;
    return Value;
}

double File_Mk::Float_Read()
{
    // Only these two lengths are floats. Others give 0, which the callers refuse with their test
    // for positive values.
    return Span_Left() == 4 ? Buffer_Read_F32BE() : Span_Left() == 8 ? Buffer_Read_F64BE() : 0;
}

std::vector<uint8_t> File_Mk::Bytes_Read()
{
    const auto Bytes = Buffer_Read_Span(Span_Left());
    return {Bytes.begin(), Bytes.end()};
}

// ---- The file

void File_Mk::Doc_Type_Read()
{
    // The text itself isn't compared, so WebM is accepted in the same way and gets the same format
    // name.
    Format_Accept();
}

/// While an element's header is read: where it ends. Blocks are read beside their cluster, but belong to it.
void File_Mk::End_Tell(uint64_t Code, uint64_t Size)
{
    // An ID of one byte is at most 0x7F without its length bit. A block, 0xA3, becomes 0x23 and
    // belongs to level 2, while a cluster, 0xF43B675, belongs to level 1.
    constexpr uint64_t Code_Long = 0x80; // has more than one byte, as those of the segment's own elements do
    const size_t Level = Code == Segment ? 0 : Code >= Code_Long ? 1 : 2;
    Completeness.Element_Begin(Level, Span_Position(), Size_Is_Unwritten(Size) ? Unknown : Size);
}

/// Writers keep the first place for the seek head, and fill it when they come back at the end.
void File_Mk::Void_Begin()
{
    // The position less the header is where the element begins, so only one that is the first of
    // the segment counts.
    if (Span_Position() - Span_Header_Size == Segment_Data)
        Completeness.Last_Expect();
}

void File_Mk::Seek_Id_Read()
{
    // Seek_Position_Read uses the last ID read, so the ID has to stand before its position.
    Seek_Id = Integer_Read();
}

/// Others write one without positions. Tags that follow the first ones are met on the way from those to the end.
void File_Mk::Seek_Position_Read()
{
    const auto Position = Integer_Read();
    if (Position == Unknown)
        Completeness.Last_Expect();
    else if (Seek_Id == Tags && !Tags_Position && Position < Input_Size)
        Tags_Position = Segment_Data + Position;
}

/// The header before it may be damaged.
void File_Mk::Segment_Begin()
{
    // Void_Begin and Seek_Position_Read measure from here, so it must be set before the elements
    // inside are read.
    Segment_Data = Span_Position();
    // True when the segment begins after the start of the file, that is, when something stands
    // before it.
    if (!Is_Accepted() && Span_Position() > Span_Header_Size)
        Format_Accept();
}

void File_Mk::Format_Accept()
{
    Parse_Accept();
    Stream_Field_Set(General_Format, u"Matroska");
    Pending_Limit = Buffered_Limit;
    // From now on Span_Header_Read leaves the elements of the segment to Tape_Header_Read if DV is
    // to be analysed.
    Is_Tape_Possible = Settings->DvDif_Analysis_Read();
}

void File_Mk::Time_Scale_Read()
{
    // If the read fails, the default of 1'000'000 stays, which makes a unit one millisecond.
    if (const auto Value = Integer_Read(); Span_Is_Healthy())
        Time_Scale = Value;
}

void File_Mk::Duration_Read()
{
    // Counted in units of the time scale, which may be told later, so it is stored unconverted.
    if (const auto Value = Float_Read(); Span_Is_Healthy() && std::isfinite(Value) && Value > 0)
        Segment_Duration = Value;
}

/// Nanoseconds since 2001.
void File_Mk::Date_Read()
{
    constexpr int64_t Year_2001 = 978307200;
    // The value is signed, as dates before 2001 are negative: -1'000'000'000 gives 978307199. The
    // range is tested before the cast to 32 bits.
    const int64_t Seconds = static_cast<int64_t>(Integer_Read()) / 1'000'000'000 + Year_2001;
    if (Span_Is_Healthy() && Seconds >= 0 && Seconds <= UINT32_MAX)
        Stream_Field_Set(General_Encoded_Date, Text_String::Date_Sec1970_Make(static_cast<uint32_t>(Seconds)));
}

void File_Mk::Sampling_Rate_Read()
{
    if (const auto Value = Float_Read(); Span_Is_Healthy() && Value > 0 && Value < 1e9)
        Entry.Sampling_Rate = Value;
}

// ---- Chapters

void File_Mk::Edition_Begin()
{
    // An edition past the limit is skipped whole; otherwise its chapters would be added to the
    // last one that was kept.
    if (Editions.size() < Editions_Limit)
        Editions.emplace_back();
    else
        Span_Skip();
}

void File_Mk::Atom_Begin()
{
    if (!Editions.empty() && Editions.back().size() < Chapters_Limit)
        Editions.back().emplace_back();
}

void File_Mk::Atom_Time_Read()
{
    // The value is read before the lists are tested, so its bytes are consumed in any case. The
    // tests are needed because back() of an empty vector is undefined.
    if (const auto Time = Integer_Read(); Span_Is_Healthy() && !Editions.empty() && !Editions.back().empty())
        Editions.back().back().Time_Start = Time;
}

void File_Mk::Display_Begin()
{
    if (!Editions.empty() && !Editions.back().empty() && Editions.back().back().Displays.size() < Chapters_Limit)
        Editions.back().back().Displays.emplace_back();
}

void File_Mk::Display_Name_Read()
{
    // The name is the second of the pair and the language the first, and either may come first in
    // the file.
    if (const auto Text = Text_Read();
        Span_Is_Healthy() && !Editions.empty() && !Editions.back().empty() && !Editions.back().back().Displays.empty())
        Editions.back().back().Displays.back().second = Text;
}

void File_Mk::Display_Language_Read()
{
    if (const auto Text = Text_Read();
        Span_Is_Healthy() && !Editions.empty() && !Editions.back().empty() && !Editions.back().back().Displays.empty())
        Editions.back().back().Displays.back().first = Text;
}

// ---- Attachments

void File_Mk::Attachment_Begin()
{
    // As with editions, the parts of a skipped attachment must not overwrite those of the last one
    // kept.
    if (Attachments.size() < Attachments_Limit)
        Attachments.emplace_back();
    else
        Span_Skip();
}

void File_Mk::Attachment_Type_Read()
{
    // An empty type leaves it a picture, which is also the default when no type is told;
    // "text/plain" makes it none.
    if (const auto Type = Text_Read(); Span_Is_Healthy() && !Attachments.empty())
        Attachments.back().Is_Picture = Type.empty() || Type.starts_with(u"image/");
}

void File_Mk::Attachment_Description_Read()
{
    if (const auto Text = Text_Read(); Span_Is_Healthy() && !Text.empty() && !Attachments.empty())
        Attachments.back().Description = Text;
}

void File_Mk::Attachment_Data_Read()
{
    // Shows that there is an attachment even without a description. One that comes after the data
    // still replaces this text.
    if (!Attachments.empty() && Attachments.back().Description.empty())
        Attachments.back().Description = u"Yes";
}

// ---- Tags, of which only the lengths and sizes of the tracks are read

void File_Mk::Tag_Begin()
{
    // A tag that names no track keeps 0, which Tag_Text_Read doesn't take as a track, so the ID of
    // the tag before must not remain.
    Tag_Track = 0;
    Tag_Name.clear();
}

void File_Mk::Tag_Track_Read()
{
    // This is the unique ID of the track and not the number that its blocks carry.
    Tag_Track = Integer_Read();
}

void File_Mk::Tag_Name_Read()
{
    Tag_Name = Text_Read();
}

void File_Mk::Tag_Text_Read()
{
    const auto Text = Text_Read();
    // Only DURATION creates the entry of a track, so the other two count only when they come after
    // it. A second DURATION replaces the entry, with its byte count and Is_End.
    if (const auto Told = Lengths_Told.find(Tag_Track); Told != Lengths_Told.end())
    {
        if (Tag_Name == u"_STATISTICS_TAGS")
            Told->second.Is_End = false; // their writer measures from the first frame
        else if (Tag_Name == u"NUMBER_OF_BYTES")
            Told->second.Bytes = Text.UInt64_Parse(); // ffmpeg copies that of its source, but before its own DURATION
    }
    if (Tag_Name != u"DURATION" || !Tag_Track || Lengths_Told.size() >= Lengths_Limit)
        return;
    Text_List Parts; // "01:02:03.456789012"
    Parts.Delimiter = u":";
    Parts.Text_Split(Text);
    double Seconds = 0;
    // Each part moves those before it up by a factor of 60: 01:02:03.456 gives 1, then 62, then
    // 3723.456 seconds, stored as 3723456 milliseconds.
    for (const auto& Part : Parts)
        Seconds = Seconds * 60 + Part.Float64_Parse();
    // A zero length creates no entry, so whatever was told before stays.
    if (Seconds > 0)
        Lengths_Told[Tag_Track] = {Seconds * 1000};
}
