/*
 * Interprets what encoders and cameras write into the user data of an MPEG-4 Visual stream, and
 * turns that and the headers already read into the fields of one video stream. User_Data_Read
 * stores a camera's lines in Camera_Items or hands an encoder's text to Encoder_Text_Set, which
 * splits it into name, version and date. Streams_Populate later reads these members together with
 * Profile_Level and the layer header in Video. The helpers for size, tools, matrices and scan
 * dereference Video, so they may run only once it holds a layer.
 */
#include "KeruloLib/Framework/Video_Scan.h"
#include "KeruloLib/Video/Encoder_Text.h"
#include "KeruloLib/Video/File_Mpeg4v.h"

#include <algorithm>

namespace
{
struct Profile_Level_Row
{
    uint8_t First; ///< the indications from there on, a level each
    std::u16string_view Profile;
    std::initializer_list<std::u16string_view> Levels;
};

/// ISO/IEC 14496-2, table G.1.
const Profile_Level_Row Profile_Levels[] = {
    {0x01, u"Simple", {u"L1", u"L2", u"L3", u"L4a", u"L5", u"L6"}},
    {0x08, u"Simple", {u"L0", u"L0b"}},
    {0x10, u"Simple Scalable", {u"L0", u"L1", u"L2"}},
    {0x21, u"Core", {u"L1", u"L2"}},
    {0x32, u"Main", {u"L2", u"L3", u"L4"}},
    {0x42, u"N-bit", {u"L2"}},
    {0x51, u"Scalable Texture", {u"L1"}},
    {0x61, u"Simple Face Animation", {u"L1", u"L2"}},
    {0x63, u"Simple FBA", {u"L1", u"L2"}},
    {0x71, u"Basic Animated Texture", {u"L1", u"L2"}},
    {0x81, u"Hybrid", {u"L1", u"L2"}},
    {0x91, u"Advanced Real Time Simple", {u"L1", u"L2", u"L3", u"L4"}},
    {0xA1, u"Core Scalable", {u"L1", u"L2", u"L3"}},
    {0xB1, u"Advanced Coding Efficiency", {u"L1", u"L2", u"L3", u"L4"}},
    {0xC1, u"Advanced Core", {u"L1", u"L2"}},
    {0xD1, u"Advanced Scalable Texture", {u"L1", u"L2", u"L3"}},
    {0xE1, u"Simple Studio", {u"L1", u"L2", u"L3", u"L4"}},
    {0xE5, u"Core Studio", {u"L1", u"L2", u"L3", u"L4"}},
    {0xF0, u"Advanced Simple", {u"L1", u"L1", u"L2", u"L3", u"L4", u"L5"}},
    {0xF7, u"Advanced Simple", {u"L3b"}},
    {0xF8, u"Fine Granularity Scalable", {u"L0", u"L1", u"L2", u"L3", u"L4", u"L5"}},
};

Text_String Profile_Level_Name(uint8_t Indication)
{
    if (Indication == 0x15 || Indication == 0x7F)
        return u"AVC";
    // A row covers as many indications as it has levels: 0xF3 lies 3 after 0xF0 and gives
    // "Advanced Simple@L3". An indication between two rows, or 0 for none, gives an empty name,
    // and Streams_Populate then sets no profile.
    for (const auto& Row : Profile_Levels)
        if (Indication >= Row.First && Indication - size_t{Row.First} < Row.Levels.size())
            return Text_String(Row.Profile) + u"@" + Text_String(Row.Levels.begin()[Indication - Row.First]);
    return {};
}

constexpr auto Replace = Field_Write::Replace;
}

// ---- What encoders and cameras write about themselves

void File_Mpeg4v::User_Data_Read()
{
    if (Is_Filled() || !Tag_Is_Wanted())
        return;
    const size_t Size = Span_Left();
    // Peeking leaves the text unread, so the search for an encoder below still gets the whole span
    // when the length or the opening key does not fit a camera.
    if (Size >= 120 && Size <= 140 && Buffer_Peek_Text_Local(8) == u"CamTim: ")
    {
        // The first camera block that yielded an item is kept; later ones do not overwrite it.
        if (!Camera_Items.empty())
            return;
        Text_Table Lines;
        Lines.Delimiter_Set(1, u": ");
        Lines.Text_Split(Buffer_Read_Text_Local(Size));
        // A line without the separator has one cell, and one whose value holds ": " again has more
        // than two; both are dropped.
        for (const auto& Line : Lines)
            if (Line.size() == 2)
                Camera_Items.Cell_By_Key_Grow(Line[0], 1) = Line[1];
        return;
    }
    const auto Text = Encoder_Text_Find(Buffer_Read_Span(Size)).Text;
    if (Text.size() >= 4)
        Encoder_Text_Set(Text);
}

