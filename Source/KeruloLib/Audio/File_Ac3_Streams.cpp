/*
 * Turns the header fields that parsing left in File_Ac3 into Audio fields, and reads the MPEG-4
 * boxes that can supply those fields before any frame. Streams_Populate describes TrueHD or MLP
 * first, then the AC-3 or E-AC-3 core, so that AC-3 can join the existing stream and add only what
 * differs. TrueHD and E-AC-3 channel maps share one set of assignment bits, from which channels
 * are counted and named. Buffer_Parse acts only while a box is pending and clears that state for
 * the frames that follow.
 */
#include "KeruloLib/Audio/Ac3_Tables.h"
#include "KeruloLib/Audio/File_Ac3.h"
#include "KeruloLib/Audio/Speaker_Text.h"

#include <cmath>
#include <utility>

namespace
{
// Half the rates of Ac3_SamplingRate, used when fscod is 3.
constexpr uint32_t Ac3_SamplingRate2[] = {24000, 22050, 16000, 0}; ///< by fscod2

/// By acmod.
constexpr struct
{
    std::u16string_view Positions;
    std::u16string_view Counts;
    // Lets Eac3_Describe join the main channels with those of a channel map. For acmod 7, 0x0B is
    // the front pair 0x01, the centre 0x02 and the side pair 0x08.
    uint16_t Assignment; ///< as TrueHD says it
} Layouts[] = {
    {u"Front: L R", u"2/0/0", 0x01},
    {u"Front: C", u"1/0/0", 0x02},
    {u"Front: L R", u"2/0/0", 0x01},
    {u"Front: L C R", u"3/0/0", 0x03},
    {u"Front: L R,   Side: C", u"2/1/0", 0x81},
    {u"Front: L C R, Side: C", u"3/1/0", 0x83},
    {u"Front: L R,   Side: L R", u"2/2/0", 0x09},
    {u"Front: L C R, Side: L R", u"3/2/0", 0x0B},
};

/// By bsmod.
constexpr std::u16string_view Modes[] = {
    u"CM (complete main)",
    u"ME (music and effects)",
    u"VI (visually impaired)",
    u"HI (hearing impaired)",
    u"D (dialogue)",
    u"C (commentary)",
    u"E (emergency)",
    u"VO (voice over)",
};

// Indexed by the upper 4 bits of compr, a signed exponent: 0 to 7 raise the gain, 8 to 14 lower
// it, 15 leaves it. Index 0 is 6.02 because the mantissa in Gain starts at one half.
constexpr double Compr_Gains[] = {
    6.02, 12.04, 18.06, 24.08, 30.1, 36.12, 42.14, 48.16, -42.14, -36.12, -30.1, -24.08, -18.06, -12.04, -6.02, 0};
// The same for the upper 3 bits of dynrng.
constexpr double Dynrng_Gains[] = {6.02, 12.04, 18.06, 24.08, -18.06, -12.04, -6.02, 0};

// The index has 5 bits, so it stays in range; codes without an entry give 0 channels.
constexpr uint8_t Mlp_Channels[32] = {1, 2, 3, 4, 3, 4, 5, 3, 4, 5, 4, 5, 6, 4, 5, 4, 5, 6, 5, 5, 6};
constexpr uint8_t Mlp_Resolution[16] = {16, 20, 24};

/// Loudspeakers of TrueHD, in the order in which they are told.
constexpr Speaker_Group Speakers[] = {
    {u"Front:", 0x0001, 0x0002},
    {u"Side:", 0x0008},
    {u"Back:", 0, 0x0080},
    {u"vh:", 0x0010, 0x0800},
    {u"c:", 0x0020},
    {u"Back:", 0x0040},
    {u"s:", 0, 0x0100, u" T"},
    {u"sd:", 0x0200},
    {u"w:", 0x0400},
    {u"ts:", 0x2000},
    {u"LFE", 0, 0x0004, u""},
    {u"LFE2", 0, 0x1000, u""},
};

uint32_t Hd_Channel_Count(uint16_t Assignment)
{
    uint32_t Count = 0;
    // A pair counts as two: 0x0B is 2 + 1 for the front and 2 for the side, 5 in all.
    for (const auto& Row : Speakers)
        Count += (Assignment & Row.Pair ? 2 : 0) + (Assignment & Row.Single ? 1 : 0);
    return Count;
}

Text_String Hd_ChannelPositions2_Text(uint16_t Assignment)
{
    const auto Count = [=](uint16_t Mask) { return Text_String::Number_Make(Hd_Channel_Count(Assignment & Mask)); };
    // The masks cover each bit of Speakers once, so the parts add up to the full count. 0x4F gives
    // 3/2/2.1.
    return Count(0x0003) + u"/" + Count(0x0088) + u"/" + Count(0x2F70) + u"." + Count(0x1004);
}

/// The same from the channel map of E-AC-3 (ETSI TS 102 366, table E.5), whose first channel is the highest bit.
uint16_t Assignment_Of_Channel_Map(uint16_t Channel_Map)
{
    // Left and right share the bit of their pair, so either one in the map sets it, and both
    // together don't count twice.
    constexpr uint16_t Assignments[] = {0x0001, 0x0002, 0x0001, 0x0008, 0x0008, 0x0020, 0x0040, 0x0080, 0x0100, 0x0200,
        0x0400, 0x0010, 0x0800, 0x2000, 0x1000, 0x0004};
    uint16_t Assignment = 0;
    // Channel 6 is tested with 0x8000 >> 6 = 0x0200 and gives 0x0040, a pair at the back.
    for (size_t Channel = 0; Channel < std::size(Assignments); Channel++)
        if (Channel_Map & 0x8000 >> Channel)
            Assignment |= Assignments[Channel];
    return Assignment;
}

uint32_t Hd_Frequency(uint8_t Code)
{
    // Bit 3 picks the 44100 family and the low three bits double the rate: code 1 is 96000, code 9
    // is 88200.
    return Code == 15 ? 0 : (Code & 8 ? 44100u : 48000u) << (Code & 7);
}

/// A gain word: a mantissa with a leading 1 that isn't stored, and the exponent as a gain.
double Gain(uint8_t Mantissa, uint8_t One, double Exponent_Gain)
{
    // The stored bits with their leading 1 make a fraction from one half to just below 1. A compr
    // of 0 gives 16 / 32, about -6.02 dB, and its exponent adds 6.02, so the gain is about 0 dB.
    return 20 * std::log10((Mantissa | One) / (One * 2.0)) + Exponent_Gain;
}
}

