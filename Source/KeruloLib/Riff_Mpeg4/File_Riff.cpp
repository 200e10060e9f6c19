#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <algorithm>

namespace
{
constexpr uint64_t Pending_Maximum = 32 * 1024 * 1024; ///< indexes and pictures in tags are this large
constexpr uint32_t Size_Unwritten = 0xFFFFFFFF;
constexpr uint64_t Trailer_Maximum = 65536;

constexpr uint32_t Code_Of(const char (&Text)[5])
{
    return static_cast<uint32_t>(Element_Code(Text).Value);
}

bool Code_Is_Text(uint32_t Code)
{
    for (int Shift = 0; Shift < 32; Shift += 8)
        if ((Code >> Shift & 0xFF) < 0x20 || (Code >> Shift & 0xFF) > 0x7E)
            return false;
    return true;
}

constexpr struct
{
    uint32_t Code;
    std::u16string_view Name;
} Form_Names[] = {
    {Code_Of("AIFC"), u"AIFF"},
    {Code_Of("AIFF"), u"AIFF"},
    {Code_Of("AVI "), u"AVI"},
    {Code_Of("CMP4"), u"CMP4"},
    {Code_Of("MThd"), u"MIDI"},
    {Code_Of("PAL "), u"RIFF Palette"},
    {Code_Of("QLCM"), u"QLCM"},
    {Code_Of("RDIB"), u"RIFF DIB"},
    {Code_Of("RMID"), u"RIFF MIDI"},
    {Code_Of("RMMP"), u"RIFF MMP"},
    {Code_Of("RMP3"), u"RMP3"},
    {Code_Of("WAVE"), u"Wave"},
    {Code_Of("rcrd"), u"Ancillary media packets"},
    {Code_Of("wave"), u"Wave64"},
};
}

const std::vector<File_Riff::Row> File_Riff::Info_Rows = {
    {"IID3", &File_Riff::Info_Id3_Read},
    {"ILYC"},
    {"IMP3"},
    {"JUNK"},
    {Element_Any, &File_Riff::Info_Tag_Read},
};

const std::vector<File_Riff::Row> File_Riff::Movi_Rows = {
    {"JUNK"},
    {"rec ", &File_Riff::Rec_List_Read,
        {
            {"JUNK"},
            {Element_Any, &File_Riff::Movi_Chunk_Read, Element_Wait::Header},
        }},
    {Element_Any, &File_Riff::Movi_Chunk_Read, Element_Wait::Header},
};

const std::vector<File_Riff::Row> File_Riff::Aiff_Rows = {
    {"COMM", &File_Riff::Aiff_Comm_Read},
    {"COMT", &File_Riff::Aiff_Comt_Read},
    {"ID3 ", &File_Riff::Id3v2_Chunk_Read},
    {"SSND", &File_Riff::Aiff_Ssnd_Read, Element_Wait::Header},
    {"(c) ", &File_Riff::Aiff_Text_Read},
    {"ANNO", &File_Riff::Aiff_Text_Read},
    {"AUTH", &File_Riff::Aiff_Text_Read},
    {"NAME", &File_Riff::Aiff_Text_Read},
};

