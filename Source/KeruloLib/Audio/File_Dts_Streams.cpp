/*
 * Turns the codes kept from the last core frame and the last asset of the extension substream into
 * fields of the General and Audio streams. Constant tables translate the codes, and None marks one
 * that wasn't read. Streams_Populate creates the audio stream, describes the core first and then
 * lets Asset_Describe overwrite what the extension tells of the whole, so that order must stay.
 * Bit_Rate_Text draws on both sides, for it adds the rate of the extension to that of the core.
 */
#include "KeruloLib/Audio/File_Dts.h"
#include "KeruloLib/Audio/Speaker_Text.h"

using namespace std::string_view_literals;

namespace
{
/// By SFREQ. The last two are no codes of the core: an extension stands behind the first of them.
constexpr uint32_t Dts_SamplingRate[] = {
    0, 8000, 16000, 32000, 0, 0, 11025, 22050, 44100, 0, 0, 12000, 24000, 48000, 96000, 192000};

/// By RATE, in bit/s; what comes behind has no constant rate.
constexpr uint32_t Dts_BitRate[] = {32000, 56000, 64000, 96000, 112000, 128000, 192000, 224000, 256000, 320000, 384000,
    448000, 512000, 576000, 640000, 754500, 960000, 1024000, 1152000, 1280000, 1344000, 1408000, 1411200, 1472000,
    1509750, 1920000, 2048000, 3072000, 3840000};
// Core_Rate goes on counting behind the 29 numbers above: 29 is Open, 30 Variable and 31 LossLess.
constexpr std::u16string_view Dts_BitRate_Texts[] = {u"Open", u"Variable", u"LossLess"};

constexpr uint8_t Dts_Resolution[] = {16, 20, 24, 24};

/// By AMODE.
constexpr struct
{
    // Without the LFE, which Core_Channels_Describe adds to the number and to both texts.
    uint8_t Channels;
    std::u16string_view Positions;
    std::u16string_view Counts;
} Layouts[] = {
    {1, u"Mono", u"1/0/0"},
    {2, u"Dual mono", u"2/0/0"},
    {2, u"Front: L R", u"2/0/0"},
    {2, u"Front: L R", u"2/0/0"},
    {2, u"Front: L R", u"2/0/0"},
    {3, u"Front: L C R", u"3/0/0"},
    {3, u"Front: L R, Side: C", u"2/1/0"},
    {4, u"Front: L C R, Side: C", u"3/1/0"},
    {4, u"Front: L R, Side: L R", u"2/2/0"},
    {5, u"Front: L C R, Side: L R", u"3/2/0"},
    {6, u"Front: L R, Side: L R, Back: L R", u"2/2/2"},
    {6, u"Front: L C R, Side: L R", u"3/2/0"},
    {6, u"Front: L R, Side: L R, Back: L R", u"2/2/2"},
    {7, u"Front: L C R, Side: L R, Back: L R", u"3/2/2"},
    {8, u"Front: L R, Side: L R, Back: L C C R", u"2/2/4"},
    {8, u"Front: L C R, Side: L R, Back: L C R", u"3/2/3"},
};

/// By nuMaxSampleRate. The samples of a frame are its duration code shifted by so many bits.
constexpr struct
{
    uint32_t Sampling_Rate;
    uint8_t Duration_Shift;
} Assets[] = {
    {8000, 7},
    {16000, 8},
    {32000, 9},
    {64000, 10},
    {128000, 11},
    {22050, 8},
    {44100, 9},
    {88200, 10},
    {176400, 11},
    {352800, 12},
    {12000, 7},
    {24000, 8},
    {48000, 9},
    {96000, 10},
    {192000, 11},
    {384000, 12},
};

// The rows use the same bits, in the same order, as the calls of Add in Speaker_Counts, so a
// change to one belongs in the other too.
constexpr Speaker_Group Speakers[] = {
    {u"Front:", 0x0002, 0x0001},
    {u"Side:", 0x0004},
    {u"Back:", 0, 0x0010},
    {u"High:", 0x0020, 0x0080},
    {u"Side:", 0x0800},
    {u"Back:", 0x0040},
    {u"TopCtrSrrd", 0, 0x0100, u""},
    {u"Ctr:", 0x0200},
    {u"Wide:", 0x0400},
    {u"HiSide:", 0x2000},
    {u"HiRear:", 0x8000, 0x4000},
    {u"LFE", 0, 0x0008, u""},
    {u"LFE2", 0, 0x1000, u""},
};

/// Front, side and back loudspeakers, then all others.
Text_String Speaker_Counts(uint16_t Mask)
{
    // With these bits the side and back loudspeakers are counted further down, so the zeros of the
    // first two groups are left out: 0x000F gives 3/2/0.1, but 0x084B gives 3/2/2.1 and not
    // 3/0/0/2/2.1.
    const bool Has_More_Sides = Mask & (0x0800 | 0x0040);
    Text_String Text;
    const auto Add = [&](std::u16string_view Separator, uint16_t Pair, uint16_t Single, bool Is_Always = false) {
        const int Count = (Mask & Pair ? 2 : 0) + (Mask & Single ? 1 : 0);
        if (Count || Is_Always)
            Text.append(Separator).append(Text_String::Number_Make(Count));
    };
    Add(u"", 0x0002, 0x0001, true);
    Add(u"/", 0x0004, 0, !Has_More_Sides);
    Add(u"/", 0, 0x0010, !Has_More_Sides);
    Add(u".", 0x0020, 0x0080);
    Add(u"/", 0x0800, 0);
    Add(u"/", 0x0040, 0);
    Add(u".", 0, 0x0100);
    Add(u".", 0x0200, 0);
    Add(u".", 0x0400, 0);
    Add(u".", 0x2000, 0);
    Add(u".", 0x8000, 0x4000);
    Add(u".", 0, 0x0008);
    Add(u".", 0, 0x1000);
    return Text;
}
}