void File_Ac3::Streams_Populate()
{
    // Must come before the core, since Ac3_Describe looks for a stream that exists already.
    if (Major_Sync_Seen)
        Hd_Describe();
    if (Core_Seen || Box_Seen)
    {
        // Eac3_Seen comes from frames; bsid also covers a track of which only the box was read.
        if (Eac3_Seen || bsid == 16)
            Eac3_Describe();
        else if (bsid <= 8)
            Ac3_Describe();
    }
    if (!Stream_Count_Query(Stream_Kind::Audio))
        return;

    if (Major_Sync_Seen)
    {
        // With TrueHD and a core this holds "Variable", the separator and the rate of the core.
        // The part behind the separator is told as a maximum too.
        const Text_String Bit_Rate = Stream_Field_Get(0, Audio_BitRate);
        if (const auto Separator = Bit_Rate.find(Value_Separator); Separator != Text_None)
            Stream_Field_Set(0, Audio_BitRate_Maximum, Bit_Rate.substr(Separator + Value_Separator.size()));
    }
    Loudness_Describe();
}

void File_Ac3::Hd_Describe()
{
    Stream_Create(Stream_Kind::Audio);
    // The peak is in sixteenths of a bit per sample, and adding 8 rounds it: 3000 at 48000 Hz
    // gives 9000000 bit/s. The product can exceed 32 bits, hence the wider type.
    if (Hd_Peak_Data_Rate)
        Stream_Field_Set(Audio_BitRate_Maximum, (uint64_t{Hd_Peak_Data_Rate} * Hd_Frequency(Hd_Sampling_2) + 8) / 16);
    if (Hd_Format_Sync == 0xBA)
    {
        // With a core, Audio_Format is left to the description of the core, and the two parts are
        // told as profiles.
        if (Core_Seen)
        {
            for (const auto* Profile : {u"TrueHD", u"Core"})
            {
                Stream_Field_Set(General_Format_Profile, Profile);
                Stream_Field_Set(Audio_Format_Profile, Profile);
            }
            Stream_Field_Set(Audio_BitRate, u"Variable"); // that of the core follows
        }
        else
            Stream_Field_Set(Audio_Format, u"TrueHD");
        Stream_Field_Set(Audio_Codec, u"TrueHD");
        Stream_Field_Set(Audio_BitRate_Mode, u"VBR");
        Stream_Field_Set(Audio_SamplingRate, Hd_Frequency(Hd_Sampling_1));
        Stream_Field_Set(Audio_Channel_s_, Hd_Channel_Count(Hd_Assignment_8ch));
        Stream_Field_Set(Audio_ChannelPositions, Speaker_Positions(Speakers, Hd_Assignment_8ch));
        Stream_Field_Set(Audio_ChannelPositions_String2, Hd_ChannelPositions2_Text(Hd_Assignment_8ch));
        if (!Is_Subparser)
            Stream_Field_Set(Audio_MuxingMode, u"After core data");
        return;
    }

    Stream_Field_Set(General_Format, u"MLP");
    if (!Core_Seen)
    {
        Stream_Field_Set(Audio_Format, u"MLP");
        Stream_Field_Set(Audio_Codec, u"MLP");
    }
    Stream_Field_Set(Audio_BitRate_Mode, u"VBR");
    Stream_Field_Set(Audio_SamplingRate, Hd_Frequency(Hd_Sampling_2));
    // A second value is added only where the two channel groups differ.
    if (Hd_Sampling_1 != Hd_Sampling_2)
        Stream_Field_Set(Audio_SamplingRate, Hd_Frequency(Hd_Sampling_1));
    Stream_Field_Set(Audio_Channel_s_, Mlp_Channels[Hd_Assignment_6ch]);
    Stream_Field_Set(Audio_Resolution, Mlp_Resolution[Hd_Quantization_2]);
    if (Hd_Quantization_1 != Hd_Quantization_2)
        Stream_Field_Set(Audio_Resolution, Mlp_Resolution[Hd_Quantization_1]);
}

