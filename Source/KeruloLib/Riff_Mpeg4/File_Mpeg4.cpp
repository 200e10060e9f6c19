/*
 * Reads the nested atoms of QuickTime and MPEG-4 files. For each one Span_Header_Read works out a
 * code and a length, and Span_Data_Read hands the content to Atoms, a tree of codes that picks the
 * handler by where the atom stands. Inside "mdat" there are no atoms, so the headers there come
 * from the samples or from a search for DV. Handlers reach the stream of a track through Track_Id,
 * which has to name the right track before the field methods are called.
 */
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"

namespace
{
using Row = Element_Table<File_Mpeg4>::Row;
}

File_Mpeg4::File_Mpeg4()
{
    Whole_Element_Wanted = false;
}

File_Mpeg4::~File_Mpeg4() = default;

// What no row names is skipped. Rows without a handler keep an atom from the row for any other one.
const Element_Table<File_Mpeg4> File_Mpeg4::Atoms = [] {
    // Stands in two places, below the "meta" of "moov" and that of "udta", so a change here
    // affects both.
    const std::vector<Row> Metadata = {
        {"hdlr", &File_Mpeg4::Meta_Handler_Read},
        {"ilst", nullptr,
            {{Element_Any, &File_Mpeg4::Meta_Item_Start,
                {{"data", &File_Mpeg4::Meta_Data_Read}, {"name", &File_Mpeg4::Meta_Name_Read}}}}},
        {"keys", &File_Mpeg4::List_Start, {{"mdta", &File_Mpeg4::Meta_Key_Read}}},
    };

    const std::vector<Row> Codec_Configurations = {
        {"alac", &File_Mpeg4::Alac_Config_Read},
        {"avcC", &File_Mpeg4::Avc_Config_Read},
        {"bitr", &File_Mpeg4::Bitrate_Read},
        {"btrt", &File_Mpeg4::Bitrate_Box_Read},
        {"clap", &File_Mpeg4::Clean_Aperture_Read},
        {"d263", &File_Mpeg4::H263_Config_Read},
        {"dac3", &File_Mpeg4::Ac3_Config_Read},
        {"damr", &File_Mpeg4::Amr_Config_Read},
        {"dec3", &File_Mpeg4::Ac3_Config_Read},
        {"dfLa", &File_Mpeg4::Flac_Config_Read},
        {"dvc1", &File_Mpeg4::Vc1_Config_Read},
        {"esds", &File_Mpeg4::Elementary_Stream_Read},
        {"glbl", &File_Mpeg4::Codec_Headers_Read},
        {"pasp", &File_Mpeg4::Pixel_Aspect_Read},
        {"wave", nullptr,
            {
                {"alac", &File_Mpeg4::Alac_Config_Read},
                {"enda", &File_Mpeg4::Pcm_Endianness_Read},
                {"esds", &File_Mpeg4::Elementary_Stream_Read},
                {"frma", &File_Mpeg4::Codec_Format_Read},
                {"samr", &File_Mpeg4::Amr_Config_Read},
                {Element_Any, &File_Mpeg4::Wave_Format_Read},
            }},
    };

    const std::vector<Row> Sample_Table = {
        {"co64", &File_Mpeg4::Chunk_Offsets64_Read},
        {"stco", &File_Mpeg4::Chunk_Offsets_Read},
        {"stsc", &File_Mpeg4::Sample_To_Chunk_Read},
        {"stsd", &File_Mpeg4::Sample_Descriptions_Start,
            {
                {"text", &File_Mpeg4::Sample_Entry_Text},
                {"tmcd", &File_Mpeg4::Sample_Entry_TimeCode, {{"name", &File_Mpeg4::TimeCode_Name_Read}}},
                {"tx3g", &File_Mpeg4::Sample_Entry_Text},
                {Element_Any, &File_Mpeg4::Sample_Entry_Read, Codec_Configurations},
            }},
        {"stsz", &File_Mpeg4::Sample_Sizes_Read},
        {"stts", &File_Mpeg4::Time_To_Sample_Read},
    };

    // Both "mdia" and "minf" can hold a "hdlr", so Handler_Read may be called twice for a track.
    const std::vector<Row> Media = {
        {"hdlr", &File_Mpeg4::Handler_Read},
        {"mdhd", &File_Mpeg4::Media_Header_Read},
        {"minf", nullptr,
            {
                {"dinf", nullptr,
                    {{"dref", &File_Mpeg4::List_Start, {{"alis", &File_Mpeg4::Data_Reference_Alias_Read}}}}},
                {"gmhd", nullptr,
                    {{"tmcd", &File_Mpeg4::TimeCode_Media_Start, {{"tcmi", &File_Mpeg4::TimeCode_Media_Info_Read}}}}},
                {"hdlr", &File_Mpeg4::Handler_Read},
                {"smhd", &File_Mpeg4::Sound_Media_Header_Read},
                {"stbl", nullptr, Sample_Table},
                {"vmhd", &File_Mpeg4::Video_Media_Header_Read},
            }},
    };

    // A code without a row ends up in User_Data_Text_Read, so an atom that holds no text needs a
    // row here to be skipped.
    const std::vector<Row> User_Data = {
        {"AllF"},
        {"DcMD"},
        {"FIEL"},
        {"FXTC"},
        {"ID32"},
        {"LOOP"},
        {"MCPS"},
        {"Sel0"},
        {"WLOC"},
        {"XMP_"},
        {"chpl", &File_Mpeg4::Chapter_List_Read},
        {"clsf", &File_Mpeg4::Classification_Read},
        {"hinf"},
        {"hinv"},
        {"hnti"},
        {"kywd", &File_Mpeg4::Keywords_Read},
        {"loci"},
        {"meta", &File_Mpeg4::Meta_Start, Metadata},
        {"ndrm"},
        {"nsav"},
        {"ptv "},
        {"rtng", &File_Mpeg4::Rating_Read},
        {"tags"},
        {"yrrc", &File_Mpeg4::Recording_Year_Read},
        {Element_Any, &File_Mpeg4::User_Data_Text_Read},
    };

    // Span_Header_Read gives code 0 to a spoiled atom at the top level, which leads it to
    // Damage_Pass.
    return Element_Table<File_Mpeg4>{
        {0, &File_Mpeg4::Damage_Pass, Element_Wait::Header},
        {"ftyp", &File_Mpeg4::File_Type_Read},
        {"idat", &File_Mpeg4::Image_Data_Read},
        {"idsc", &File_Mpeg4::Image_Data_Read},
        {"jp2c", &File_Mpeg4::Jpeg2000_Codestream_Read, Element_Wait::Header},
        {"mdat", &File_Mpeg4::Media_Data_Start,
            {{Sample_Gap}, {Sample_Found, &File_Mpeg4::Dv_Found_Read}, {Element_Any, &File_Mpeg4::Sample_Read}}},
        {"meta", &File_Mpeg4::Item_Header_Start},
        {"moof", &File_Mpeg4::Fragment_Start,
            {{"traf", &File_Mpeg4::Fragment_Track_Start,
                {
                    {"tfdt", &File_Mpeg4::Fragment_Time_Read},
                    {"tfhd", &File_Mpeg4::Fragment_Track_Read},
                    {"trun", &File_Mpeg4::Fragment_Run_Read},
                }}}},
        {"moov", &File_Mpeg4::Movie_Start,
            {
                {"cmov", nullptr,
                    {
                        {"cmvd", &File_Mpeg4::Compressed_Movie_Read},
                        {"dcom", &File_Mpeg4::Movie_Compression_Read},
                    }},
                {"meta", &File_Mpeg4::Meta_Start, Metadata},
                {"mvex", &File_Mpeg4::Movie_Extends_Start, {{"trex", &File_Mpeg4::Track_Extends_Read}}},
                {"mvhd", &File_Mpeg4::Movie_Header_Read},
                {"trak", &File_Mpeg4::Track_Start,
                    {
                        {"edts", nullptr, {{"elst", &File_Mpeg4::Edit_List_Read}}},
                        {"mdia", nullptr, Media},
                        {"tkhd", &File_Mpeg4::Track_Header_Read},
                        {"tref", nullptr, {{"tmcd", &File_Mpeg4::TimeCode_Reference_Read}}},
                    }},
                {"udta", nullptr, User_Data},
            }},
        {"pckg", &File_Mpeg4::Package_Read},
    };
}();

