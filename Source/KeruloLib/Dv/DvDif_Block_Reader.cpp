/*
 * Takes the blocks of a DV frame apart by the section in the top three bits of their first byte.
 * Read hands a block to the reader of its section, and Video_Read counts a run of video blocks in
 * one go. Counts, errors, timecode and recording times go into the frame's record, while packs
 * also go to the description, which filters them by its own rules. Audio_Qu outlives the block
 * that set it, so the order of audio blocks matters.
 */
#include "KeruloLib/Dv/DvDif_Block_Reader.h"

#include "KeruloLib/Dv/DvDif_Event.h"

#include <algorithm>

void DvDif_Block_Reader::Read(const uint8_t* Block)
{
    Frame.Has_Data = true;
    Frame.Blocks++;
    switch (Block[0] >> 5)
    {
    case Section_Header:
        Header_Read(Block);
        break;
    case Section_Video:
        Frame.Arb_Counts[Block[0] & 0x0F]++;
        if (const uint8_t Sta = Block[3] >> 4)
            Frame.Sta_Counts[Sta]++;
        break;
    case Section_Audio:
        Audio_Read(Block);
        break;
    case Section_Vaux:
        Vaux_Read(Block);
        break;
    case Section_Subcode:
        Subcode_Read(Block);
        break;
    default:
        break;
    }
}

// Stops at the first block whose ID differs from the expected one in its place bits. That block
// stays uncounted, and the result is the number before it.
size_t DvDif_Block_Reader::Video_Read(const uint8_t* Blocks, std::span<const uint32_t> Ids)
{
    // The first block's value is taken for the usual one and tallied locally. Others go straight
    // to the record, so a wrong guess changes no count.
    const size_t Arb = Ids.empty() ? 0 : Blocks[0] & 0x0F; // of most blocks
    uint32_t Arb_Count = 0;
    size_t Count = 0;
    for (; Count < Ids.size(); Count++)
    {
        const auto Id = DvDif_Id_Read(Blocks + Count * DvDif_System::Block_Size);
        if ((Id ^ Ids[Count]) & DvDif_Id_Place_Bits)
            break;
        if ((Id & 0x0F) == Arb)
            Arb_Count++;
        else
            Frame.Arb_Counts[Id & 0x0F]++;
        if (const uint32_t Sta = Id >> 28)
            Frame.Sta_Counts[Sta]++;
    }
    Frame.Arb_Counts[Arb] += Arb_Count;
    Frame.Blocks += Count;
    return Count;
}

/// One of all ones is worn.
void DvDif_Block_Reader::Header_Read(const uint8_t* Block)
{
    // Read as a header, it would give the description a vote for track kind 7 (0xFF & 0x07).
    if (std::all_of(Block + 3, Block + 8, [](uint8_t Byte) { return Byte == 0xFF; }))
        return;
    System.Header_Add(Block[3] & 0x80);
    Description.Header_Add(Block);
}

void DvDif_Block_Reader::Subcode_Read(const uint8_t* Block)
{
    // An SSYB is three bytes of ID and five of pack, so packs begin at bytes 6, 14, 22, 30, 38 and
    // 46.
    for (size_t Ssyb = 0; Ssyb < 6; Ssyb++)
        Description.Pack_Add(Block, Block + 6 + 8 * Ssyb);
    const uint8_t* const Payload = Block + 31; // the pack of the fourth SSYB
    switch (Block[30])
    {
    case 0x13:
        Timecode_Capture(Payload);
        break;
    case 0x62:
        Rec_Date_Capture(Payload);
        break;
    case 0x63:
        if (const DvDif_Time_Record Time(Payload); Time.Seconds <= 60 && Time.Minutes <= 59 && Time.Hours <= 23)
            Rec_Time_Capture(Payload);
        break;
    default:
        break;
    }
}

void DvDif_Block_Reader::Vaux_Read(const uint8_t* Block)
{
    // Fifteen packs of five bytes fill bytes 3 to 77; the loop meets its end exactly because 75 is
    // a multiple of 5.
    for (const uint8_t* Pack = Block + 3; Pack != Block + 78; Pack += 5)
    {
        if (Pack[0] == 0xFF)
            continue; // without information
        Description.Pack_Add(Block, Pack);
        switch (Pack[0])
        {
        case 0x60:
            System.Source_Pack_Add(Pack + 1);
            break;
        case 0x62:
            Rec_Date_Capture(Pack + 1);
            break;
        case 0x63:
            Rec_Time_Capture(Pack + 1);
            break;
        default:
            break;
        }
    }
}