void File_Ac3::Ac3_Describe()
{
    // What TrueHD said already isn't repeated.
    const auto Set_New = [this](Field_Ref Field, const Field_Value& Value) {
        // A TrueHD stream at 48000 Hz with 8 channels over a core of 48000 Hz and 6 channels keeps
        // one rate but gets both counts.
        if (Stream_Field_Get(0, Field) != Value.Text)
            Stream_Field_Set(0, Field, Value);
    };

    if (!Stream_Count_Query(Stream_Kind::Audio))
    {
        Stream_Create(Stream_Kind::Audio);
        Stream_Field_Set(Audio_Codec, u"AC3");
    }
    Stream_Field_Set(Audio_Format, u"AC-3");
    Set_New(Audio_SamplingRate, Ac3_SamplingRate[fscod]);
    // Two neighbouring codes share a rate. Codes past the end of the list give 0, which skips the
    // block and with it the division by the rate.
    if (const uint32_t Bit_Rate = Ac3_BitRate[frmsizecod / 2] * 1000u)
    {
        Stream_Field_Set(Audio_BitRate, Bit_Rate);
        constexpr uint64_t Delay_Minimum = 100; // bytes
        // Turns the bytes before the first frame into milliseconds: 4000 bytes at 640000 bit/s are
        // 50 ms.
        if (Bytes_Before_Sync() > Delay_Minimum)
            Stream_Field_Set(Audio_Delay,
                Text_String::Number_Make(static_cast<float>(Bytes_Before_Sync()) * 8 * 1000 / Bit_Rate, 0));
    }
    if (!acmod)
        Stream_Field_Set(Audio_Format_Settings_Mode, u"Dual Mono");
    Stream_Field_Set(Audio_Format_Settings_ModeExtension, Modes[bsmod]);
    const auto& Layout = Layouts[acmod];
    Set_New(Audio_Channel_s_, Ac3_Channels[acmod] + (lfeon ? 1 : 0));
    Set_New(Audio_ChannelPositions, Text_String(Layout.Positions) + (lfeon ? u", LFE" : u""));
    Set_New(Audio_ChannelPositions_String2, Text_String(Layout.Counts) + (lfeon ? u".1" : u""));
    if (dsurmod == 2)
    {
        Stream_Field_Set(Audio_Format_Profile, u"Dolby Digital");
        Stream_Field_Set(Audio_Codec_Profile, u"Dolby Digital");
    }
    Set_New(Audio_BitRate_Mode, u"CBR");
}

