/*
 * Writes what the headers and pictures told into the fields of the video stream. Streams_Populate
 * creates the stream, writes the plain values and calls the helpers for scan type, matrices and
 * time code. Scan_Populate leads on to pulldown and picture groups, which both walk Frames in the
 * order of display. Pulldown_Populate replaces the scan type and frame rate written earlier, so it
 * has to run after them.
 */
#include "KeruloLib/Video/File_Mpegv.h"

#include "KeruloLib/Framework/Video_Scan.h"
#include "KeruloLib/Video/Mpegv_Names.h"
#include "KeruloLib/Video/Picture_Groups.h"
#include "KeruloLib/Video/Pulldown.h"

#include <algorithm>
#include <cmath>

namespace
{
// The 18 bits that the sequence header has for the rate, all set: in MPEG-1 this means variable.
constexpr uint32_t Bit_Rate_Variable = 0x3FFFF;

/// Height of a pixel by its width in MPEG-1 (ISO/IEC 11172-2, 2.4.3.2); 8 and 12 are those of Video CDs.
constexpr std::array<double, 16> Pixel_Ratios = {
    0, 1, 0.6735, 0.7031, 0.7615, 0.8055, 0.8437, 0.8935, 0.9157, 0.9815, 1.0255, 1.0695, 1.0950, 1.1575, 1.2015};
// Codes without an entry are 0, which Display_Aspect_Ratio hands on as unknown.
constexpr std::array<double, 16> Display_Ratios = {0, 1, 4.0 / 3, 16.0 / 9, 2.21};
constexpr std::array<std::u16string_view, 8> Video_Formats = {u"Component", u"PAL", u"NTSC", u"SECAM", u"MAC"};

/// Display sizes that are far from the coded one are windows for pan and scan.
bool Is_Near(unsigned Displayed, unsigned Coded)
{
    // Near is within a tenth of the coded size: for 720 coded, 704 passes (160 <= 720) and 540
    // does not (1800 > 720). The larger is on the left of each subtraction because unsigned values
    // would wrap around. A size of 0 is never near.
    return Displayed && (Displayed > Coded ? Displayed - Coded : Coded - Displayed) * 10 <= Coded;
}

constexpr auto Replace = Field_Write::Replace;
}

