#pragma once

#include "KeruloLib/Container/Track_Times.h"
#include "KeruloLib/Framework/File__Analyze.h"

#include <array>
#include <optional>
#include <vector>

/// Flash Video (Video File Format Specification, version 10): a chain of tags, each behind the size of the one before
/// it. A tag is an element, its type the code.
class File_Flv final : public File__Analyze
{
public:
    File_Flv();

protected:
    bool File_Header_Probe() override { return Signature_Probe({"FLV"}); }
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Conclude() override;

private:
    enum Tag_Type : uint64_t
    {
        Tag_Audio = 8,
        Tag_Video = 9,
        Tag_Script = 18,
        Tag_Real = 250,
        Sizes_At_End = 1000, ///< what is read there to find the last tags
    };
    struct Track
    {
        std::unique_ptr<File__Analyze> Parser;
        bool Wanted = false; ///< something of it is still to be described
        size_t Tags_Read = 0;
        std::optional<uint32_t> First_Timestamp;
        Track_Times Times;
        uint64_t Bytes = 0; ///< of its tags, without what describes them
    };

    bool Tag_Is_Read() const;
    void Tag_Time_Keep();
    void Last_Tags_Seek();
    void Audio_Tag();
    void Video_Tag();
    void Frame_Rate_Test();
    void Video_H263();
    void Video_Screen();
    void Video_Vp6(bool Has_Alpha);
    void Video_Avc();
    void Picture_Size_Set(int Width, int Height);
    void Rm_Tag();
    void Duration_Conclude();
    void Audio_Bit_Rate_Set();

    // Script data
    void Script_Tag();
    void Script_Value(const std::string& Key, size_t Depth);
    void Script_Properties(const std::string& Prefix, size_t Depth);
    void Script_Number(const std::string& Key, double Value);
    void Script_Flag(const std::string& Key, bool Value);
    void Script_Text(const std::string& Key, Text_String Text);
    void Script_Date(const std::string& Key, double Milliseconds);
    void Meta_Field_Set(Stream_Kind Kind, std::u16string_view Name, const Field_Value& Value);
    void Meta_Tag_Set(std::u16string_view Name, const Field_Value& Value);

    Track Video;
    Track Audio;
    bool Frame_Rate_Done = true;
    size_t Script_Values_Read = 0;
    std::vector<uint32_t> Video_Timestamps;
    uint32_t Tag_Timestamp = 0;
    std::optional<uint32_t> First_Shown_After; ///< how long after the time of its tag the first H.264 picture is shown
    enum class End_Step : uint8_t
    {
        None,
        Last_Size,
        Size_Before,
        Last_Tags,
    } End_Seek = End_Step::None;
    std::optional<uint64_t> Last_Tag_Size; ///< of the tag to come, as the size behind it says
    bool Is_End_Lost = false;              ///< nothing tells how long the file is but its metadata
    bool Is_Damaged = false;               ///< what stands where a tag should is none
    bool Metadata_Read = false;
    bool Metadata_Repeated = false; ///< what it tells is there already
    std::optional<uint64_t> Meta_File_Size;
    double Meta_Duration = 0; ///< in milliseconds
};
