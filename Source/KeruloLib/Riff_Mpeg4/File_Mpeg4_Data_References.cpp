#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "TobalLib/Path_Text.h"
#include "TobalLib/Platform/Platform.h"

#include <cstring>

namespace
{
/// The frames of a file that holds the movie's media are those of the movie.
struct Frame_Receiver
{
    static void Receive(const void* Record, uint64_t Size, uint64_t User_Handler)
    {
        uint32_t Code;
        std::memcpy(&Code, Record, sizeof(Code));
        if (Code != Event_DvDif_Frame_Code)
            return; // the host knows nothing of the other file
        auto& Receiver = *reinterpret_cast<Frame_Receiver*>(User_Handler);
        Receiver.Host.Event_Send(Record, Size);
        Receiver.Host.Progress_Report(++Receiver.Frames, Receiver.Frame_Count);
    }

    Text_String Option() const
    {
        return u"CallBack=memory://" + Text_String::Number_Make(reinterpret_cast<uintptr_t>(&Receive)) +
               u";UserHandler=memory://" + Text_String::Number_Make(reinterpret_cast<uintptr_t>(this));
    }

    Analysis_Settings& Host;
    uint64_t Frame_Count; ///< expected
    uint64_t Frames = 0;
};

/// What an alias names by format. Anything else could lead out of the movie's folder.
bool Is_Single_Name(const Text_String& Name)
{
    return Name != u"." && Name != u".." && Name.find_first_of(u"/\\") == Text_None;
}
}

/// An alias record of Mac OS, version 2: the name of the file that holds the media, and of its folder.
void File_Mpeg4::Data_Reference_Alias_Read()
{
    constexpr size_t Name_Offset = 50;
    constexpr size_t Extra_Offset = 150;
    constexpr uint16_t Extra_Folder = 0;
    constexpr uint16_t Extra_End = 0xFFFF;

    if (Buffer_Read_Int32BE() & 1)
        return; // the media is in this file
    const auto Record_Start = Span_Offset;
    Buffer_Skip_Bytes(4); // creator
    const size_t Record_Size = Buffer_Read_Int16BE();
    if (Buffer_Read_Int16BE() != 2)
        return;
    Buffer_Skip_Bytes(Name_Offset - 8);
    const size_t Name_Size = std::min<size_t>(Buffer_Read_Int8(), Extra_Offset - Name_Offset - 1);
    const auto Name = Buffer_Peek_Text_Local(Name_Size);
    Buffer_Skip_Bytes(Extra_Offset - Name_Offset - 1);

    Text_String Folder;
    while (Span_Offset - Record_Start < Record_Size && Span_Left() >= 4)
    {
        const auto Type = Buffer_Read_Int16BE();
        const size_t Size = Buffer_Read_Int16BE();
        if (Type == Extra_End)
            break;
        if (Type == Extra_Folder)
            Folder = Buffer_Peek_Text_Local(Size);
        Buffer_Skip_Bytes(Size);
        if (Size % 2 && Span_Left())
            Buffer_Skip_Bytes(1);
    }
    if (!Span_Is_Healthy())
        return;
    auto& Track = Track_Current();
    Track.File_Name = Alias_Name_Make(Folder, Name);
    Track.File_Is_Reachable = Is_Single_Name(Folder) && Is_Single_Name(Name);
}

/// The file's name, seen from the folder of the movie; empty when it is the movie itself.
Text_String File_Mpeg4::Alias_Name_Make(const Text_String& Folder, const Text_String& Name) const
{
    const auto Movie_Folder = Path_Directory_Extract(Input_Name);
    const auto Movie_Name = Input_Name.substr(std::min(Input_Name.size(), Movie_Folder.size() + !Movie_Folder.empty()));
    const bool Is_Beside = Folder.empty() || Movie_Folder == Folder ||
                           Movie_Folder.ends_with(Platform::Path_Separator + static_cast<std::u16string>(Folder));
    if (!Is_Beside)
        return Folder + Platform::Path_Separator + Name;
    return Name == Movie_Name ? Text_String() : Name;
}

/// Describes a track by the file that holds its media.
void File_Mpeg4::Track_File_Merge(const Track_Record& Track)
{
    const auto [Kind, Pos] = Track.Stream; // a timecode doesn't describe the track that it belongs to
    if (Kind == Stream_Kind::None)
        return;
    auto Path = Path_Directory_Extract(Input_Name);
    if (!Path.empty())
        Path += Platform::Path_Separator;
    Path += Track.File_Name;
    const auto Frame_Count = Stream_Field_Get(Pos, Video_FrameCount).UInt64_Parse();
    const auto Other = Nested_Analysis::Create();
    Frame_Receiver Receiver{*Settings, Frame_Count};
    if (dynamic_cast<const File_DvDif*>(Track.Parser.get()) && Settings->DvDif_Analysis_Read())
    {
        Other->Setting_Apply(u"File_DvDif_Analysis", u"1");
        if (Settings->Callback_Is_Set())
            Other->Setting_Apply(u"File_Event_CallBackFunction", Receiver.Option());
    }
    else
        Other->Setting_Apply(u"File_StopAfterFilled", u"1");
    Other->Setting_Apply(u"File_KeepInfo", u"1");
    const bool Is_Found = Track.File_Is_Reachable && Other->Analysis_Start(Path);
    const auto Codec_Field = Generic_Field_Index(Kind, Generic_Field::CodecID);
    const auto Codec = Stream_Field_Get(Pos, Codec_Field);
    if (Is_Found)
        Stream_Import_One(*Other, Kind, Pos);
    if (Kind == Stream_Kind::Video && Frame_Count > Stream_Field_Get(Pos, Video_FrameCount).UInt64_Parse())
        Stream_Field_Set(Pos, Video_FrameCount, Frame_Count, Field_Write::Replace); // some are missing
    Stream_Field_Set_Named(Kind, Pos, u"Source", Track.File_Name, Field_Write::Replace);
    if (!Is_Found)
    {
        Stream_Field_Set_Named(Kind, Pos, u"Source_Info", u"Missing");
        return;
    }

    Referenced_Sizes[Track.File_Name] = Other->Field_By_Name(Stream_Kind::General, 0, u"FileSize").UInt64_Parse();
    if (const auto Merged = Stream_Field_Get(Pos, Codec_Field); !Codec.empty() && Merged != Codec)
        Stream_Field_Set(Pos, Codec_Field, Codec + u" / " + Merged, Field_Write::Replace);

    if (Kind != Stream_Kind::Video)
        return;
    for (const auto Muxed : {Stream_Kind::Audio, Stream_Kind::Text})
        for (size_t Other_Pos = 0; Other_Pos < Other->Field_Count(Muxed); Other_Pos++)
        {
            const auto Container = Other->Field_By_Name(Muxed, Other_Pos, u"MuxingMode_MoreInfo");
            if (!Container.empty() && Container != Muxed_Text(0))
                continue; // it belongs to another video than the one above
            const auto Muxed_Pos = Muxed_Stream_Create(Muxed);
            Stream_Import_One(*Other, Muxed, Muxed_Pos, Other_Pos);
            Muxed_Stream_Describe(*this, Muxed, Muxed_Pos, Pos);
        }
}
