#pragma once

#include "KeruloLib/Framework/Lost_Frames.h"
#include "KeruloLib/Video/Ancillary_Payload.h"

#include <array>
#include <optional>

/// GXF files (SMPTE 360M): a chain of packets. The map packet describes the tracks, each media packet holds a frame or
/// a piece of sound of one. The metadata of editing systems (UMF) is passed over.
class File_Gxf final : public File__Analyze
{
public:
    File_Gxf();

protected:
    bool File_Header_Probe() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Sampling_Checkpoint() override;
    void Streams_Conclude() override;

private:
    struct Gxf_Track
    {
        std::unique_ptr<File__Analyze> Parser;
        uint8_t Media_Type = Type_None;
        Stream_Kind Kind = Stream_Kind::None;
        bool Fed = false;
        uint64_t Packets = 0;    ///< frames of a tape that were lost count too
        uint32_t Field_Next = 0; ///< where the frame after the last one begins
        size_t Frame_Size = 0;
        uint32_t Channels = 0; ///< of sound without a parser
        Text_String Name;
    };
    static constexpr uint8_t Type_None = 255;
    static constexpr size_t Track_Count = 64;

    enum class Packet_Check : uint8_t
    {
        Bad,
        Good,
        Unknown, ///< until more is read
    };
    bool Packet_Begins_At(size_t Position) const;
    Packet_Check Packet_Check_At(size_t Position);
    void Map_Packet_Read();
    void Material_Read();
    void Track_Description_Read();
    void Track_Parser_Make(size_t Id);
    void Media_Packet_Read();
    static bool Holds_Dv(const Gxf_Track& Track);
    void Rest_Ignore();
    void Rest_Pass_Over();
    bool Saved_Position_Wanted() override;
    bool Packet_Seek();
    uint32_t Frame_Fields() const { return Fields_Per_Frame == 1 ? 1 : 2; }
    size_t Packet_Track(size_t Id_Told) const;
    void Lost_Frames_Feed(Gxf_Track& Track, int64_t Fields);
    void Names_Join();
    void Track_Finish(size_t Id);
    Stream_Place Sound_Describe(const Gxf_Track& Track);
    void Sound_Length_Set();
    void Captions_Describe(size_t Count);

    uint64_t Packet_Begin = 0;
    uint64_t Packet_Size = 0; ///< of the current one
    uint64_t Packets_End = 0; ///< up to there all was read or passed over
    Lost_Frames Lost;
    uint64_t Lost_Size = 0; ///< since the last frame
    bool Has_Map = false;
    bool Has_Unlisted = false; ///< a track that no map has described yet
    Ancillary_Payload_Queue Caption_Queue;
    Ancillary_Payload_Queue AfdBar_Queue;
    std::array<Gxf_Track, Track_Count> Tracks;
    std::optional<uint32_t> First_Field;
    std::optional<uint32_t> Last_Field;
    std::optional<uint32_t> Broken_Field; ///< behind the last picture, as long as the file has no end
    std::optional<uint32_t> Fields_Per_Frame;
    uint32_t Frame_Rate_Code = 0;
    uint8_t Ancillary_Track = 255; ///< none
    uint64_t Byte_Limit = 16 * 1024 * 1024;
};