void File_Dts::Streams_Populate()
{
    if (!Is_Subparser)
    {
        Stream_Field_Set(General_Format, u"DTS");
        // Written before ES is derived below, so the General stream doesn't get that one.
        if (Form.Is_Native())
            Stream_Field_Set(General_Format_Profile, Profile);
    }
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"DTS");

    if (Profile.empty() && Core_Es)
        Profile = u"ES";
    const bool Is_Lossless = Profile == u"MA";
    // Up to three texts go to the same field: an ES core in swapped words of 14 bits gives ES, LE
    // and 14. The items need one common type, hence the explicit views.
    for (const auto& Text :
        {std::u16string_view(Profile), Form.Big_Endian ? u""sv : u"LE"sv, Form.Word_16 ? u""sv : u"14"sv})
        if (!Text.empty())
            Stream_Field_Set(Audio_Format_Profile, Text);
    Stream_Field_Set(Audio_Codec, Is_Lossless || Profile == u"HRA" ? u"DTS-HD" : u"DTS");
    Stream_Field_Set(Audio_BitRate_Mode, Is_Lossless ? u"VBR" : u"CBR");
    if (Core_Sfreq != None)
        Stream_Field_Set(Audio_SamplingRate, Dts_SamplingRate[Core_Sfreq]);
    if (const auto Bit_Rate = Bit_Rate_Text(); !Bit_Rate.empty())
        Stream_Field_Set(Audio_BitRate, Bit_Rate);
    Core_Channels_Describe();
    if (Core_Pcmr != None)
        Stream_Field_Set(Audio_Resolution, Dts_Resolution[Core_Pcmr]);
    Asset_Describe();
}