void File_Mpegv::Streams_Populate()
{
    const bool Is_Mpeg2 = Mpeg_Version == 2;
    const auto* const Version = Is_Mpeg2 ? u"Version 2" : u"Version 1";
    const auto* const Name = Is_Mpeg2 ? u"MPEG-2 Video" : u"MPEG-1 Video";
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(General_Format_Version, Version);
    Stream_Field_Set(Video_Format, u"MPEG Video");
    Stream_Field_Set(Video_Format_Version, Version);
    Stream_Field_Set(Video_Format_Commercial, Name);
    Stream_Field_Set(Video_Codec, Is_Mpeg2 ? u"MPEG-2V" : u"MPEG-1V", Replace);
    Stream_Field_Set(Video_Codec_String, Name, Replace);

    // The sequence header holds the low 12 bits, the extension those above: 1 * 4096 + 3584 =
    // 7680.
    Stream_Field_Set(Video_Width, Sequence_More.Width * 4096 + Sequence.Width);
    Stream_Field_Set(Video_Height, Sequence_More.Height * 4096 + Sequence.Height);
    Stream_Field_Set(Video_Colorimetry, Mpegv_Chroma_Formats[Sequence_More.Chroma_Format]);
    Stream_Field_Set(Video_Resolution, 8);
    if (Is_Mpeg2 && Sequence.Aspect_Ratio == 1)
        Stream_Field_Set(Video_PixelAspectRatio, 1.0, Replace);
    else if (const double Ratio = Display_Aspect_Ratio(); Ratio > 0)
        Stream_Field_Set(Video_DisplayAspectRatio, Ratio, Replace);
    Stream_Field_Set(Video_FrameRate, Frame_Rate());

    const uint32_t Rate = Bit_Rate.value_or(0);
    // In MPEG-2 the 18 set bits may be just the low part of a larger rate, so they count as
    // variable in MPEG-1 only.
    const bool Is_Variable = Picture.Vbv_Delay == 0xFFFF || (!Is_Mpeg2 && Rate == Bit_Rate_Variable);
    Stream_Field_Set(Video_BitRate_Mode, Is_Variable ? u"VBR" : u"CBR");
    // The extension's bits go above the 18 of the sequence header, in units of 400 bit/s: 15000
    // gives 6000000. The sum is made in 64 bits because 30 bits times 400 do not fit in 32.
    if (Bit_Rate_Constant && (Sequence_More.Bit_Rate || Rate != Bit_Rate_Variable))
        Stream_Field_Set(Video_BitRate_Nominal, (uint64_t{Sequence_More.Bit_Rate} << 18 | Rate) * 400);

    Scan_Populate();
    if (const auto Profile = Mpegv_Profile_Level_Name(Sequence_More.Profile_Level); Sequence_More.Profile_Level)
    {
        Stream_Field_Set(Video_Format_Profile, Profile);
        Stream_Field_Set(Video_Codec_Profile, Profile);
    }
    Stream_Field_Set(Video_Standard, Video_Formats[Display.Video_Format]);
    Matrix_Populate();
    // Texts of seven characters or fewer are not shown, nor the name and version taken from them.
    if (Library_Text.size() > 7)
        for (const auto& [Of_Video, Of_File, Text] :
            {std::tuple(Video_Encoded_Library, General_Encoded_Library, &Library_Text),
                {Video_Encoded_Library_Name, General_Encoded_Library_Name, &Library_Name},
                {Video_Encoded_Library_Version, General_Encoded_Library_Version, &Library_Version}})
        {
            Stream_Field_Set(Of_Video, *Text);
            Stream_Field_Set(Of_File, *Text);
        }
    Time_Code_Populate();
    if (B_Frame_Count)
        Stream_Field_Set(Video_Format_Settings, u"BVOP");
    Stream_Field_Set(Video_Format_Settings_BVOP, B_Frame_Count ? u"Yes" : u"No");
    // Ten low bits and the extension's high bits, in units of 2048 bytes: 112 gives 229376.
    Stream_Field_Set(Video_BufferSize, (Sequence_More.Vbv_Buffer_Size * 1024 + Sequence.Vbv_Buffer_Size) * 2048);
}

double File_Mpegv::Display_Aspect_Ratio() const
{
    const unsigned Width = Sequence_More.Width * 4096 + Sequence.Width;
    const unsigned Height = Sequence_More.Height * 4096 + Sequence.Height;
    if (!Width || !Height)
        return 0;
    const double Size_Ratio = static_cast<double>(Width) / Height;
    if (Mpeg_Version == 1)
    {
        // The table holds height by width, so the size ratio is divided by it: 352x288 with code 8
        // gives 1.2222 / 0.9157 = 1.335.
        const double Pixel_Ratio = Pixel_Ratios[Sequence.Aspect_Ratio];
        return Pixel_Ratio > 0 ? Size_Ratio / Pixel_Ratio : 0;
    }
    if (Sequence.Aspect_Ratio == 1)
        return Size_Ratio;
    const double Ratio = Display_Ratios[Sequence.Aspect_Ratio];
    // The ratio belongs to the display size, so it is scaled to the coded one: 720x576 coded,
    // 704x576 displayed and 4:3 give 1.25 * 1.3333 * 576 / 704 = 1.364. Is_Near refuses 0, which
    // also keeps the division valid.
    if (!Is_Near(Display.Width, Width) || !Is_Near(Display.Height, Height))
        return Ratio;
    return Size_Ratio * Ratio * Display.Height / Display.Width;
}