void DvDif_Block_Reader::Audio_Read(const uint8_t* Block)
{
    const size_t Sequence = Block[1] >> 4;
    const auto Sequence_Bit = static_cast<uint16_t>(1u << Sequence);
    Description.Pack_Add(Block, Block + 3);
    // With 0x2C in Block[1] this is sequence 2 and record 1; with 0x28, where bit 2 is clear, it
    // is record 3.
    DvDif_Audio_Record& Audio = Frame.Audio[(Block[1] >> 3 & 1) + (Block[1] & 0x04 ? 0 : 2)];
    switch (Block[3])
    {
    case 0x50:
        // This comes ahead of the test for error codes below, so that a block with a source pack
        // is judged by its own quantization.
        if (const uint8_t Qu = Block[7] & 7; Qu <= Audio_Qu_12)
        {
            Audio_Qu = Qu;
            Frame.Sound_Form = Block[7] & 0x3F;
            ((Block[5] & 0x0F) == 0x0F ? Audio.Silent : Audio.Promised) |= Sequence_Bit; // AUDIO MODE
        }
        break;
    case 0x51:
        // Both bits are inverted: a clear one marks the start or the end.
        Frame.Recording_Starts = !(Block[5] & 0x80);
        Frame.Recording_Ends = !(Block[5] & 0x40);
        break;
    case 0x52:
        Rec_Date_Capture(Block + 4);
        break;
    case 0x53:
        Rec_Time_Capture(Block + 4);
        break;
    default:
        break;
    }
    // Counts blocks, not samples, and stops at 255.
    if (Audio_Error_Code(Block + 8) && Audio.Errors[Sequence] < 255)
        Audio.Errors[Sequence]++;
}

/// Players write the lowest value in place of samples they could not read; the 12-bit ones are packed in pairs. The
/// source packs of such blocks may be lost too: then a row of them tells, in whatever form.
bool DvDif_Block_Reader::Audio_Error_Code(const uint8_t* Sample) const
{
    static constexpr uint8_t Codes_16[] = {0x80, 0, 0x80, 0, 0x80, 0};
    static constexpr uint8_t Codes_12[] = {0x80, 0x80, 0, 0x80, 0x80, 0};
    if (Sample[0] != 0x80)
        return false;
    if ((Audio_Qu == Audio_Qu_16 && !Sample[1]) || (Audio_Qu == Audio_Qu_12 && !Sample[2]))
        return true;
    // Also reached when Audio_Qu doesn't fit: 80 80 00 80 80 00 fails the 16-bit test above by its
    // second byte, but matches here.
    return std::ranges::equal(Codes_16, std::span(Sample, 6)) || std::ranges::equal(Codes_12, std::span(Sample, 6));
}

void DvDif_Block_Reader::Timecode_Capture(const uint8_t* Payload)
{
    const DvDif_Time_Record Time(Payload);
    // Four zero bytes count as no timecode, so a plain 00:00:00:00 is dropped too.
    if (Time.Frames != Time.Frames_Unset && Time.Seconds != Time.Seconds_Unset && Time.Minutes != Time.Minutes_Unset &&
        Time.Hours != Time.Hours_Unset && std::any_of(Payload, Payload + 4, [](uint8_t Byte) { return Byte; }))
        Frame.Timecode_Add(Time);
}

void DvDif_Block_Reader::Rec_Date_Capture(const uint8_t* Payload)
{
    if (const DvDif_Date_Record Date(Payload); Date.Valid)
        Frame.Rec_Date_Add(Date);
}

void DvDif_Block_Reader::Rec_Time_Capture(const uint8_t* Payload)
{
    const DvDif_Time_Record Time(Payload);
    if (Time.Seconds != Time.Seconds_Unset && Time.Minutes != Time.Minutes_Unset && Time.Hours != Time.Hours_Unset &&
        Time.Seconds_Of_Day() < Event_DvDif_Frame::Rec_Seconds_None)
        Frame.Rec_Time_Add(Time);
}
