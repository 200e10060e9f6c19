#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <map>
#include <set>
#include <string>

/// Blu-ray discs: play lists, the information files of clips, and a disc's folder "BDMV" as a whole, which is described
/// by its longest play list.
class File_Bdmv final : public File__Analyze
{
public:
    File_Bdmv();

    /// How long the title of a play list is, in ms; 0 when it can't be read. Its streams and clips don't matter.
    static uint64_t Playlist_Measure(const Text_String& Name);

protected:
    bool File_Header_Probe() override;
    void Buffer_Parse() override;

private:
    enum class Document : uint8_t
    {
        Index,
        Movie_Object,
        Playlist,
        Clip,
    };
    using Block_Reader = void (File_Bdmv::*)();

    bool Is_Folder() const;
    void Blocks_Read(Document Type);
    void Extension_Read(uint32_t Wanted_Id, Block_Reader Reader);

    // Clips
    void Clip_Program_Info();
    void Clip_Extension_Data() { Extension_Read(0x00020005, &File_Bdmv::Clip_Program_Info); }
    void Clip_Media_Import();
    void Clip_Stream_Read();

    // Play lists
    void Playlist_Items();
    void Playlist_Item();
    void Playlist_Stream_Table();
    void Playlist_Stream_Read();
    void Playlist_Sub_Item();
    void Playlist_Chapters();
    void Playlist_Extension_Data() { Extension_Read(0x00020002, &File_Bdmv::Playlist_Sub_Path_Extension); }
    void Playlist_Sub_Path_Extension();
    /// The analysis of a clip's information file, by the clip's number; null when there is none.
    std::unique_ptr<Nested_Analysis> Clip_Analyse(const std::string& Clip_Number);

    /// How a stream is coded, as clips and play lists tell alike.
    struct Stream_Attributes
    {
        uint8_t Coding_Type = 0;
        uint8_t First = 0;  ///< video: format and frame rate; audio: channels and sampling rate
        uint8_t Second = 0; ///< video in clips: aspect ratio
        Text_String Language;
    };
    Stream_Attributes Attributes_Read(bool Has_Aspect_Ratio);
    Stream_Place Stream_Describe(const Stream_Attributes& Attributes, Stream_Place Known = {});
    void Stream_Id_Set(Stream_Place Place, uint16_t Pid);

    void Folder_Walk();
    void Folder_Playlists_Read();

    /// Each clip has a clock of its own. In 1/45000 s.
    struct Playlist_Item_Begin
    {
        uint32_t Clip_Time;
        uint64_t Title_Time;
    };
    std::vector<Playlist_Item_Begin> Item_Begins;
    uint64_t Playlist_Duration = 0; ///< in 1/45000 s
    uint32_t Item_Duration = 0;     ///< in 1/45000 s
    uint16_t Sub_Path_Count = 0;
    bool Is_Measured = false; ///< only the duration is wanted
    std::set<std::string> Clips_Seen;
    std::set<Text_String> Clips; ///< that can be analysed, by their numbers
    bool Clips_Listed = false;
    std::map<uint64_t, Stream_Place> Clip_Streams; ///< by their "ID"
    bool Is_Joined = false;                        ///< with the second view
};