void File_Mpegv::Scan_Populate()
{
    if (Mpeg_Version == 1)
    {
        Video_Scan_Set(*this, u"Progressive");
        return;
    }
    // Goes on only if none or all of the frames are progressive. Otherwise pulldown and picture
    // groups are left out too.
    if (!Frame_Count || (Progressive_Count && Progressive_Count != Frame_Count))
        return; // of both kinds

    if (Sequence_More.Progressive)
        Video_Scan_Set(*this, u"Progressive");
    else
        Video_Scan_Set(*this, Progressive_Count ? u"Progressive" : u"Interlaced",
            Field_Order_Name(Top_First_Count, Bottom_First_Count));
    Pulldown_Populate();
    Gop_Populate();
}

void File_Mpegv::Pulldown_Populate()
{
    // Two characters for each frame: which field comes first and how many are shown. Film spread
    // over 60 fields reads T3B2B3T2, ten fields from four frames.
    std::string Fields;
    for (const auto& Shown : Frames)
        if (Shown.Type)
            Fields.append(Shown.Top_Field_First ? "T" : "B").append(Shown.Repeat_First_Field ? "3" : "2");
    const auto* const Found = Pulldown_Find(Fields);
    if (!Found)
        return;
    Video_Scan_Set(*this, u"Progressive", Found->Name, Replace);
    // Frames_Kept is a factor: with 0.8, a rate of 30 becomes 24.
    Stream_Field_Set(Video_FrameRate, Frame_Rate() * Found->Frames_Kept, Replace);
}

void File_Mpegv::Gop_Populate()
{
    std::u16string Types;
    for (const auto& Shown : Frames)
        if (Shown.Type)
            Types += Shown.Type;
    if (const auto Name = Picture_Groups_Name(Types, Frame_Count, Frame_Count >= 10 * Frame_Count_Limit); !Name.empty())
        Stream_Field_Set(Video_Format_Settings_GOP, Name);
}

void File_Mpegv::Matrix_Populate()
{
    const bool Is_Custom = !Intra_Matrix.empty() || !Non_Intra_Matrix.empty();
    if (Is_Custom)
    {
        Stream_Field_Set(Video_Format_Settings, u"CustomMatrix");
        Stream_Field_Set(Video_Codec_Settings, u"CustomMatrix");
        for (const auto& Matrix : {Intra_Matrix, Non_Intra_Matrix})
            if (!Matrix.empty())
                Stream_Field_Set(Video_Format_Settings_Matrix_Data, Matrix);
    }
    Stream_Field_Set(Video_Format_Settings_Matrix, Is_Custom ? u"Custom" : u"Default");
    Stream_Field_Set(Video_Codec_Settings_Matrix, Is_Custom ? u"Custom" : u"Default");
}

void File_Mpegv::Time_Code_Populate()
{
    if (!Time_Code_First)
        return;
    const uint32_t Time_Code = *Time_Code_First;
    // Hours, minutes and seconds are at bits 21, 15 and 8, the frame number at bit 2. At 25 frames
    // a second, 01:00:10 and frame 12 give 3610000 + 480 ms; without a frame rate the frame number
    // is left out.
    const uint32_t Seconds = ((Time_Code >> 21 & 0x1F) * 60 + (Time_Code >> 15 & 0x3F)) * 60 + (Time_Code >> 8 & 0x3F);
    double Delay = Seconds * 1000.0;
    if (Frame_Rate() > 0)
        Delay += std::floor((Time_Code >> 2 & 0x3F) * 1000 / Frame_Rate());
    Stream_Field_Set(Video_Delay, std::llround(Delay));
    for (const auto& [Name, Bit] : {std::pair(u"drop_frame_flag=", 26), {u"closed_gop=", 1}, {u"broken_link=", 0}})
        Stream_Field_Set(Video_Delay_Settings, Text_String(Name) + (Time_Code >> Bit & 1 ? u"1" : u"0"));
}
