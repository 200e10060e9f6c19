/*
 * Derives fields of a video stream from others of its fields: pixel and picture shape from each
 * other, names for ratios and interlacing, and the bits spent on each pixel. The two ratio rules
 * leave a target that is already filled, so neither overwrites a known value. Frame_Rate_Tidy has
 * the parser snap the rate and then drops rates that turn out to be duplicates.
 */
#include "KeruloLib/Framework/File__Streams_Rules.h"

#include <algorithm>

namespace
{
/// Pixel aspect ratios that a rounded one may stand for. Each is tried on the result of those before it.
constexpr float Pixel_Ratios[] = {12.0f / 11, 10.0f / 11, 16.0f / 11, 40.0f / 33, 24.0f / 11, 20.0f / 11, 32.0f / 11,
    80.0f / 33, 18.0f / 11, 15.0f / 11, 64.0f / 33, 160.0f / 99, 4.0f / 3, 3.0f / 2, 2.0f, 59.0f / 54};

// Both bounds are exclusive and the first match wins where ranges overlap: 2.39 is named 2.35:1,
// although it lies in the last range too.
constexpr struct
{
    double Above;
    double Below;
    std::u16string_view Name;
} Display_Ratios[] = {
    {1.23, 1.27, u"5:4"},
    {1.3, 1.37, u"4:3"},
    {1.45, 1.55, u"3:2"},
    {1.7, 1.85, u"16:9"},
    {2.1, 2.22, u"2.2:1"},
    {2.23, 2.3, u"2.25:1"},
    {2.3, 2.4, u"2.35:1"},
    {2.37, 2.45, u"2.40:1"},
};

// The order of the table matters: 12/11, about 1.0909, is within one percent of 59/54, about
// 1.0926, and so ends there.
float Pixel_Ratio_Snap(float Ratio)
{
    for (const auto Known : Pixel_Ratios)
        if (Ratio > Known * 0.99 && Ratio < Known * 1.01)
            Ratio = Known;
    return Ratio;
}
}

void File__Streams::Field_Rules::Pixel_Ratio_Derive()
{
    if (Value.empty() || !Get(Video_PixelAspectRatio).empty())
        return;
    const auto& Display = Get(Video_DisplayAspectRatio);
    // These texts are rounded to three decimals, so the exact fraction replaces them. At 720 by
    // 576, 16/9 is divided by 1.25 and gives about 1.422.
    const auto Ratio = Display == u"1.778" ? 16.0f / 9 : Display == u"1.333" ? 4.0f / 3 : Display.Float32_Parse();
    const auto Width = Get(Video_Width).Float32_Parse();
    const auto Height = Get(Video_Height).Float32_Parse();
    if (Ratio != 0 && Width != 0 && Height != 0)
        Set(Video_PixelAspectRatio, Ratio / (Width / Height));
}

void File__Streams::Field_Rules::Display_Ratio_Derive()
{
    if (Value.empty() || !Get(Video_DisplayAspectRatio).empty())
        return;
    // Snapped for this calculation only; the stored pixel ratio stays as it was.
    const auto Ratio = Pixel_Ratio_Snap(Get(Video_PixelAspectRatio).Float32_Parse());
    const auto Width = Get(Video_Width).Float32_Parse();
    const auto Height = Get(Video_Height).Float32_Parse();
    if (Ratio != 0 && Width != 0 && Height != 0)
        Set(Video_DisplayAspectRatio, Width / Height * Ratio);
}

void File__Streams::Field_Rules::Display_Ratio_Name()
{
    if (Value.empty())
        return;
    const auto Ratio = Get(Field).Float32_Parse();
    const auto Found = std::find_if(std::begin(Display_Ratios), std::end(Display_Ratios),
        [Ratio](const auto& Known) { return Ratio > Known.Above && Ratio < Known.Below; });
    auto Name = Found == std::end(Display_Ratios) ? Text_String::Number_Make(Ratio) : Text_String(Found->Name);
    Name.Occurrences_Replace(u".", Translate(u"  Config_Text_FloatSeparator"));
    // French turns 16:9 into 16/9, but a name with :1, such as 2.35:1, keeps its colon.
    if (Translate(u"  Language_ISO639") == u"fr" && Name.find(u":1") == Text_None)
        Name.Occurrences_Replace(u":", u"/");
    Set(Field + 1, Name);
}

void File__Streams::Field_Rules::Interlacement_Translate()
{
    const auto Stored = Get(Field);
    // A value of three characters is looked up with a prefix, any other as it stands.
    const auto Name = Translate(Stored.size() == 3 ? Text_String(u"Interlaced_" + Stored) : Stored);
    Set(Field + 1, Name.empty() ? Stored : Name);
}

void File__Streams::Field_Rules::Frame_Rate_Tidy()
{
    const bool Original = Field == Video_FrameRate_Original;
    const auto Nominal = Get(Video_FrameRate_Nominal);
    if (!Original && Nearly_Equal(Get(Video_FrameRate), Nominal, 0.005f))
    {
        Erase(Video_FrameRate_Nominal);
        if (Field == Video_FrameRate)
            Set(Video_FrameRate, Nominal);
    }
    // Snapping comes before the comparisons below, since it can make two rates equal that differed
    // until then.
    Parser.Frame_Rate_Snap(Pos, Field);
    if (Get(Video_FrameRate_Nominal) == Get(Video_FrameRate))
        Erase(Video_FrameRate_Nominal);
    if (!Original && Get(Video_FrameRate_Original) == Get(Video_FrameRate))
        Erase(Video_FrameRate_Original);
}

void File__Streams::Field_Rules::Bits_Per_Pixel_Derive()
{
    auto Bit_Rate = Get(Video_BitRate).Float32_Parse();
    if (Bit_Rate == 0)
        Bit_Rate = Get(Video_BitRate_Nominal).Float32_Parse();
    // Converted before multiplying, so that large pictures can't overflow an integer. 1920 by 1080
    // at 25 frames is 51,840,000 pixels a second; 5,184,000 bits a second then give 0.1.
    const auto Pixels = static_cast<float>(Get(Video_Width).Int32_Parse()) *
                        static_cast<float>(Get(Video_Height).Int32_Parse()) * Get(Video_FrameRate).Float32_Parse();
    if (Bit_Rate != 0 && Pixels != 0)
        Set(Video_Bits__Pixel_Frame_, Bit_Rate / Pixels);
}