const Element_Table<File_Riff> File_Riff::Chunks = {
    {"AVI ", &File_Riff::Form_Read,
        {
            {"GMET", &File_Riff::Gmet_Read},
            {"INFO", nullptr, Info_Rows},
            {"JUNK", &File_Riff::Avi_Junk_Read},
            {"exif", nullptr, {{"ever"}, {Element_Any, &File_Riff::Exif_Item_Read}}},
            {"goog", &File_Riff::Goog_Form_Read, Element_Wait::Header},
            {"hdrl", nullptr,
                {
                    {"avih", &File_Riff::Avih_Read},
                    {"INFO", nullptr, Info_Rows},
                    {"JUNK"},
                    {"ON2h"},
                    {"odml", nullptr, {{"dmlh", &File_Riff::Dmlh_Read}}},
                    {"strl", &File_Riff::Stream_List_Read,
                        {
                            {"strh", &File_Riff::Stream_Header_Read},
                            {"strf", &File_Riff::Stream_Format_Dispatch},
                            {"strn", &File_Riff::Stream_Name_Read},
                            {"indx", &File_Riff::Indx_Read},
                            {"vprp", &File_Riff::Video_Properties_Read},
                        }},
                    {Element_Any, &File_Riff::Info_Tag_Read},
                }},
            {"idx1", &File_Riff::Idx1_Read},
            {"movi", &File_Riff::Movi_List_Read, Movi_Rows},
        }},
    {"AVIX", &File_Riff::Avix_Form_Read,
        {
            {"idx1", &File_Riff::Idx1_Read},
            {"movi", &File_Riff::Movi_Navigate, Movi_Rows},
        }},
    {"WAVE", &File_Riff::Form_Read,
        {
            {"ID3 ", &File_Riff::Id3v2_Chunk_Read},
            {"INFO", nullptr, Info_Rows},
            {"bext", &File_Riff::Bext_Read},
            {"data", &File_Riff::Wave_Data_Read, Element_Wait::Header},
            {"ds64", &File_Riff::Ds64_Read},
            {"fact", &File_Riff::Fact_Read},
            {"fmt ", &File_Riff::Wave_Fmt_Read},
            {"id3 ", &File_Riff::Id3v2_Chunk_Read},
        }},
    {"wave", &File_Riff::Form_Read,
        {
            {"data", &File_Riff::Wave_Data_Read, Element_Wait::Header},
            {"fmt ", &File_Riff::Wave_Fmt_Read},
        }},
    {"AIFC", &File_Riff::Aiff_Form_Read, Aiff_Rows},
    {"AIFF", &File_Riff::Aiff_Form_Read, Aiff_Rows},
    {"RMP3", &File_Riff::Form_Read,
        {
            {"INFO", nullptr, Info_Rows},
            {"data", &File_Riff::Rmp3_Data_Read, Element_Wait::Header},
        }},
    {"QLCM", &File_Riff::Form_Read, {{"fmt ", &File_Riff::Qlcm_Fmt_Read}}},
    {"rcrd", &File_Riff::Rcrd_Form_Read,
        {{"fld ", nullptr, {{"anc ", nullptr, {{"pyld", &File_Riff::Ancillary_Packet_Read}}}}}}},
    {"movi", &File_Riff::Movi_List_Read, Movi_Rows}, // behind what damage left of the forms
    {"CADP", &File_Riff::Cadp_Form_Read, Element_Wait::Header},
    {"CMJP", &File_Riff::Cmjp_Form_Read, Element_Wait::Header},
    {"CMP4", &File_Riff::Cmp4_Form_Read},
    {"MThd", &File_Riff::Midi_Header_Read},
    {"MTrk", &File_Riff::Midi_Track_Read, Element_Wait::Header},
    {"PAL ", &File_Riff::Form_Read, Element_Wait::Header},
    {"RDIB", &File_Riff::Form_Read, Element_Wait::Header},
    {"RMID", &File_Riff::Form_Read, Element_Wait::Header},
    {"RMMP", &File_Riff::Form_Read, Element_Wait::Header},
    {"SMV0", &File_Riff::Smv_Header_Read},
    {"SMV:", &File_Riff::Smv_Block_Read},
    {"W3DI", &File_Riff::W3di_Read},
    {"menu", &File_Riff::Menu_Form_Read, Element_Wait::Header},
};

File_Riff::File_Riff()
{
    Whole_Element_Wanted = false; // the movie data is most of a file
}

File_Riff::~File_Riff() = default;