void File_Ac3::Eac3_Describe()
{
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"E-AC-3");
    Stream_Field_Set(Audio_Codec, u"AC3+");
    Stream_Field_Set(Audio_BitRate_Mode, u"CBR");

    // The current program may still lack its dependent frames, so it serves only when none is
    // complete.
    const auto& Program = Program_Last.Size ? Program_Last : Program_Current;
    const uint64_t Sampling_Rate = fscod == 3 ? Ac3_SamplingRate2[fscod2] : Ac3_SamplingRate[fscod];
    constexpr uint64_t Block_Samples = 256;
    // The box leaves numblks at 0, and then there is no rate to tell. From frames, 2560 bytes in 6
    // blocks at 48000 Hz are 2560 * 8 * 48000 / 1536 = 640000 bit/s.
    if (numblks)
        Stream_Field_Set(Audio_BitRate, Program.Size * 8 * Sampling_Rate / (numblks * Block_Samples));
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);

    if (Program.Channel_Map)
    {
        // Channels in both places merge. With acmod 7, LFE and a map of 0x0200 this is 0x0B | 0x04
        // | 0x40 = 0x4F, 8 channels.
        const uint16_t Assignment =
            Layouts[acmod].Assignment | (lfeon ? 0x0004 : 0) | Assignment_Of_Channel_Map(Program.Channel_Map);
        Stream_Field_Set(Audio_Channel_s_, Hd_Channel_Count(Assignment));
        Stream_Field_Set(Audio_ChannelPositions, Speaker_Positions(Speakers, Assignment));
        return;
    }
    if (!acmod)
    {
        Stream_Field_Set(Audio_Format_Profile, u"Dual Mono");
        Stream_Field_Set(Audio_Codec_Profile, u"Dual Mono");
    }
    // The box announces further channels, but no frame has shown them, so a count from acmod alone
    // would be too low.
    if (Box_Has_Dependents && !Core_Seen)
        return;
    Stream_Field_Set(Audio_Channel_s_, Ac3_Channels[acmod] + (lfeon ? 1 : 0));
    Stream_Field_Set(Audio_ChannelPositions, Text_String(Layouts[acmod].Positions) + (lfeon ? u", LFE" : u""));
}

/// Details of the first frame, which only the complete report shows.
void File_Ac3::Loudness_Describe()
{
    const auto Detail_Set = [this](std::u16string Name, const Text_String& Value) {
        const auto Set = [this](std::u16string_view Field, const Text_String& Text) {
            Stream_Field_Set_Named({Stream_Kind::Audio, 0}, Field, Text);
            Stream_Field_Flags_Set({Stream_Kind::Audio, 0}, Field, u"N NT");
        };
        Set(Name, Value);
        Set(Name + u"/String", Value + u" dB");
    };
    // The code is the level below full scale: 27 is told as -27, and 0 as -31.
    Detail_Set(u"dialnorm", Text_String::Number_Make(dialnorm ? -dialnorm : -31));
    if (compr)
        Detail_Set(u"compr", Text_String::Number_Make(Gain(*compr & 0x0F, 0x10, Compr_Gains[*compr >> 4]), 2));
    // A word of 0 means no change. Gain would make it about -0.0006, because the table's 6.02 is
    // rounded.
    if (dynrng)
        Detail_Set(u"dynrng",
            Text_String::Number_Make(*dynrng ? Gain(*dynrng & 0x1F, 0x20, Dynrng_Gains[*dynrng >> 5]) : 0.0, 2));
}

// ---- The boxes of MPEG-4 (ETSI TS 102 366, annex F)

void File_Ac3::Buffer_Parse()
{
    if (!Box_Ac3_Pending && !Box_Eac3_Pending)
        return;
    Bits_Attach();
    // The flags must be cleared here, because while either is set the synchronisation takes any
    // data as valid.
    if (std::exchange(Box_Ac3_Pending, false))
        Dac3_Read();
    else
        Dec3_Read();
    Box_Eac3_Pending = false;
    Bits_Detach();
    // The frames tell more. Without any, as in what is encrypted, the box is all there is.
    Box_Seen = Span_Is_Healthy();
    Buffer_Skip_Rest();
    if (Box_Seen)
        Parse_Accept();
}

void File_Ac3::Dac3_Read()
{
    fscod = Bits_Read_U8(2);
    bsid = Bits_Read_U8(5);
    bsmod = Bits_Read_U8(3);
    acmod = Bits_Read_U8(3);
    lfeon = Bits_Read_Flag();
    // Doubled to match the code in a frame, as Ac3_Describe halves it: 18 becomes 36 and picks
    // entry 18, 640 kbit/s.
    frmsizecod = Bits_Read_U8(5) * 2;
    Bits_Skip(5);
}

void File_Ac3::Dec3_Read()
{
    Bits_Skip(13); // data rate
    // The count is stored less one. A failed read ends the loop early, and Buffer_Parse then
    // doesn't accept the box.
    for (int Substreams = Bits_Read_U8(3) + 1; Substreams && Span_Is_Healthy(); Substreams--)
    {
        fscod = Bits_Read_U8(2);
        bsid = Bits_Read_U8(5);
        Bits_Skip(2); // reserved, asvc
        bsmod = Bits_Read_U8(3);
        acmod = Bits_Read_U8(3);
        lfeon = Bits_Read_Flag();
        Bits_Skip(3);
        Box_Has_Dependents = Bits_Read_U8(4);
        // Fills the entry up to whole bytes: 23 bits are read before this, so it takes 32 with the
        // locations of further channels and 24 without.
        Bits_Skip(Box_Has_Dependents ? 9 : 1);
    }
}
