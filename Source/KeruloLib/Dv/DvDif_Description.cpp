/*
 * Boils the packs of all frames down to one description of the tape. Pack_Add lets wanted types
 * through to Pack_Read, which drops empty packs and those of sections the last header calls
 * invalid, and adds the rest to a majority for the current frame. Frame_End must follow each
 * frame: it empties these majorities and turns them into votes over the tape or, for times and
 * camera, into the first value found. Types whose answer is settled are then no longer wanted.
 */
#include "KeruloLib/Dv/DvDif_Description.h"

#include "KeruloLib/Dv/DvDif_Layout.h"

namespace
{
// Tests the low digit alone, as high bits may hold flags: 0x3B fails by its B.
bool Are_Digits(std::span<const uint8_t> Bytes)
{
    return std::ranges::all_of(Bytes, [](uint8_t Byte) { return (Byte & 0x0F) <= 9; });
}

/// Zeros stand where nothing was recorded.
bool Is_Time(const DvDif_Description::Payload& Says, const DvDif_Time_Record& Time)
{
    return Says != DvDif_Description::Payload() && Are_Digits(std::span(Says).subspan(1)) && Time.Hours < 24 &&
           Time.Minutes < 60 && Time.Seconds < 60;
}

// Gives nothing for a rate or quantization outside the tables. With 0x11 in Says[3], Smp is 2 and
// Qu is 1: 32000 Hz at 12 bits, which makes two stereo streams unless Stype is 3.
std::optional<DvDif_Sound_Form> Sound_Form(const DvDif_Description::Payload& Says)
{
    static constexpr uint32_t Sampling_Rates[] = {48000, 44100, 32000};
    static constexpr uint8_t Resolutions[] = {16, 12};
    const uint8_t Stype = Says[2] & 0x1F;
    const size_t Smp = Says[3] >> 3 & 7;
    const size_t Qu = Says[3] & 7;
    if (Smp >= std::size(Sampling_Rates) || Qu >= std::size(Resolutions))
        return {};
    const bool Are_Two = Stype == 2 || (Qu == 1 && Smp == 2);
    return DvDif_Sound_Form{.Streams = static_cast<uint8_t>(Stype == 3 ? 4
                                                            : Are_Two  ? 2
                                                                       : 1),
        .Channels = static_cast<uint8_t>(Stype == 3 ? 1 : 2),
        .Resolution = Resolutions[Qu],
        .Sampling_Rate = Sampling_Rates[Smp]};
}
}

DvDif_Description::DvDif_Description()
{
    // These are the types that Pack_Read has cases for; a new case needs its type here, or
    // Pack_Add drops its packs.
    Types_Want({0x13, 0x50, 0x52, 0x53, 0x61, 0x62, 0x63, 0x65, 0x70}, true);
}

void DvDif_Description::Types_Want(std::initializer_list<uint8_t> Types, bool Are_Wanted)
{
    for (const uint8_t Type : Types)
        Types_Wanted[Type] = Are_Wanted;
}

void DvDif_Description::Header_Add(const uint8_t* Block)
{
    const bool Tf1 = Block[5] & 0x80;    // audio not valid
    const bool Tf2 = Block[6] & 0x80;    // video and VAUX
    const bool Tf3 = Block[7] & 0x80;    // subcode
    const bool Are_All_Set = Tf1 && Tf2; // by recorders that write valid data nevertheless
    // Bits stand at the section numbers, so Pack_Read can shift by the top three bits of a block's
    // first byte.
    Invalid_Sections =
        Are_All_Set ? 0 : static_cast<uint8_t>(Tf1 << Section_Audio | Tf2 << Section_Vaux | Tf3 << Section_Subcode);
    Apts.Add(Block[4] & 0x07);
}

void DvDif_Description::Pack_Read(const uint8_t* Block, const uint8_t* Pack)
{
    const Payload Says = {Pack[1], Pack[2], Pack[3], Pack[4]};
    if (Invalid_Sections >> (Block[0] >> 5) & 1 || Says == Payload{0xFF, 0xFF, 0xFF, 0xFF})
        return;
    // Sound has its own clock, 1; VAUX and subcode share 0 and are counted together.
    const size_t Clock = Block[0] >> 5 == Section_Audio;
    switch (Pack[0])
    {
    case 0x13:
        if (const DvDif_Time_Record Time(Says.data()); Is_Time(Says, Time))
            Timecode_Frame.Add(Time);
        break;
    case 0x50:
        if (const auto Form = Sound_Form(Says))
        {
            Locked.Add(Says[0] & 0x80);
            ((Says[1] & 0x0F) == 0x0F ? Silent : Sounding).Add(*Form); // AUDIO MODE
        }
        break;
    case 0x52:
    case 0x62:
        if (const DvDif_Date_Record Date(Says.data());
            Date.Valid && Date.Month && Date.Day && Are_Digits(std::span(Says).subspan(1)))
            Clock_Frame[Clock].Date.Add(Date);
        break;
    case 0x53:
    case 0x63:
        if (DvDif_Time_Record Time(Says.data()); Is_Time(Says, Time))
        {
            // Otherwise packs of the same second could disagree in the majority over their frame
            // numbers alone.
            Time.Frames = 0; // not all packs tell them
            Time.Drop_Frame = false;
            Clock_Frame[Clock].Time.Add(Time);
        }
        break;
    case 0x61:
        Wide.Add((Says[1] & 7) == 2 || (Says[1] & 7) == 7); // all others are 4:3, letterboxed or not
        Interlaced.Add(Says[2] & 0x10);
        break;
    case 0x65:
        // Only captions from sequence 0 count.
        if (!(Block[1] >> 4))
            Captions_Frame.Add(Says);
        break;
    case 0x70:
        Camera_Frame.Add(Says);
        break;
    default:
        break;
    }
}

void DvDif_Description::Frame_End(bool Is_Blank)
{
    Apts.Frame_End(Is_Blank);
    Wide.Frame_End(Is_Blank);
    Interlaced.Frame_End(Is_Blank);
    Locked.Frame_End(Is_Blank);
    Sounding.Frame_End(Is_Blank);
    Silent.Frame_End(Is_Blank);
    Captions_Last = Captions_Frame.Take();
    // Once a frame agrees on a timecode its type is switched off, so later frames can't replace
    // the first one.
    if (const auto Timecode = Timecode_Frame.Take())
    {
        Timecode_First = *Timecode;
        Types_Want({0x13}, false);
    }
    if (const auto Camera = Camera_Frame.Take())
    {
        Camera_First = Camera;
        Types_Want({0x70}, false);
    }

    for (auto& Says : Clock_Frame)
    {
        // Both are taken before any test, as a majority left untaken would run on into the next
        // frame.
        const auto Date = Says.Date.Take();
        const auto Time = Says.Time.Take();
        // A time counts only along with its date. If the first frame tells just a date, that date
        // is kept, and a later frame may add the time only if it tells the same date.
        if (!Date || Time_First.Valid || (Date_First.Valid && *Date != Date_First))
            continue;
        Date_First = *Date;
        Time_First = Time.value_or(DvDif_Time_Record());
        Types_Want({0x52, 0x53, 0x62, 0x63}, !Time_First.Valid);
    }
}

std::optional<DvDif_Sound_Form> DvDif_Description::Sound() const
{
    // Silent channels decide only if no frame gave a form for sounding ones, however many frames
    // were silent.
    const auto Recorded = Sounding.Winner();
    return Recorded ? Recorded : Silent.Winner();
}