void File_Mpeg4v::Encoder_Text_Set(const Text_String& Text)
{
    // A text that begins with "build" continues the one before it, and any other replaces it.
    // Name, version and date are then derived from the joined text.
    if (Text.starts_with(u"build"))
        Library_Text += u" " + Text;
    else
        Library_Text = Text;

    // Column 1 of the table holds the version and column 2 the date. A build that the table does
    // not know is shown as the version itself.
    const auto Version_Set = [this](Version_Table Table, const Text_String& Build) {
        auto& Settings_Shared = Library_Settings::Get();
        const auto& Version = Settings_Shared.Version_Table_Lookup(Table, Build, 1);
        Library_Version = Version.empty() ? Build : Version;
        Library_Date = Settings_Shared.Version_Table_Lookup(Table, Build, 2);
    };
    const auto Rest_After = [this](std::u16string_view Begin) {
        return Library_Text.Between_Extract(Begin, u"", 0, Text_Option::Take_Rest);
    };
    if (Library_Text.starts_with(u"DivX50"))
    {
        Library_Name = u"DivX";
        // Three spellings are tried in turn. "DivX503b1394p" has no "Build", so the text between
        // "b" and "p" gives 1394; failing that, everything after the "b" is taken.
        auto Build = Rest_After(u"Build");
        if (Build.empty())
            Build = Library_Text.Between_Extract(u"b", u"p");
        if (Build.empty())
            Build = Rest_After(u"b");
        Version_Set(Version_Table::DivX, Build);
    }
    else if (Library_Text.starts_with(u"XviD"))
    {
        Library_Name = u"XviD";
        auto Version = Rest_After(u"XviD");
        if (Library_Text.find(u"build=") == Text_None)
        {
            // The "C" has to go before the zeros are stripped, as it would stop the stripping at
            // once: "C0046" becomes "0046" and then "46", which is looked up.
            if (const size_t Mark = Version.find(u'C'); Mark != Text_None)
                Version.erase(Mark, 1);
            Version.Left_Strip(u'0');
            Version_Set(Version_Table::XviD, Version);
            return;
        }
        Library_Version = Version;
        auto Date = Rest_After(u" build=");
        // The length check keeps positions 4 and 7 in range. Whatever separators stand there are
        // replaced, so "2004:05:09" becomes "UTC 2004-05-09".
        if (Date.size() == 10)
        {
            Date[4] = Date[7] = u'-';
            Library_Date = u"UTC " + Date;
        }
    }
}

void File_Mpeg4v::Camera_Populate()
{
    for (const auto& Item : Camera_Items)
    {
        const auto& Key = Item[0];
        const auto& Value = Item[1];
        if (Key == u"CamTim")
            Stream_Field_Set(General_Recorded_Date, Text_String().Date_Text8_Assign(Value.Utf8_Encode().c_str()));
        else if (Key == u"FrmRate")
            Stream_Field_Set(Video_FrameRate, Value.Float32_Parse());
        else if (Key == u"TimStamp")
            Stream_Field_Set(Video_Delay, Value.UInt64_Parse());
        else if (Key == u"CamPos" && Value.size() == 16)
        {
            const auto Add = [this](const Field_Value& Part) {
                Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Pan / Tilt / Zoom / Status", Part);
            };
            // Of the 16 characters the first three are passed over, then come three groups of four
            // hexadecimal digits, and the motion code is the last one. The parts are added in the
            // order that the name of the field gives.
            for (const size_t Begin : {3, 7, 11})
                Add(Text_String(Value.substr(Begin, 4)).UInt8_Parse(16));
            const char16_t Motion = Value[15];
            // Other motion codes are shown by their character number, "P" as 80.
            Add(Motion == u'M' ? u"Move" : Motion == u'S' ? u"Stop" : Text_String::Number_Make(uint16_t{Motion}));
        }
        else if (Key == u"AlmEvent" && Value.size() == 16)
            Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Alarm event", Value);
    }
}

// ---- The fields

void File_Mpeg4v::Streams_Populate()
{
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"MPEG-4 Visual");
    Stream_Field_Set(Video_Codec, u"MPEG-4V");
    if (const auto Profile = Profile_Level_Name(Profile_Level); !Profile.empty())
    {
        Stream_Field_Set(Video_Format_Profile, Profile);
        Stream_Field_Set(Video_Codec_Profile, Profile);
    }
    if (Video)
    {
        Size_Populate();
        Tools_Populate();
        Matrix_Populate();
        Scan_Populate();
    }
    if (!Library_Text.empty())
    {
        Stream_Field_Set(Video_Encoded_Library, Library_Text);
        Stream_Field_Set(Video_Encoded_Library_Name, Library_Name);
        Stream_Field_Set(Video_Encoded_Library_Version, Library_Version);
        Stream_Field_Set(Video_Encoded_Library_Date, Library_Date);
    }
    Camera_Populate();
    // The rate from the picture times is the last resort, after the fixed increment of the layer
    // and the figure of a camera. An increment of 0 sets nothing, which also keeps the division
    // valid.
    if (Video && Stream_Field_Get(0, Video_FrameRate).empty())
        if (const auto Increment = Picture_Increment())
            Stream_Field_Set(Video_FrameRate, static_cast<double>(Video->Time_Resolution) / Increment);
}