void File_Riff::Span_Header_Read()
{
    if (Header_Is_Special())
        return;
    if (Movi_Is_Parent())
        return Movi_Header_Read();

    auto Code = Buffer_Read_Int32BE();
    if (Code == Code_Of("SMV0"))
        return Header_Set(Code, 4, 47, 0);
    if (!Is_Accepted())
    {
        Wave64 |= Code == Code_Of("riff");
        Big_Endian |= Code == Code_Of("FORM") || Code == Code_Of("MThd");
    }
    if (Wave64)
        return Header_Wave64_Read(Code);

    uint64_t Size = Big_Endian ? Buffer_Read_Int32BE() : Buffer_Read_Int32LE();
    if (Size == Size_Unwritten || !Code)
        Size = Code == Code_Of("data") ? Ds64_Data_Size : Unknown;
    Header_Form_Read(Code, Size);
    if (Is_Avi && Span_Is_Healthy() && Stream_Is_Lost(Code))
        Completeness.Part_Lose();
    if (Is_Avi && Span_Level <= 3 && !Code_Is_Text(Code) && Dv_Is_Sought())
    {
        Span_Offset = 0;
        return Header_Set(Code_Of("movi"), 0, Unknown, 0); // whose header may be lost
    }
    Header_Set(Code, Header_Minimum, Size, Size & 1);
}

/// What stands in the file without a header of its own.
bool File_Riff::Header_Is_Special()
{
    if (Movi_Stream && Span_Position() < Payload_End)
    {
        // The next piece of a chunk.
        Span_Code_Set(Span_Code);
        Span_Length_Set(std::min<uint64_t>(Span_Left(), Payload_End - Span_Position()));
        return true;
    }
    Movi_Stream = nullptr;

    if (Smv_Block_Size)
    {
        Header_Set(Code_Of("SMV:"), 0, Smv_Block_Size, 0);
        return true;
    }
    if (Span_Is_Complete() && Span_Left() < Header_Minimum)
    {
        // Too short for a chunk: padding.
        Header_Set(0, 0, Span_Left(), 0);
        return true;
    }

    // A trailer is found from the end of the file.
    if (Span_Level != 2 || !Is_Accepted() || Span_Remain_At(0) > Trailer_Maximum)
        return false;
    if (!Span_Is_Complete())
    {
        Span_Wait_More();
        return true;
    }
    Span_Offset = Span_Size - 8;
    const auto Size = Buffer_Read_Int32LE();
    const auto Code = Buffer_Read_Int32BE();
    Span_Offset = 0;
    if (Code != Code_Of("W3DI") || Size != Span_Size)
        return false;
    Header_Set(Code, 0, Size, 0);
    return true;
}

/// Chunks are named by GUIDs that begin with the four characters of the plain code. Sizes count the header.
void File_Riff::Header_Wave64_Read(uint32_t Code)
{
    Buffer_Skip_Bytes(12);
    const auto Size = Buffer_Read_Int64LE();
    const size_t Header_Size = Span_Offset;
    if (Code == Code_Of("riff"))
    {
        Code = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(12);
    }
    Header_Set(Code, Header_Size, Size - std::min<uint64_t>(Size, Header_Size), -Size & 7);
}

/// Lists are named by their type.
void File_Riff::Header_Form_Read(uint32_t& Code, uint64_t& Size)
{
    Rf64 |= Code == Code_Of("RF64");
    switch (Code)
    {
    case Code_Of("RIFF"):
    case Code_Of("LIST"):
    case Code_Of("RF64"):
    case Code_Of("FORM"):
    case Code_Of("ON2 "):
        Code = Buffer_Read_Int32BE();
        if (Code == Code_Of("ON2f"))
            Code = Code_Of("AVI ");
        // The sizes of what holds the recording are written when it ends; an interrupted one leaves them 0.
        if (!Size && (Span_Level == 2 || Code == Code_Of("movi")))
            Size = Unknown;
        break;
    default:
        break;
    }

    // Their size has no room for more than 4 GiB.
    const bool Is_Form = Span_Level == 2 && Code == Code_Of("WAVE");
    const bool Is_Data = Span_Level != 2 && Code == Code_Of("data") && Span_Code_At(1) == Code_Of("WAVE");
    if ((Is_Form || Is_Data) && !Rf64 && Input_Size != Unknown && Input_Size > UINT32_MAX)
        Size = Unknown;
    // A recording that was interrupted has the sizes of its beginning.
    if (Is_Form && Size < Span_Remain_At(0))
        Size = Unknown;
    Wave_Unfinished |= Is_Form && Size == Unknown;
    if (Is_Data && Wave_Unfinished && !Size)
        Size = Unknown;
}