void File_Mpeg4::Span_Data_Read()
{
    // The path is moov, trak, mdia, minf, stbl, stsd, sample entry and configuration, which makes
    // eight. Those inside "wave" stand one deeper and count as well.
    constexpr size_t Codec_Configuration_Level = 8; // no others stand that deep
    if (Span_Level_Read() >= Codec_Configuration_Level && Span_Is_Complete())
    {
        // Limits how many of these atoms are handled in all; the rest are passed over. Counting
        // only complete ones keeps an atom that still waits for data from being counted again.
        if (!Codec_Configurations_Left)
            return;
        Codec_Configurations_Left--;
    }
    Atoms.Read(*this);
}

void File_Mpeg4::Span_Header_Read()
{
    const bool Is_Top = Span_Level == 2; // below are the levels of this atom and of its header
    if (!Is_Top && Span_Code_At(1) == Element_Code("mdat").Value)
        return Dv_Sought ? Dv_Header_Find() : Sample_Header_Read();
    // The input is then media data without any atom around it, so it is treated as one "mdat" of
    // unknown length.
    if (Samples_From_Begin)
    {
        Span_Code_Set(Element_Code("mdat").Value);
        return Span_Length_Set(Unknown);
    }
    // When Movie_Seek returns false it has already set a length to skip or asked for more data, so
    // no header may be read.
    if (Is_Top && Movie_Sought && Tracks.empty() && !Movie_Seek())
        return;

    // Taken before the size is read. With 8 bytes left a zero makes a span of 4, and the next zero
    // is met with 4 left.
    const auto Left = Span_Remain_At(0);
    uint64_t Size = Buffer_Read_Int32BE();
    if (!Size && (Left == 4 || Left == 8))
    {
        Span_Length_Set(4); // lists may end with a zero
        return;
    }

    auto Code = Buffer_Read_Int32BE();
    const bool Is_Spoiled = Header_Is_Spoiled(Code, Size);
    // Code 0 leads to Damage_Pass. With a Fragment_Offset the size becomes 0 too, which gives an
    // unknown length below.
    if (Is_Top && Is_Spoiled)
    {
        Code = 0;
        Size = Fragment_Offset ? 0 : Size;
    }
    // A size of 1 means that the length follows in 64 bits. A size of 0 or of 2 to 7 can't hold
    // even its own header of 8 bytes, so the length is unknown, as it is for a 64-bit length of 0.
    auto Length = Size == 1 ? Buffer_Read_Int64BE() : Size;
    if (Size == 1 ? !Length : Size < 8)
        Length = Unknown; // up to the end of the file
    // The steps below change state beyond this span, such as the counts and the notes of damage,
    // so a header that couldn't be read must leave here.
    if (!Span_Is_Healthy())
        return;
    if (Span_Level > 2 && Is_Spoiled && Is_Track_Part())
        Completeness.Part_Lose();
    if (!Size && !Code)
        Damage_Note();
    else if (Is_Accepted() && Is_Spoiled && Is_Of_Movie(Code))
        Header_Damaged = true;
    else if (Span_Level == 3 && !Size && Is_Of_Movie(Code))
        Completeness.Part_Lose(); // its writer failed before it was whole
    // The first argument is the length of the header just read: 8 bytes, or 16 with a 64-bit
    // length.
    if (Is_Top && Code == Element_Code("mdat").Value && Samples_Known())
        Length = Media_Length(Span_Position() - Span_Offset, Length);

    constexpr Element_Code Beginnings[] = {"free", "pnot", "skip", "wide"}; // older than the file type
    // Format_Accept does nothing once a format is accepted, so a "free" that follows later doesn't
    // change it.
    if (std::ranges::count(Beginnings, Code, &Element_Code::Value))
        Format_Accept(u"QuickTime");
    if (Is_Top)
        Headers_Count(Code, Length);
    Span_Code_Set(Code);
    Span_Length_Set(Length);
}

