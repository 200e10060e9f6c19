#include "KeruloLib/Container/File_Mk.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
constexpr uint64_t Filler = 0xFFFFFFFF; ///< code of a zero byte between elements
constexpr uint64_t Buffered_Limit = 8 * 1024 * 1024;
constexpr size_t Chapters_Limit = 10000;
constexpr size_t Editions_Limit = 100;
constexpr size_t Attachments_Limit = 1000;

/// IDs stand in the file with the bit that marks their length, which isn't part of the code.
constexpr uint64_t Id(uint64_t Written)
{
    return Written ^ std::bit_floor(Written);
}
constexpr uint64_t Ebml = Id(0x1A45DFA3);
constexpr uint64_t Segment = Id(0x18538067);
constexpr uint64_t Cluster = Id(0x1F43B675);

constexpr std::string_view Cluster_Id = "\x1F\x43\xB6\x75";
constexpr size_t Id_Size = 4; ///< at most

/// Whether bytes may begin an element that stands in a cluster or behind it, as far as they are there.
bool Element_May_Begin(std::string_view Bytes)
{
    using namespace std::string_view_literals;
    constexpr std::string_view Ids[] = {Cluster_Id, "\x1C\x53\xBB\x6B", "\x12\x54\xC3\x67", "\x11\x4D\x9B\x74",
        "\x15\x49\xA9\x66", "\x16\x54\xAE\x6B", "\x10\x43\xA7\x70", "\x19\x41\xA4\x69", "\x18\x53\x80\x67",
        "\x1A\x45\xDF\xA3", "\x58\x54", "\xE7", "\xA3", "\xA0", "\xA7", "\xAB", "\xAF", "\xBF", "\xEC", "\0"sv};
    return std::ranges::any_of(Ids,
        [Bytes](std::string_view Known) { return Known.substr(0, Bytes.size()) == Bytes.substr(0, Known.size()); });
}
}

const Element_Table<File_Mk> File_Mk::Elements = {
    {Ebml, nullptr, {{Id(0x4282), &File_Mk::Doc_Type_Read}}},
    {Segment, nullptr,
        {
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
                        {Id(0xE0), nullptr, // Video
                            {
                                {Id(0xB0), &File_Mk::Entry_Integer_Read<&Track_Entry::Width>},
                                {Id(0xBA), &File_Mk::Entry_Integer_Read<&Track_Entry::Height>},
                                {Id(0x54B0), &File_Mk::Entry_Integer_Read<&Track_Entry::Display_Width>},
                                {Id(0x54BA), &File_Mk::Entry_Integer_Read<&Track_Entry::Display_Height>},
                            }},
                        {Id(0xE1), nullptr, // Audio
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
            {Cluster, &File_Mk::Cluster_Begin, Element_Wait::Header},
            // The elements of a cluster.
            {Id(0xE7), &File_Mk::Cluster_Time_Read},
            {Id(0xA3), &File_Mk::Block_Read},
            {Id(0xA0), nullptr, {{Id(0xA1), &File_Mk::Block_Read}}},
        }},
};

File_Mk::File_Mk()
{
    Whole_Element_Wanted = false;
    Element_Size_Usual = 256;
}

void File_Mk::Span_Header_Read()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Span_Left());
    const bool Is_Checked = Is_Tape && Span_Level == 3; // an element beside those of a cluster, or one of them
    if (Is_Checked && Bytes.size() < Id_Size && !Span_Is_Complete())
    {
        Span_Wait_More();
        return;
    }
    if (Is_Checked && !Element_May_Begin(Bytes))
    {
        const size_t End = Bytes.size() < Id_Size ? Bytes.size() : Bytes.size() - Id_Size + 1;
        Span_Code_Set(Filler);
        Span_Length_Set(std::min(Bytes.find(Cluster_Id), End));
        return;
    }
    if (!Buffer_Peek_Int8())
    {
        Buffer_Skip_Bytes(1);
        Span_Code_Set(Filler);
        Span_Length_Set(1);
        return;
    }
    const auto Code = Buffer_Read_Ebml_Size();
    const auto Size = Buffer_Read_Ebml_Size();
    Span_Code_Set(Code);
    // What a cluster holds is read as if it stood beside it: clusters of live recordings don't tell where they end.
    uint64_t Length = Span_Offset;
    if (Code != Cluster)
        Length = Size > Unknown - Span_Offset ? Unknown : Span_Offset + Size;
    if (!Is_Checked || Cluster_Element_Check(Bytes, Length))
        Span_Length_Set(Length);
    else
        Span_Wait_More();
}

/// A frame that lost some bytes ends where the next one of its track begins, or with the cluster. False: more of it
/// must be known first.
bool File_Mk::Cluster_Element_Check(std::string_view Bytes, uint64_t& Length) const
{
    if (Length <= Bytes.size() && Element_May_Begin(Bytes.substr(Length)))
        return true;
    const bool Is_Behind_Known = Length <= Bytes.size() - Id_Size;
    if (!Is_Behind_Known && Bytes.size() < Buffered_Limit / 2 && !Span_Is_Complete())
        return false;
    const auto Block_Begin = Bytes.substr(0, Span_Offset + 1); // with the size, which is that of all, and the track
    Length = std::min<uint64_t>(Length, Bytes.find(Cluster_Id, Id_Size));
    if (Block_Begin.size() > Id_Size)
        Length = std::min<uint64_t>(Length, Bytes.find(Block_Begin, Id_Size));
    return true;
}

void File_Mk::Span_Data_Read()
{
    if (Span_Level_Read() == 1 && Span_Code != Ebml && Span_Code != Segment)
    {
        Parse_Finish();
        return;
    }
    // Nothing may be jumped over before the file is accepted.
    if (Span_Level_Read() == 1 && Span_Code == Ebml && !Span_Whole_Or_Wait())
        return;
    if (Span_Level_Read() == 2 && Entry_Open && Is_Accepted())
        Track_Complete(); // the last one
    Elements.Read(*this);
}

// ---- Values

uint64_t File_Mk::Integer_Read()
{
    const size_t Size = Span_Left();
    uint64_t Value = 0;
    if (Size <= 8)
        for (const uint8_t Byte : Buffer_Read_Span(Size))
            Value = Value << 8 | Byte;
    return Value;
}

double File_Mk::Float_Read()
{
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
    Parse_Accept();
    Stream_Field_Set(General_Format, u"Matroska");
    Pending_Limit = Buffered_Limit;
}

void File_Mk::Time_Scale_Read()
{
    if (const auto Value = Integer_Read(); Span_Is_Healthy())
        Time_Scale = Value;
}

void File_Mk::Duration_Read()
{
    if (const auto Value = Float_Read(); Span_Is_Healthy() && std::isfinite(Value) && Value > 0)
        Segment_Duration = Value;
}

/// Nanoseconds since 2001.
void File_Mk::Date_Read()
{
    constexpr int64_t Year_2001 = 978307200;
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
    if (Attachments.size() < Attachments_Limit)
        Attachments.emplace_back();
    else
        Span_Skip();
}

void File_Mk::Attachment_Type_Read()
{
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
    if (!Attachments.empty() && Attachments.back().Description.empty())
        Attachments.back().Description = u"Yes";
}
