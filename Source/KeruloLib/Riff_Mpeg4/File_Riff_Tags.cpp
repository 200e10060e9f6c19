/*
 * Turns the tag chunks of RIFF files into fields of the general stream, and language tags into
 * fields of the audio streams. The INFO and Exif readers look up Span_Code in a table, and
 * General_Field_Add keeps a code that isn't there under its own four characters. The ID3v2 parser
 * stays in Id3v2_Parser once it has run, while the other readers write at once. Avi_Junk_Read may
 * also clear Dmlh_Total_Frames or let Junk_Writer look for a program's name.
 */
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include "KeruloLib/Tag/File_Id3v2.h"

#include <algorithm>
#include <array>

namespace
{
constexpr size_t Gmet_Maximum = 65536;

struct Tag_Row
{
    Element_Code Code;
    General_Field Field;
};

// Codes are unique, but fields aren't: IGNR and ISGN both give the genre. Info_Tag_Read redirects
// IART outside AVI.
constexpr Tag_Row Info_Tags[] = {
    {"IARL", General_Archival_Location},
    {"IART", General_Director},
    {"ICDS", General_CostumeDesigner},
    {"ICMS", General_CommissionedBy},
    {"ICMT", General_Comment},
    {"ICNM", General_DirectorOfPhotography},
    {"ICNT", General_Movie_Country},
    {"ICOP", General_Copyright},
    {"ICRD", General_Recorded_Date},
    {"ICRP", General_Cropped},
    {"IDIM", General_Dimensions},
    {"IDIT", General_Mastered_Date},
    {"IDPI", General_DotsPerInch},
    {"IDST", General_DistributedBy},
    {"IEDT", General_EditedBy},
    {"IENG", General_EncodedBy},
    {"IFRM", General_Part_Position_Total},
    {"IGNR", General_Genre},
    {"IKEY", General_Keywords},
    {"ILGT", General_Lightness},
    {"IMED", General_OriginalSourceMedium},
    {"IMUS", General_MusicBy},
    {"INAM", General_Title},
    {"IPDS", General_ProductionDesigner},
    {"IPLT", General_OriginalSourceForm_NumColors},
    {"IPRD", General_OriginalSourceForm_Name},
    {"IPRO", General_Producer},
    {"IPRT", General_Part_Position},
    {"IRTD", General_LawRating},
    {"ISBJ", General_Subject},
    {"ISFT", General_Encoded_Application},
    {"ISGN", General_Genre},
    {"ISHP", General_OriginalSourceForm_Sharpness},
    {"ISRC", General_OriginalSourceForm_DistributedBy},
    {"ISRF", General_OriginalSourceForm},
    {"ISTD", General_ProductionStudio},
    {"ISTR", General_Performer},
    {"ITCH", General_EncodedBy},
    {"IWEB", General_Movie_Url},
    {"IWRI", General_WrittenBy},
};

constexpr struct
{
    Element_Code Code;
    std::u16string_view Name;
} Exif_Names[] = {
    {"ecor", u"Make"},
    {"emdl", u"Model"},
    {"emnt", u"MakerNotes"},
    {"erel", u"RelatedImageFile"},
    {"etim", u"Written_Date"},
    {"eucm", u"Comment"},
};

// Avi_Junk_Read passes at least 8 bytes, so there is a first one to test at the end. An empty
// result means that no name was found.
Text_String Junk_Writer(const std::string& Payload)
{
    if (Payload.starts_with("[= MPlay"))
        return u"MPlayer";
    if (Payload.starts_with("scenalyz"))
        return u"Scenalyzer";
    if (Payload.starts_with("INFOISFT") || Payload.starts_with("INFOIENG"))
    {
        // Up to 12 bytes there are only the eight letters and the size, and the loop below needs
        // all four bytes of the size.
        if (Payload.size() <= 12)
            return {};
        uint32_t Size = 0;
        // Runs from byte 11 down to 8, so the size is little-endian: 05 00 00 00 gives 5. A size
        // beyond the payload is cut by substr.
        for (size_t Byte = 12; Byte-- > 8;)
            Size = Size << 8 | static_cast<uint8_t>(Payload[Byte]);
        return Text_String::Utf8_Make(std::string_view(Payload).substr(12, Size));
    }
    // Filler that begins with a zero or another byte outside A to z gives no name; a name ends at
    // its first zero byte.
    return Payload[0] >= 'A' && Payload[0] <= 'z' ? Text_String::Utf8_Make(Payload.c_str()) : Text_String();
}
}

void File_Riff::General_Field_Add(std::u16string_view Name, const Text_String& Value)
{
    // An empty value leaves what is there; any other replaces it.
    if (!Value.empty())
        Stream_Tag_Set({Stream_Kind::General, 0}, Name, Value, Field_Write::Replace);
}