// Gives a number in bit/s, a word where the rate isn't constant, or an empty text, on which the
// caller leaves the field unset.
Text_String File_Dts::Bit_Rate_Text() const
{
    const bool Is_Express = Profile == u"Express"; // has no core
    if (Profile != u"MA" && (Is_Express || Core_Rate < std::size(Dts_BitRate)))
    {
        uint64_t Bit_Rate = Is_Express ? 0 : Dts_BitRate[Core_Rate];
        if (Frame_Duration_Code != None && Asset_Sampling_Code != None)
        {
            // With sampling code 12, duration code 1 and a substream frame of 1024 bytes, a frame
            // lasts 1 << 9 = 512 samples at 48000 Hz, which makes 48000 * 1024 * 8 / 512 = 768000
            // bit/s on top of the core. The duration code must not be 0, since the samples are the
            // divisor.
            const auto& Asset = Assets[Asset_Sampling_Code];
            const uint64_t Samples = uint64_t{Frame_Duration_Code} << Asset.Duration_Shift;
            Bit_Rate += uint64_t{Asset.Sampling_Rate} * Substream_Frame_Size * 8 / Samples;
        }
        return Text_String::Number_Make(Bit_Rate);
    }
    // The subtraction is unsigned: for MA with a core rate below 29 it wraps to a huge number,
    // which fails the test just as None does, and the text stays empty.
    const size_t Text = Core_Rate - std::size(Dts_BitRate);
    return Text < std::size(Dts_BitRate_Texts) ? Text_String(Dts_BitRate_Texts[Text]) : Text_String();
}

void File_Dts::Core_Channels_Describe()
{
    // Channels must already include the LFE, while both texts get it here.
    const auto Set = [this](uint32_t Channels, std::u16string_view Positions, std::u16string_view Counts) {
        Stream_Field_Set(Audio_Channel_s_, Channels);
        Stream_Field_Set(Audio_ChannelPositions, Text_String(Positions) + (Core_Lfe ? u", LFE" : u""));
        if (Core_Lfe || !Counts.empty())
            Stream_Field_Set(Audio_ChannelPositions_String2, Text_String(Counts) + (Core_Lfe ? u".1" : u""));
    };
    // With these ids the layout comes from Extension_Channels instead of the table; values other
    // than 1 and 2 set no channel fields here.
    const bool Has_More_Channels =
        Extension_Audio && (Extension_Audio_Id == 0 || Extension_Audio_Id == 3 || Extension_Audio_Id == 6);
    if (!Has_More_Channels)
    {
        if (Core_Amode < std::size(Layouts))
        {
            // Core_Amode 9 with an LFE gives 5 + 1 = 6 channels and the counts 3/2/0.1.
            const auto& Layout = Layouts[Core_Amode];
            Set(Layout.Channels + (Core_Lfe ? 1 : 0), Layout.Positions, Layout.Counts);
        }
        else
            Set(8, u"User defined", u"");
    }
    else if (Extension_Channels == 1)
        Set(7, u"Front: L C R, Side: L R, Back: C", Core_Lfe ? u"3/2/1" : u"3/2/1.0");
    else if (Extension_Channels == 2)
        Set(8, u"Front: L C R, Side: L R, Back: L R", Core_Lfe ? u"3/2/2" : u"3/2/2.0");
}

/// What the extension substream says of the whole holds over the core.
void File_Dts::Asset_Describe()
{
    constexpr auto Replace = Field_Write::Replace;
    // 0xFFFF means that no mask was read, so 0 counts as a mask.
    if (Speaker_Mask != 0xFFFF)
    {
        Stream_Field_Set(Audio_ChannelPositions, Speaker_Positions(Speakers, Speaker_Mask), Replace);
        Stream_Field_Set(Audio_ChannelPositions_String2, Speaker_Counts(Speaker_Mask), Replace);
    }
    if (Asset_Resolution != None)
        Stream_Field_Set(Audio_Resolution, Asset_Resolution, Replace);
    if (Asset_Sampling_Code != None)
        Stream_Field_Set(Audio_SamplingRate, Assets[Asset_Sampling_Code].Sampling_Rate, Replace);
    if (Asset_Channels)
        Stream_Field_Set(Audio_Channel_s_, Asset_Channels, Replace);
}