/// Looks for the movie header where the sizes of the atoms don't lead to it; true when it begins here.
bool File_Mpeg4::Movie_Seek()
{
    constexpr size_t Needed = 16; // its size and code, and those of its first atom
    const std::string_view Left(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Span_Left());
    if (Left.size() < Needed)
    {
        if (Span_Is_Complete())
            Span_Length_Set(Left.size()); // the end of the file
        else
            Span_Wait_More();
        return false;
    }
    const auto Is_Movie = [Left](size_t Begin) {
        const auto Child = Left.substr(Begin + 12, 4);
        return Left.substr(Begin + 4, 4) == "moov" && (Child == "mvhd" || Child == "cmov");
    };
    // The number of places where 16 bytes still fit: 100 bytes give 85, from 0 to 84. It can't
    // fall below 1, as shorter data has returned above.
    const size_t End = Left.size() - Needed + 1;
    size_t Begin = 0;
    while (Begin < End && !Is_Movie(Begin))
    {
        // Many times faster than string_view::find where atoms like "mdat" follow one another.
        const auto Rest = Left.substr(Begin + 5);
        // Begin + 5 is one byte past the code at the current place, so each round moves on by at
        // least one. Taking 4 from the place found leads back to the size before the code.
        const auto* const Found = static_cast<const char*>(memmem(Rest.data(), Rest.size(), "moov", 4));
        Begin = Found ? static_cast<size_t>(Found - Left.data()) - 4 : End;
    }
    // Passes over what was searched but leaves the last 15 bytes when nothing is found, so a
    // header cut by the end of the buffer is seen whole next time. At 0 no length is set, and the
    // caller reads the header.
    if (Begin)
        Span_Length_Set(std::min(Begin, End));
    return !Begin;
}

