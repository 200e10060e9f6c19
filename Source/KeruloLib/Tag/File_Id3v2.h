#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// ID3v2 tags, versions 2 to 4: a header, then frames with a name of three or four characters. Reads the frames of the
/// table in the source file; their texts go to the General stream, the replay gain and the language to an Audio stream.
class File_Id3v2 final : public File__Analyze
{
public:
    File_Id3v2();

    static constexpr size_t Header_Size = 10;
    /// Bytes of the whole tag, by its header.
    static uint64_t Size_Of(const uint8_t* Header);

protected:
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Conclude() override;

private:
    struct Frame_Row
    {
        std::string_view Name_Short; ///< in version 2
        std::string_view Name;
        void (File_Id3v2::*Read)();
        Field_Ref Field = {};
        std::u16string_view Field_Name = {}; ///< of an extra field
    };
    static const Frame_Row Frames[];

    void Element_Declare(uint64_t Length);
    uint64_t Extended_Header_Size();
    uint64_t Frame_Header_Read();
    uint64_t Frame_Size_Resolve(uint32_t Plain);
    enum class Follower : uint8_t
    {
        None,
        End, ///< of the frames
        Frame,
    };
    Follower Follower_Of(uint64_t Size);
    void Frame_Read();
    void Frames_Read_Clean();

    void Text_Frame_Read();
    void Url_Frame_Read();
    void Date_Frame_Read();
    void Genre_Frame_Read();
    void Year_Frame_Read();
    void Day_Frame_Read();
    void Time_Frame_Read();
    void Disc_Id_Frame_Read();
    void Comment_Frame_Read();
    void User_Text_Frame_Read();
    void User_Url_Frame_Read();
    void Lyrics_Frame_Read();
    void Synced_Lyrics_Frame_Read();
    void Picture_Frame_Read();
    void Replay_Gain_Frame_Read();

    struct Described_Text
    {
        Text_String Description;
        Text_String Value;
    };
    size_t Text_Bytes_Left = 8 * 1024 * 1024; ///< that are read: songs have no longer words
    Text_String Encoded_Text_Read(uint8_t Encoding, size_t Size);
    bool Terminated_Text_Read(uint8_t Encoding, Text_String& Text);
    static Text_String Same(Text_String Value) { return Value; }
    Text_String Values_Read(uint8_t Encoding, Text_String (*Convert)(Text_String) = Same);
    Text_String Text_Value_Read(Text_String (*Convert)(Text_String) = Same);
    Described_Text Described_Text_Read(bool Has_Language);

    void Value_Set(const Text_String& Value);
    void Described_Set(const Text_String& Description, const Text_String& Value);
    bool User_Text_Known(const Described_Text& Text);
    void Position_Split(General_Field Position, General_Field Total);

    uint8_t Version = 0;
    uint64_t Tag_End = 0; ///< offset in the input
    size_t Frames_Read = 0;
    bool Unsynchronised = false;
    bool Extended_Header = false; ///< is still to come
    bool Sizes_Known = false;     ///< whether the frames have plain ones
    bool Sizes_Plain = false;

    const Frame_Row* Frame = nullptr; ///< the current one, if it is read
    bool Frame_Is_Short = false;      ///< of version 2
    bool Frame_Unsynchronised = false;
    bool Frame_Length_Told = false; ///< four more bytes before the data

    // Dates of versions 2 and 3 come in pieces: a year, "ddmm" and "hhmm".
    Text_String Year;
    Text_String Day_Month;
    Text_String Hour_Minute;
};