void File_Mpeg4v::Size_Populate()
{
    // Code 0 and codes past the table count as square pixels, and an explicit width and height
    // override the table. Code 2 with 352 x 288 gives 12/11 * 352 / 288, a display ratio of 1.333.
    static constexpr double Pixel_Ratios[] = {1, 1, 12.0 / 11, 10.0 / 11, 16.0 / 11, 40.0 / 33};
    double Pixel_Ratio = Video->Aspect_Ratio < std::size(Pixel_Ratios) ? Pixel_Ratios[Video->Aspect_Ratio] : 1;
    if (Video->Pixel_Width && Video->Pixel_Height)
        Pixel_Ratio = static_cast<double>(Video->Pixel_Width) / Video->Pixel_Height;

    // With 30000 parts of a second and an increment of 1001 the rate is 29.97.
    if (Video->Fixed_Increment && Video->Time_Resolution)
        Stream_Field_Set(Video_FrameRate, static_cast<double>(Video->Time_Resolution) / Video->Fixed_Increment);
    Stream_Field_Set(Video_Width, Video->Width);
    Stream_Field_Set(Video_Height, Video->Height);
    Stream_Field_Set(Video_PixelAspectRatio, Pixel_Ratio, Replace);
    Stream_Field_Set(Video_DisplayAspectRatio, Pixel_Ratio * Video->Width / Video->Height, Replace);
    Stream_Field_Set(Video_Resolution, Video->Pixel_Bits);
    if (Video->Chroma_Format == 1)
        Stream_Field_Set(Video_Colorimetry, u"4:2:0");
}

void File_Mpeg4v::Tools_Populate()
{
    // The settings list names only the tools in use, while the separate fields below are written
    // in either case.
    const auto Setting_Add = [this](std::u16string_view Name) {
        Stream_Field_Set(Video_Format_Settings, Name);
        Stream_Field_Set(Video_Codec_Settings, Name);
    };
    const auto Yes_No = [](bool Value) { return Value ? u"Yes" : u"No"; };

    // Low delay rules out B pictures, so "Yes" means that the header allows them, not that one was
    // found.
    if (!Video->Low_Delay)
        Setting_Add(u"BVOP");
    Stream_Field_Set(Video_Format_Settings_BVOP, Yes_No(!Video->Low_Delay));
    Stream_Field_Set(Video_Codec_Settings_BVOP, Yes_No(!Video->Low_Delay));
    if (Video->Warping_Points)
        Setting_Add(u"GMC" + Text_String::Number_Make(Video->Warping_Points));
    Stream_Field_Set(Video_Format_Settings_GMC, Video->Warping_Points);
    Stream_Field_Set(Video_Codec_Settings_GMC, Video->Warping_Points);
    if (Video->Quarter_Pixel)
        Setting_Add(u"QPel");
    Stream_Field_Set(Video_Format_Settings_QPel, Yes_No(Video->Quarter_Pixel));
    Stream_Field_Set(Video_Codec_Settings_QPel, Yes_No(Video->Quarter_Pixel));

    if (!Video->Complexity_Estimated)
        return;
    const auto Hidden_Set = [&](std::u16string_view Name, bool Value) {
        Stream_Field_Set_Named({Stream_Kind::Video, 0}, Name, Yes_No(Value));
        Stream_Field_Flags_Set({Stream_Kind::Video, 0}, Name, u"N NT");
    };
    Hidden_Set(u"data_partitioned", Video->Data_Partitioned);
    // Reversible codes exist only inside partitioned data, so without it the setting is left out
    // instead of shown as "No".
    if (Video->Data_Partitioned)
        Hidden_Set(u"reversible_vlc", Video->Reversible_Codes);
}

void File_Mpeg4v::Matrix_Populate()
{
    // One loaded matrix is enough for "Custom", whatever Mpeg_Quantisation says.
    const bool Is_Custom = !Video->Intra_Matrix.empty() || !Video->Non_Intra_Matrix.empty();
    const auto* const Name = Is_Custom ? u"Custom" : Video->Mpeg_Quantisation ? u"Default (MPEG)" : u"Default (H.263)";
    if (Is_Custom)
    {
        Stream_Field_Set(Video_Format_Settings, u"Custom Matrix");
        Stream_Field_Set(Video_Codec_Settings, u"Custom Matrix");
        // The intra matrix comes first, and "Default" keeps the place of one that was not loaded.
        for (const auto& Matrix : {Video->Intra_Matrix, Video->Non_Intra_Matrix})
            Stream_Field_Set(Video_Format_Settings_Matrix_Data, Matrix.empty() ? Text_String(u"Default") : Matrix);
    }
    Stream_Field_Set(Video_Format_Settings_Matrix, Name);
    Stream_Field_Set(Video_Codec_Settings_Matrix, Name);
}

void File_Mpeg4v::Scan_Populate()
{
    // The field order is judged from the counts over the pictures read, and passed on for
    // interlaced video only.
    if (Video->Interlaced)
        Video_Scan_Set(*this, u"Interlaced", Field_Order_Name(Top_First_Count, Bottom_First_Count));
    else
        Video_Scan_Set(*this, u"Progressive");
}