void File_Riff::Header_Set(uint32_t Code, uint64_t Header_Size, uint64_t Size, uint64_t Padding)
{
    const uint64_t Begin = Buffer_Origin + Buffer_Cursor + Header_Size;
    const bool Is_Endless = Size > Unknown - Begin - Padding;
    Span_Code_Set(Code);
    Span_Length_Set(Is_Endless ? Unknown : Header_Size + Size + Padding);
    Payload_Size = Size;
    Payload_End = std::min(Is_Endless ? Unknown : Begin + Size, Span_End_At(Span_Level - 1));
    Avi_End_Tell(Code, Begin, Size);
}

/// Whether an AVI is whole. What stands behind its forms may be anything, but movie data and its index.
void File_Riff::Avi_End_Tell(uint32_t Code, uint64_t Begin, uint64_t Size)
{
    const bool Is_Beside = Span_Level == 2;
    const bool Is_Form = Is_Beside && (Code == Code_Of("AVI ") || Code == Code_Of("AVIX"));
    if (Indexes_First || !(Is_Avi || Is_Form))
        return; // the indexes come again, in their place
    const bool Is_Index = Code == Code_Of("idx1");
    if (Is_Form)
        Completeness.Element_Begin(0, Begin - Header_Minimum, Size); // some writers count its header along
    else if (!Is_Beside || Is_Index)
        Completeness.Element_Begin(std::max<size_t>(Span_Level - 2, 1), Begin, Size);
    else if (Stream_Find(Code))
        Completeness.Element_Begin(2, Begin, Size); // still of the list, which may tell that it ends later

    if (Is_Index)
        Completeness.Last_Meet();
    else if (Code == Code_Of("movi") && Size == sizeof(Code))
    {
        // Some writers give the list the size of its type, and the form one that ends there, until they come back.
        Completeness.Element_Begin(0, Begin, Unknown);
        Completeness.Last_Expect();
    }
}

void File_Riff::Span_Data_Read()
{
    if (Movi_Stream)
    {
        Movi_Chunk_Feed();
        return;
    }
    Span_Size = std::min<uint64_t>(Span_Size, Payload_Left());
    if (Indexes_First)
    {
        Index_Early_Read();
        return;
    }
    if (Chunks.Read(*this))
        return;
    if (!Is_Accepted() && !Span_Is_Complete())
        Parse_Reject(); // where the first form is damaged, a second one would pass for the whole file
    else if (Is_Avi && Span_Level <= 2)
        Movi_Chunk_Read(); // movie data may go on behind its list, and an index stand beside it
}

/// A file has one form that says what it is; it may be all that is known of it.
void File_Riff::Form_Read()
{
    if (Is_Accepted())
    {
        Span_Skip();
        return;
    }
    const auto* const Form =
        std::ranges::find(Form_Names, Span_Code, [](const auto& Form_Name) { return uint64_t{Form_Name.Code}; });
    Is_Avi = Span_Code == Code_Of("AVI ");
    Form_Accept(Form->Name);
}

void File_Riff::Form_Accept(std::u16string_view Name)
{
    Parse_Accept();
    Pending_Limit = Pending_Maximum;
    Stream_Field_Set(General_Format, Name);
}
