#include "KeruloLib/Dv/Media_File.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_TimeCode.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Text.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Path_Text.h"
#include "TobalLib/Platform/Platform.h"

namespace
{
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
    constexpr uint16_t Extra_Name = 14;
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
    const auto Short_Name = Classic_Text_Make(Buffer_Read_Bytes(Name_Size)); // of 31 letters at most
    Buffer_Skip_Bytes(Extra_Offset - Name_Offset - 1 - Name_Size);

    Text_String Folder;
    Text_String Name;
    while (Span_Offset - Record_Start < Record_Size && Span_Left() >= 4)
    {
        const auto Type = Buffer_Read_Int16BE();
        const size_t Size = Buffer_Read_Int16BE();
        if (Type == Extra_End)
            break;
        const auto Value = Buffer_Read_Bytes(Size);
        if (Type == Extra_Folder)
            Folder = Classic_Text_Make(Value);
        else if (Type == Extra_Name && Value.size() > 2) // a count stands before it
            Name.Utf16BE_Assign_Sized(&Value[2], Value.size() - 2);
        if (Size % 2 && Span_Left())
            Buffer_Skip_Bytes(1);
    }
    if (Span_Is_Healthy())
        Alias_Resolve(Folder, Name.empty() ? Short_Name : Name, Short_Name);
}

/// Says which file holds the media of the current track, and where it may lie.
void File_Mpeg4::Alias_Resolve(const Text_String& Folder, const Text_String& Name, const Text_String& Short_Name)
{
    auto& Track = Track_Current();
    Track.File_Name.clear();
    Track.File_Places.clear();
    const auto Movie_Folder = Path_Directory_Extract(Input_Name);
    const auto Movie_Name = Input_Name.substr(std::min(Input_Name.size(), Movie_Folder.size() + !Movie_Folder.empty()));
    const bool Is_Beside = Folder.empty() || Movie_Folder == Folder ||
                           Movie_Folder.ends_with(Platform::Path_Separator + static_cast<std::u16string>(Folder));
    if (Is_Beside && (Name == Movie_Name || Short_Name == Movie_Name))
        return; // it is the movie itself

    const Text_String Place = Is_Beside ? Text_String() : Folder + Platform::Path_Separator;
    Track.File_Name = Place + Name;
    // Where the file isn't there, the folder of both may have got another name since.
    for (const auto& Prefix : {Place, Text_String()})
        for (const auto& File : {Name, Short_Name})
            if (Is_Single_Name(File) && (Prefix.empty() ? File != Movie_Name : Is_Single_Name(Folder)))
                Track.File_Places.push_back(Prefix + File);
}

/// Where the file of a track lies, seen from the folder of the movie; empty when it isn't there.
Text_String File_Mpeg4::Track_File_Find(const Track_Record& Track) const
{
    const auto Found = std::ranges::find_if(Track.File_Places,
        [this](const Text_String& Name) { return Disk_File::Path_Exists(Media_File_Path(*this, Name)); });
    return Found != Track.File_Places.end() ? *Found : Text_String();
}

/// A timecode track in another file has its one sample there.
void File_Mpeg4::TimeCode_File_Read(const Track_Record& Track)
{
    auto* Parser = dynamic_cast<File_Mpeg4_TimeCode*>(Track.Parser.get());
    if (!Parser || Track.File_Name.empty() || Track.Samples.Chunk_Offsets.empty())
        return;
    const auto Name = Track_File_Find(Track);
    if (Name.empty())
        return;
    Disk_File File(Media_File_Path(*this, Name));
    std::array<uint8_t, 4> Sample;
    if (File.Position_Move(Track.Samples.Chunk_Offsets.front()) &&
        File.Bytes_Read(Sample.data(), Sample.size()) == Sample.size())
        Subparser_Feed_Buffer(Parser, Sample.data(), Sample.size());
}

/// Describes a track by the file that holds its media.
void File_Mpeg4::Track_File_Merge(const Track_Record& Track)
{
    const auto Place = Track.Stream; // a timecode doesn't describe the track that it belongs to
    if (Place.Kind == Stream_Kind::None)
        return;
    const bool Is_Dv = Track_Data_Begin(Track);
    const auto Sounds = std::ranges::count_if(Tracks, [&](const auto& Other) {
        return Other.second.Stream.Kind == Stream_Kind::Audio && Other.second.File_Name == Track.File_Name;
    });
    const auto Name = Track_File_Find(Track);
    const auto Found = Media_File_Merge(*this, *Settings, Name.empty() ? Track.File_Name : Name, !Name.empty(), Place,
        Is_Dv, static_cast<size_t>(Sounds));
    if (Found.Is_Found)
        Referenced_Sizes[Name] = Found.Size;
}
