#pragma once

#include "KeruloLib/Container/Track_Times.h"
#include "KeruloLib/Framework/Element_Table.h"

#include <map>
#include <optional>
#include <vector>

/// Advanced Systems Format (ASF, revision 01.20.03): Windows Media audio and video, and recorded television (DVR-MS).
///
/// Objects, each with a GUID and a size. The header describes the file and its streams; the data object holds packets
/// of one size, which carry the payloads of all streams.
class File_Wm final : public File__Analyze
{
public:
    File_Wm();

protected:
    bool File_Header_Probe() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override { Objects.Read(*this); }
    void Streams_Conclude() override;

private:
    static const Element_Table<File_Wm> Objects;

    struct Stream
    {
        Stream_Kind Kind = Stream_Kind::None;
        size_t Pos = Stream_None;
        std::unique_ptr<File__Analyze> Parser;
        std::string Object; ///< what has come of a frame, for a parser that wants it whole
        std::optional<uint32_t> Object_Number;
        uint64_t Objects_Begun = 0;

        std::map<Text_String, Text_String> Items; ///< fields by their names
        std::map<Text_String, Text_String> Tags;  ///< the same, named by the file
        uint64_t Frame_Duration = 0;              ///< in units of 100 ns
        uint32_t Bit_Rate = 0;
        uint16_t Language = UINT16_MAX; ///< its place in the list
        std::optional<uint64_t> Delay;  ///< in milliseconds
        std::vector<uint64_t> Extension_Systems;

        Track_Times Times;                  ///< of its objects
        std::optional<uint32_t> Time_First; ///< of presentation, in milliseconds
        uint64_t Packet_Last = 0;           ///< that held something of it
        uint32_t Last_Time = 0;             ///< while the frame rate is examined
        uint32_t Steps = 0;
        std::map<uint32_t, uint32_t> Step_Counts; ///< by their length
    };
    Stream& Stream_Numbered(uint16_t Number) { return Streams[Number & 0x7F]; }

    void Packet_Header_Read();
    void Header_Read();
    void File_Properties_Read();
    void Header_Extension_Read();

    // Streams
    void Stream_Properties_Read();
    // Each creates the stream that the format describes, if any.
    Stream_Place Audio_Format_Read(Stream& Described);
    Stream_Place Video_Format_Read(Stream& Described);
    Stream_Place Image_Format_Read();
    void Extended_Stream_Properties_Read();
    void Stream_Bit_Rates_Read();
    void Languages_Read();
    void Codecs_Read();
    void Stream_Conclude(Stream& Concluded);
    void Duration_Conclude(Stream& Concluded);
    void Frame_Rate_Conclude(const Stream& Concluded);
    void Parser_Conclude(Stream& Concluded);
    double Tape_Last_Begin(const Stream& Tape) const;

    // Metadata
    struct Tag_Value
    {
        Text_String Text;
        uint64_t Number = 0;
    };
    Text_String Text_Read(size_t Size);
    Tag_Value Tag_Value_Read(uint16_t Type, size_t Size, bool Is_Flag_Long);
    void Performer_Set(const Text_String& Name);
    void Encoded_Date_Set(const Text_String& Date);
    void Content_Description_Read();
    void Extended_Content_Description_Read();
    void Tag_Set(const Text_String& Name, const Tag_Value& Value);
    void Metadata_Read();
    void Markers_Read();
    void Content_Encryption_Read();

    // Packets
    static bool Is_Read_Through(const Stream& Owner);
    bool Is_Wanted(const Stream& Owner) const;
    void Data_Read();
    void Packet_Read();
    bool Payload_Read(uint8_t Property_Flags, uint8_t Length_Type, uint32_t Padding);
    void Payload_Time_Keep(Stream& Owner, uint32_t Time);
    void Payload_Extensions_Read(Stream& Owner, size_t Size);
    void Payload_Feed(Stream& Owner, size_t Size, uint32_t Offset, uint32_t Object_Size);
    uint32_t Length_Read(uint8_t Type);

    std::map<uint16_t, Stream> Streams;
    std::vector<Text_String> Languages;
    std::vector<std::pair<uint16_t, Text_String>> Codecs; ///< what they are for, and their names
    Text_String Language_Tag;
    bool Is_Broadcast = false; ///< written as it came: the sizes aren't known
    bool Has_Dvr_Video = false;
    uint32_t Packet_Size = UINT32_MAX;
    uint32_t Preroll = 0;    ///< in milliseconds
    uint64_t Packet_Due = 0; ///< where one stands, unless the stream is over: behind the last one
    uint64_t Packets_Done = 0;
    uint64_t Packet_Unread = 0; ///< the last one whose payloads are lost
};