void File_Riff::Info_Tag_Read()
{
    if (!Span_Left() || !Tag_Is_Wanted())
        return;
    // Only peeked at, because a date is read again from the same bytes below.
    auto Text = Buffer_Peek_Text_Local(Span_Left());
    if (Text.empty())
        return;

    // IAS1 to IAS9: the languages of the first nine audio streams.
    const uint64_t Language = Span_Code == Element_Code("ILNG").Value ? 0 : Span_Code - Element_Code("IAS1").Value;
    // The subtraction is unsigned: IAS3 gives 2, the third stream, while a code below IAS1 wraps
    // to a huge number and fails the test.
    if (Language < 9)
    {
        // The stream must exist by now; a language without one is dropped and doesn't become a
        // general field.
        if (Language < Stream_Count_Query(Stream_Kind::Audio))
            Stream_Field_Set(Language, Audio_Language, Text);
        return;
    }

    const auto* const Tag = std::ranges::find(Info_Tags, Span_Code, [](const auto& Known) { return Known.Code.Value; });
    if (Tag == std::end(Info_Tags))
    {
        General_Field_Add(Text_String::FourCC_Make(static_cast<uint32_t>(Span_Code)), Text);
        return;
    }
    if (Tag->Field == General_Recorded_Date || Tag->Field == General_Mastered_Date)
        Text.Date_Text8_Assign(Buffer_Read_Bytes(Span_Left()).c_str());
    // The artist of a film is its director.
    Stream_Field_Set(Tag->Field == General_Director && !Is_Avi ? General_Performer : Tag->Field, Text);
}

void File_Riff::Info_Id3_Read()
{
    Payload_Describe(u"Id3", {Stream_Kind::General, 0});
}

/// Only the first of several. It counts more than the other chunks, whether they come before or after it.
void File_Riff::Id3v2_Chunk_Read()
{
    // The kept parser is also the mark that a tag was read, so it must stay after it has finished.
    if (Id3v2_Parser)
        return;
    Id3v2_Parser = std::make_unique<File_Id3v2>();
    Subparser_Open(Id3v2_Parser.get(), Span_Position() + Span_Left());
    Subparser_Feed_Rest(Id3v2_Parser.get());
    Id3v2_Parser->Parse_Finish();
}

void File_Riff::Exif_Item_Read()
{
    if (!Tag_Is_Wanted())
        return;
    const auto Text = Buffer_Read_Text_Local(Span_Left());
    const auto* const Item =
        std::ranges::find(Exif_Names, Span_Code, [](const auto& Known) { return Known.Code.Value; });
    General_Field_Add(Item != std::end(Exif_Names) ? Text_String(Item->Name)
                                                   : Text_String::FourCC_Make(static_cast<uint32_t>(Span_Code)),
        Text);
}

void File_Riff::Goog_Form_Read()
{
    Stream_Field_Set(General_Format, u"Google Video", Field_Write::Replace);
}

/// A line for each value: its name, a colon, the value.
void File_Riff::Gmet_Read()
{
    static constexpr std::pair<std::u16string_view, General_Field> Names[] = {
        {u"title", General_Title},
        {u"description", General_Title_More},
        {u"url", General_Title_Url},
        {u"docid", General_UniqueID},
    };
    if (!Tag_Is_Wanted())
        return;
    Text_Table Lines;
    Lines.Delimiter_Set(0, u"\n");
    Lines.Delimiter_Set(1, u":");
    Lines.Text_Split(Buffer_Read_Text_Local(std::min(Span_Left(), Gmet_Maximum)));
    for (size_t Line = 0; Line < Lines.size(); Line++)
        for (const auto& [Name, Field] : Names)
            if (Lines.Cell_Read(Line, 0) == Name)
                Stream_Field_Set(Field, Lines.Cell_Read(Line, 1));
}

/// Filler, in which many writers left their name.
void File_Riff::Avi_Junk_Read()
{
    if (Span_Left() < 8)
        return;
    const std::string Payload = Buffer_Read_Bytes(Span_Left());
    // This mark and the next are tested first, as Junk_Writer would take either for the name of a
    // program.
    if (Payload.starts_with("DivX "))
        Stream_Field_Set(General_Format, u"DivX", Field_Write::Replace);
    else if (Payload.starts_with("odmldmlh"))
        Dmlh_Total_Frames = 0; // an OpenDML header that was given up
    else if (Stream_Field_Get(General_Encoded_Library).empty())
        Stream_Field_Set(General_Encoded_Library, Junk_Writer(Payload));
}

void File_Riff::W3di_Read()
{
    std::array<Text_String, 6> Texts;
    for (auto& Text : Texts)
    {
        // The view only looks ahead for the zero byte and is made anew for each text, as
        // Span_Offset moves with the reads.
        const std::string_view Rest(
            reinterpret_cast<const char*>(Buffer_Data) + Buffer_Cursor + Span_Offset, Span_Left());
        const auto End = Rest.find('\0');
        // A text without its end drops the whole chunk: nothing is written until all six and the
        // number are read.
        if (End == Rest.npos)
            return;
        Text = Buffer_Read_Text_Local(End);
        Buffer_Skip_Bytes(1);
    }
    const auto Position = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;

    Stream_Field_Set(General_Track, Texts[0]);
    Stream_Field_Set(General_Performer, Texts[1]);
    Stream_Field_Set(General_Album, Texts[2]);
    Stream_Field_Set_Named({Stream_Kind::General, 0}, u"Unknown", Texts[3]);
    Stream_Field_Set(General_Genre, Texts[4]);
    Stream_Field_Set(General_Comment, Texts[5]);
    Stream_Field_Set(General_Track_Position, Position);
}
