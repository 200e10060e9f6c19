#pragma once

#include "KeruloLib/Framework/File__Start_Codes.h"
#include "TobalLib/Text_Table.h"

#include <optional>

/// MPEG-4 Visual (ISO/IEC 14496-2).
///
/// Describes the rectangular video object layer of the stream, its encoder, and what surveillance cameras write into
/// the user data.
class File_Mpeg4v : public File__Start_Codes
{
public:
    File_Mpeg4v();

    bool Begins_With_Picture = false; ///< the first headers may be missing

protected:
    void Input_Jumped() override;
    bool Code_Wanted(uint8_t Code) const override;
    void Span_Data_Read() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    enum Start_Code : uint8_t
    {
        Video_Object_Last = 0x1F,
        Layer_First = 0x20,
        Layer_Last = 0x2F,
        Sequence_Begin = 0xB0,
        Sequence_End = 0xB1,
        User_Data = 0xB2,
        Group_Header = 0xB3,
        Visual_Object = 0xB5,
        Picture = 0xB6,
        System_First = 0xB9, ///< from here on they are of no use here, or belong to program streams
        Stuffing_Last = 0xC5,
    };
    enum class Picture_Type : uint8_t
    {
        I,
        P,
        B,
        S,
    };
    enum class Sprite : uint8_t
    {
        None,
        Static,
        Global_Motion,
    };

    // The headers
    void Sequence_Begin_Read();
    void Visual_Object_Read();
    void Layer_Read();
    Text_String Matrix_Read();
    void Group_Header_Read();
    void Picture_Read();
    void Picture_Scan_Read(Picture_Type Type);
    void Picture_Time_Count(Picture_Type Type, uint32_t Seconds, uint32_t Increment, bool Is_Coded);
    int64_t Picture_Increment() const;

    // User data
    void User_Data_Read();
    void Encoder_Text_Set(const Text_String& Text);

    // The fields
    void Size_Populate();
    void Tools_Populate();
    void Matrix_Populate();
    void Scan_Populate();
    void Camera_Populate();

    bool Sequence_Seen = false;
    bool Visual_Object_Seen = false;
    uint8_t Profile_Level = 0; ///< 0: none
    uint8_t Visual_Object_Version = 1;

    /// The bits that complexity estimation adds to the headers of pictures, by their type.
    struct Estimation
    {
        size_t Intra = 0;
        size_t Predicted = 0;
        size_t Bidirectional = 0;
        size_t Static_Sprite = 0;
    };
    Estimation Estimation_Read();

    struct Layer
    {
        uint8_t Aspect_Ratio = 0;
        uint8_t Pixel_Width = 0;
        uint8_t Pixel_Height = 0;
        std::optional<uint8_t> Chroma_Format;
        bool Low_Delay = false;
        uint16_t Time_Resolution = 0; ///< parts of a second
        uint32_t Fixed_Increment = 0; ///< of them from one picture to the next
        uint16_t Width = 0;
        uint16_t Height = 0;
        bool Interlaced = false;
        Sprite Sprite_Kind = Sprite::None;
        uint8_t Warping_Points = 0;
        uint8_t Pixel_Bits = 8;
        bool Mpeg_Quantisation = false;
        Text_String Intra_Matrix; ///< empty: not loaded
        Text_String Non_Intra_Matrix;
        bool Quarter_Pixel = false;
        bool Complexity_Estimated = false;
        Estimation Complexity;
        bool Data_Partitioned = false;
        bool Reversible_Codes = false;
        bool New_Prediction = false;
        bool Reduced_Resolution = false;

        size_t Increment_Bits() const;
    };
    std::optional<Layer> Video; ///< none before its header

    uint64_t Picture_Count = 0;
    uint64_t Top_First_Count = 0;
    uint64_t Bottom_First_Count = 0;

    // The seconds that pictures count from, since midnight: none before the first group header, or after a jump.
    std::optional<int64_t> Second;
    int64_t Second_Before = 0;         ///< that of the picture before, for B pictures
    std::optional<int64_t> Time_First; ///< in milliseconds
    std::optional<int64_t> Time_Last;
    std::optional<int64_t> Time_Referred; ///< of the last picture that is no B picture
    bool Times_Go_On = true;
    std::vector<int64_t> Times; ///< of the first pictures, in parts of a second

    Text_String Library_Text; ///< what the encoder says of itself
    Text_String Library_Name;
    Text_String Library_Version;
    Text_String Library_Date;
    Text_Table Camera_Items;
};