/// A list begins like any other atom with a version and flags, and with the number of its entries.
void File_Mpeg4::List_Start()
{
    // The number isn't used: the entries are read as child atoms from here on.
    Buffer_Skip_Bytes(8);
}

void File_Mpeg4::Format_Accept(std::u16string_view Format)
{
    // The first format stays; later calls have no effect.
    if (Is_Accepted())
        return;
    Parse_Accept();
    Error_Factor = 64; // a damaged header doesn't undo what the media data tells
    Stream_Field_Set(General_Format, Format, Field_Write::Replace);
}

File__Analyze* File_Mpeg4::Track_Parser_Set(std::unique_ptr<File__Analyze> Parser)
{
    auto& Track = Track_Current();
    // The first parser of a track stays. A second one is destroyed on return, and the null tells
    // the caller not to set it up.
    if (Track.Parser || !Parser)
        return nullptr;
    Track.Parser = std::move(Parser);
    // Both options are set before Subparser_Open, so the parser has them from its start. The track
    // owns it; the pointer returned is only for further setup.
    Track.Parser->Payload_Whole = true;
    Track.Parser->Sync_Required = false;
    Subparser_Open(Track.Parser.get(), Media_Size());
    return Track.Parser.get();
}

Stream_Place File_Mpeg4::Stream_Current() const
{
    // Looks the track up without adding one, and gives an empty place when Track_Id is not known.
    const auto Track = Tracks.find(Track_Id);
    return Track != Tracks.end() ? Track->second.Stream : Stream_Place();
}

void File_Mpeg4::Field_Set(std::u16string_view Name, const Field_Value& Value, Field_Write Write)
{
    Stream_Field_Set_Named(Stream_Current(), Name, Value, Write);
}

void File_Mpeg4::Field_Set(Generic_Field Field, const Field_Value& Value, Field_Write Write)
{
    Stream_Field_Set(Stream_Current(), Field, Value, Write);
}

const Text_String& File_Mpeg4::Field_Get(Generic_Field Field) const
{
    return Stream_Field_Get(Stream_Current(), Field);
}
