/*
 * Builds DV streams frame by frame, spoils chosen bytes in them and checks what the analysis
 * reports. A Change spoils one frame; In, In_All and Both turn changes into a Dv_Frame_Change that
 * picks frames by number, and Dv_Stream_Make applies it. The first tests look at the event lines,
 * one per frame, and mostly measure them against those of a clean stream. The later ones look at
 * the description fields, from a raw stream and from the same frames in a MOV file: damage to some
 * frames must not change what the whole tape is said to be.
 */
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "Support/Dv_Analysis.h"
#include "Support/Mov_File.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

// What a worn tape, a clogged head or a bad edit leaves: the packs that describe sound and system are lost with them.

namespace
{
constexpr size_t Frames_Count = 20;
constexpr size_t Concealed = 17; ///< in tapes whose faults aren't shown: the frames behind them keep their number
constexpr size_t Sequence_Size = Dv_Frame::Sequence_Blocks * Dv_Frame::Block_Size;

using Change = std::function<void(Dv_Frame&)>;

Dv_Frame_Change In(size_t First, size_t End, const Change& Spoil)
{
    // Captures by value, since the result outlives the arguments and is kept in tables. The range
    // is half open: In(8, 12, ...) spoils frames 8 to 11.
    return [=](size_t Number, Dv_Frame& Frame) {
        if (Number >= First && Number < End)
            Spoil(Frame);
    };
}

Dv_Frame_Change In_All(const Change& Spoil)
{
    return In(0, Frames_Count, Spoil);
}

Dv_Frame_Change Both(const Dv_Frame_Change& First, const Dv_Frame_Change& Second)
{
    // Both act on the same frame, First before Second. The order counts where one looks for what
    // the other overwrites: once Aaux_Lose has run, Source_Packs_Each finds no pack.
    return [=](size_t Number, Dv_Frame& Frame) {
        First(Number, Frame);
        Second(Number, Frame);
    };
}

// ---- Sound

/// The lowest value in place of every sample.
void Codes_Write(uint8_t* Block, bool Is_12_Bit)
{
    // Samples begin at byte 8. With 16 bits, even bytes get 0x80 and odd ones 0x00, so each sample
    // is 0x8000. With 12 bits, two samples share three bytes, 80 80 00: the third holds the low
    // four bits of both, and each sample is 0x800.
    for (size_t Byte = 8; Byte < Dv_Frame::Block_Size; Byte++)
        Block[Byte] = (Is_12_Bit ? (Byte - 8) % 3 == 2 : Byte % 2) ? 0x00 : 0x80;
}

void Codes_16(Dv_Frame& Frame)
{
    Frame.Blocks_Each(3, [](uint8_t* Block) { Codes_Write(Block, false); });
}

void Aaux_Lose(Dv_Frame& Frame)
{
    // Only the pack in bytes 3 to 7 goes, with its type byte. The three bytes before it, which
    // identify the block, and the samples behind it stay.
    Frame.Blocks_Each(3, [](uint8_t* Block) { std::fill_n(Block + 3, 5, uint8_t{0xFF}); });
}

void Sound_Lose_16(Dv_Frame& Frame)
{
    Codes_16(Frame);
    Aaux_Lose(Frame);
}

void Sound_Lose_12(Dv_Frame& Frame)
{
    Frame.Blocks_Each(3, [](uint8_t* Block) { Codes_Write(Block, true); });
    Aaux_Lose(Frame);
}

void One_Head_Lose(Dv_Frame& Frame)
{
    Frame.Blocks_Each(3, [](uint8_t* Block) {
        // The upper half of byte 1 is the number of the sequence. Odd sequences return early and
        // stay whole, even ones lose samples and packs, so half of the sound is left.
        if (Block[1] >> 4 & 1)
            return;
        Codes_Write(Block, false);
        std::fill_n(Block + 3, 5, uint8_t{0xFF});
    });
}

void Source_Packs_Each(Dv_Frame& Frame, const std::function<void(uint8_t*)>& Spoil)
{
    Frame.Blocks_Each(3, [&](uint8_t* Block) {
        // Byte 3 is the type of the pack. Blocks with another pack, or with one that was
        // overwritten before, are passed over.
        if (Block[3] == 0x50)
            Spoil(Block);
    });
}

void Form_12(Dv_Frame& Frame)
{
    // Changes what the pack declares, not the samples: they keep the bytes they had.
    Source_Packs_Each(Frame, [](uint8_t* Block) { Block[7] = 0xD1; }); // 32 kHz
}

void Quantization_Spoil(Dv_Frame& Frame)
{
    // The OR leaves the other bits alone and makes the lowest three either 5 or 7, whatever they
    // were.
    Source_Packs_Each(Frame, [](uint8_t* Block) { Block[7] |= 0x05; });
}

void Codes_With_Packs_Of_Ones(Dv_Frame& Frame)
{
    Codes_16(Frame);
    // Unlike Aaux_Lose this keeps the type byte, so the pack is still found but its payload tells
    // nothing.
    Source_Packs_Each(Frame, [](uint8_t* Block) { std::fill_n(Block + 4, 4, uint8_t{0xFF}); });
}

void Leave_Out_All(Dv_Frame& Frame)
{
    // Codes_16 writes from byte 8 on and so leaves the source packs in place for the next step.
    Codes_16(Frame);
    Source_Packs_Each(Frame, [](uint8_t* Block) { Block[5] |= 0x0F; });
}

/// 12-bit sound in the first pair of channels, and none in the second one.
void Leave_Out_Second_Pair(Dv_Frame& Frame)
{
    Form_12(Frame);
    // Tells the systems apart by size, for one DIF channel or two: 12 or 24 sequences divide by 12
    // and give 6, whereas 10 or 20 leave a rest and give 5. Sequences from Half on carry the
    // second pair.
    const int Half = Frame.Bytes.size() % (12 * Sequence_Size) ? 5 : 6;
    Frame.Blocks_Each(3, [=](uint8_t* Block) {
        if (Block[1] >> 4 < Half)
            return;
        // The codes must be in the 12-bit layout, because Form_12 has just declared that form for
        // the whole frame.
        Codes_Write(Block, true);
        if (Block[3] == 0x50)
            Block[5] |= 0x0F;
    });
}

/// At full scale, so that many samples begin as an error code does.
void Noise_Write(Dv_Frame& Frame)
{
    // Seeded by default and made anew for each frame, so every run and every frame gets the same
    // noise. Odd bytes are 1 to 255 and never 0: a sample may begin with 0x80 as the error code
    // does, but none is 0x8000.
    std::minstd_rand Random;
    Frame.Blocks_Each(3, [&](uint8_t* Block) {
        for (size_t Byte = 8; Byte < Dv_Frame::Block_Size; Byte++)
            Block[Byte] = Byte % 2 ? static_cast<uint8_t>(1 + Random() % 255) : Random() % 2 ? 0x80 : 0x7F;
    });
}

// ---- System

void Vaux_Source_Write(Dv_Frame& Frame, uint8_t Byte)
{
    // Overwrites the payload of the first pack in each VAUX block and keeps its type byte; the
    // packs from byte 8 on stay as they are.
    Frame.Blocks_Each(2, [=](uint8_t* Block) { std::fill_n(Block + 4, 4, Byte); });
}

void First_Vaux_Pack_Spoil(Dv_Frame& Frame)
{
    // Block 3 is the first VAUX block, behind one header block and two subcode blocks. The other
    // sequences keep their packs, so this one contradicts them.
    Frame.Bytes[3 * Dv_Frame::Block_Size + 6] ^= 0x04; // one DIF channel is two, and the other way round
}

// ---- Blocks

/// Some blocks came twice, in place of the next ones.
Change Repeat(size_t First, size_t Count)
{
    return [=](Dv_Frame& Frame) {
        const size_t Begin = First * Dv_Frame::Block_Size;
        const size_t Size = Count * Dv_Frame::Block_Size;
        // The frame keeps its size, since as many bytes are replaced as are put in. Repeat(402, 6)
        // writes blocks 402 to 407 over 408 to 413. The frame must hold First + 2 * Count blocks.
        Frame.Bytes.replace(Begin + Size, Size, Frame.Bytes.substr(Begin, Size));
    };
}

struct Worn_Tape
{
    const char* Name;
    Dv_Frame_Change Change;
    size_t First = Concealed; ///< of the frames that show the fault; no other one may show any
    size_t End = Concealed + 1;
    const char* Fault = "  0.";
};

// Must be defined before Tapes, which copies it while it is being initialized. A concealment this
// small is shown as a percentage that begins with "0.", which is what the default Fault looks for.
const Dv_Frame_Change Conceal = In(Concealed, Concealed + 1, [](Dv_Frame& Frame) { Frame.Video_Conceal(1, 0xA); });

// The tapes before the blank line must show their own fault in the given frames. Those behind it
// have damage or silence that must not be reported, and only their concealed frame may show
// anything. Compare silence in frames 8 to 11 of an otherwise equal tape, which is a fault, with
// silence in a 12-bit stretch between 48 kHz, which isn't.
const Worn_Tape Tapes[] = {
    {"one head reads no sound at first", In(0, 8, One_Head_Lose), 0, 8, "CH1: "},
    {"no sound at first", In(0, 3, Codes_16), 0, 3, "CH1: no valid DIF, CH2"},
    {"no sound at all", In_All(Codes_16), 0, Frames_Count, "CH1: no valid DIF, CH2"},
    {"no sound and no source packs at all", In_All(Sound_Lose_16), 0, Frames_Count, "CH1: no valid DIF, CH2"},
    {"no source packs", Both(In_All(Aaux_Lose), In(8, 12, Codes_16)), 8, 12, "CH1: no valid DIF, CH2"},
    {"all say that nothing was recorded", In(8, 12, Leave_Out_All), 8, 12, "CH1: no valid DIF, CH2"},
    {"they say so at the end", In(15, 20, Leave_Out_All), 15, 20, "CH1: no valid DIF, CH2"},
    {"source packs of ones", In(8, 12, Codes_With_Packs_Of_Ones), 8, 12, "CH1: no valid DIF, CH2"},
    {"16 bits behind 12", Both(In(0, 8, Form_12), In(8, 12, Sound_Lose_16)), 8, 12, "CH1: no valid DIF, CH2"},
    {"12 bits behind 16", Both(In(12, 20, Form_12), In(8, 12, Sound_Lose_12)), 8, 12, "CH1: no valid DIF, CH2"},
    {"a quantization that doesn't exist", Both(In(7, 8, Quantization_Spoil), In(8, 12, Sound_Lose_16)), 8, 12,
        "CH1: no valid DIF, CH2"},
    {"concealed at first, without VAUX",
        In(0, 3,
            [](Dv_Frame& Frame) {
                Frame.Vaux_Lose();
                Frame.Video_Conceal(9999, 0xA);
            }),
        0, 3, "100.00%"},
    {"concealed, without VAUX", In_All([](Dv_Frame& Frame) {
         Frame.Vaux_Lose();
         Frame.Video_Conceal(9999, 0xA);
     }),
        0, Frames_Count, "100.00%"},
    {"a group of blocks twice", In(8, 9, Repeat(402, 6)), 8, 9, "6 NULL DIFs"},
    {"the first group twice", In(8, 9, Repeat(0, 6)), 8, 9, "6 NULL DIFs"},
    {"a sequence twice", In(8, 9, Repeat(600, 150)), 8, 9, "150 NULL DIFs"},
    {"the first sequence twice", In(0, 1, Repeat(0, 150)), 0, 1, "150 NULL DIFs"},

    {"first VAUX source pack damaged", Both(In(0, 1, First_Vaux_Pack_Spoil), Conceal)},
    {"VAUX source packs of ones", Both(In(8, 11, [](Dv_Frame& Frame) { Vaux_Source_Write(Frame, 0xFF); }), Conceal)},
    {"VAUX source packs of zeros", Both(In(8, 11, [](Dv_Frame& Frame) { Vaux_Source_Write(Frame, 0); }), Conceal)},
    {"they begin with zeros", Both(In(0, 3, [](Dv_Frame& Frame) { Vaux_Source_Write(Frame, 0); }), Conceal)},
    {"a blank beginning", Both(In(0, 8, &Dv_Frame::Vaux_Lose), Conceal)},
    {"nothing was ever recorded", Both(In_All(Leave_Out_All), Conceal)},
    {"12 bits without sound between 48 kHz", Both(In(5, 12, Form_12), Both(In(5, 12, Leave_Out_All), Conceal))},
    {"an empty second pair", Both(In_All(Leave_Out_Second_Pair), Conceal)},
    {"an empty second pair, some source packs lost",
        Both(In_All(Leave_Out_Second_Pair), Both(In(0, 2, Aaux_Lose), Conceal))},
    {"an empty second pair between 48 kHz", Both(In(5, 12, Leave_Out_Second_Pair), Conceal)},
    {"48 kHz between empty second pairs",
        Both(In(0, 5, Leave_Out_Second_Pair), Both(In(12, 20, Leave_Out_Second_Pair), Conceal))},
    {"noise", Both(In_All(Noise_Write), Conceal)},
    {"noise without source packs", Both(In_All(Noise_Write), Both(In_All(Aaux_Lose), Conceal))},
};

std::vector<std::string> Lines(const std::string& Text)
{
    std::vector<std::string> Found;
    std::istringstream Stream(Text);
    // A line end at the very end adds no empty line, so the number of lines can be compared with
    // the number of frames.
    for (std::string Line; std::getline(Stream, Line);)
        Found.push_back(Line);
    return Found;
}

class Worn_Tapes : public testing::TestWithParam<Dv_Format>
{};

INSTANTIATE_TEST_SUITE_P(All, Worn_Tapes,
    testing::Values(Dv_Format{.Is_50 = true}, Dv_Format{.Is_50 = false}, Dv_Format{.Is_50 = true, .Dif_Channels = 2},
        Dv_Format{.Is_50 = false, .Dif_Channels = 2}),
    [](const auto& Info) {
        // The names must differ from each other and may hold only letters, digits and underscores.
        // One DIF channel is named 25 and two are named 50, which gives Pal_25, Ntsc_25, Pal_50
        // and Ntsc_50.
        return std::string(Info.param.Is_50 ? "Pal_" : "Ntsc_") + (Info.param.Dif_Channels == 2 ? "50" : "25");
    });
}

TEST_P(Worn_Tapes, Show_Their_Faults_And_No_Others)
{
    // The clean stream is the reference for every tape below.
    const auto Sound = Lines(Dv_Analysis<File_DvDif>(Dv_Stream_Make(GetParam(), Frames_Count)).Events);
    ASSERT_EQ(Sound.size(), Frames_Count);
    for (const auto& Tape : Tapes)
    {
        SCOPED_TRACE(Tape.Name);
        const auto Found = Lines(Dv_Analysis<File_DvDif>(Dv_Stream_Make(GetParam(), Frames_Count, Tape.Change)).Events);
        // The loop below indexes both lists by frame, so a wrong number of lines has to end the
        // test here.
        ASSERT_EQ(Found.size(), Frames_Count);
        // In the faulty range the text may stand anywhere in the line. Elsewhere only the part
        // before the first tab is compared with the clean stream; without a tab, find returns npos
        // and the whole line is taken.
        for (size_t Frame = 0; Frame < Frames_Count; Frame++)
            if (Frame >= Tape.First && Frame < Tape.End)
                EXPECT_NE(Found[Frame].find(Tape.Fault), std::string::npos) << Frame << ": " << Found[Frame];
            else
                EXPECT_EQ(
                    Found[Frame].substr(0, Found[Frame].find('\t')), Sound[Frame].substr(0, Sound[Frame].find('\t')))
                    << Frame;
    }
}

/// Marks tell where it begins, or the clock of the camera alone: the timecode runs on. The frame before it is worn.
TEST_P(Worn_Tapes, May_Have_A_Recording_Without_Sound)
{
    for (const bool Is_Marked : {true, false})
    {
        Dv_Format Format = GetParam();
        Format.Recording = true;
        std::string Stream;
        // Three recordings of seven frames each, the middle one silent.
        for (const bool Is_Silent : {false, true, false})
        {
            Stream += Dv_Stream_Make(Format, 7, [=](size_t Number, Dv_Frame& Frame) {
                if (Is_Silent)
                    Leave_Out_All(Frame);
                else if (Number == 6)
                {
                    Frame.Vaux_Lose();
                    Aaux_Lose(Frame);
                }
                // With marks, the first frame of each recording gets one; without them, no frame
                // does.
                Frame.Recording_Mark(Is_Marked && !Number, false);
            });
            // Goes on where the last recording ended: 7 and then 14 frames are added, with no
            // carry into seconds.
            Format.Timecode.Frames += 7;
            // Adds a minute only in the pass without marks, where this jump is the one sign of a
            // new recording.
            Format.Recorded.Minutes += !Is_Marked;
        }
        const auto Fields = Dv_Analysis<File_DvDif>(Stream).Fields;
        EXPECT_EQ(Fields.find("audio error code"), std::string::npos) << Is_Marked << Fields;
    }
}

/// The first frames of a recording in another system lost what tells it, and a sequence each.
TEST_P(Worn_Tapes, Go_On_In_Another_System)
{
    Dv_Format Other = GetParam();
    Other.Is_50 = !Other.Is_50;
    const auto Spoil = In(0, 3, [](Dv_Frame& Frame) {
        Frame.Vaux_Lose();
        // Takes out the fourth sequence, so the frame is really shorter: 12 sequences become 11,
        // or 10 become 9. Its size no longer tells the system either.
        Frame.Bytes.erase(3 * Sequence_Size, Sequence_Size);
    });
    const auto Found =
        Lines(Dv_Analysis<File_DvDif>(Dv_Stream_Make(Other, 8) + Dv_Stream_Make(GetParam(), 8, Spoil)).Events);
    ASSERT_EQ(Found.size(), 16);
    // Frames 0 to 7 are in the other system; 8 to 10 are the three spoilt ones and each lacks the
    // 150 blocks of one sequence.
    for (size_t Frame = 0; Frame < Found.size(); Frame++)
        EXPECT_EQ(Found[Frame].find("150 NULL DIFs") != std::string::npos, Frame >= 8 && Frame < 11) << Found[Frame];
}

// ---- What the tape is said to be

namespace
{
constexpr size_t Described_Frames = 50;
constexpr size_t All_Blocks = SIZE_MAX;

/// The payload of each pack of that type, in the first blocks of the section.
Change Packs_Change(int Section, uint8_t Type, size_t Blocks, const std::function<void(uint8_t*)>& Write)
{
    return [=](Dv_Frame& Frame) {
        // Counts blocks, not packs, and starts afresh for each frame. The scan tries every byte as
        // a type, because packs lie 5 bytes apart in VAUX but 8 apart in the subcode; the last
        // start is byte 75, whose payload ends with the block.
        size_t Left = Blocks;
        Frame.Blocks_Each(Section, [&](uint8_t* Block) {
            for (size_t Pos = 3; Pos + 5 <= Dv_Frame::Block_Size && Left; Pos++)
                if (Block[Pos] == Type)
                    Write(&Block[Pos + 1]);
            // Goes down for a block without a match too, and stops at 0 instead of wrapping round.
            Left -= Left > 0;
        });
    };
}

void Ones_Write(uint8_t* Payload)
{
    std::fill_n(Payload, 4, uint8_t{0xFF});
}

void Headers_Lose(Dv_Frame& Frame)
{
    Frame.Blocks_Each(0, [](uint8_t* Block) { std::fill_n(Block + 3, 5, uint8_t{0xFF}); });
}

void Subcode_Lose(Dv_Frame& Frame)
{
    Frame.Blocks_Each(1, [](uint8_t* Block) { std::fill(Block + 3, Block + Dv_Frame::Block_Size, uint8_t{0xFF}); });
}

void Packs_Lose(Dv_Frame& Frame)
{
    Frame.Vaux_Lose();
    Aaux_Lose(Frame);
    Subcode_Lose(Frame);
}

void Wide_Write(Dv_Frame& Frame)
{
    Packs_Change(2, 0x61, All_Blocks, [](uint8_t* Payload) { Payload[1] |= 2; })(Frame);
}

void Older_Recording(Dv_Frame& Frame)
{
    // Has to come first, as it replaces the whole frame, size included. Each one is made as frame
    // 0, so its timecode doesn't run on.
    Frame = Dv_Frame({.Is_50 = false, .Recording = true}, 0);
    Form_12(Frame);
    Wide_Write(Frame);
}

/// Nothing was recorded there: the player has a form of its own.
void Blank(Dv_Frame& Frame)
{
    Frame = Dv_Frame({}, 0);
    Subcode_Lose(Frame);
    Form_12(Frame);
    Leave_Out_All(Frame);
    Wide_Write(Frame);
}

/// In the place of a date: a control code, and a letter.
void Captions_Add(size_t Number, Dv_Frame& Frame)
{
    if (Number >= 45)
        Packs_Change(2, 0x62, All_Blocks, [=](uint8_t* Payload) {
            // Starts one byte before the payload, so that the type 0x62 itself becomes 0x65.
            // Frames 45, 47 and 49 get the first string, 46 and 48 the second.
            std::copy_n(Number % 2 ? "\x65\x94\x2C\x80\x80" : "\x65\xC1\x80\x80\x80", 5, Payload - 1);
        })(Frame);
}

struct Tape_Beginning
{
    const char* Name;
    Dv_Frame_Change Change;
    bool Is_Told_At_Once = true; ///< the first frames are enough to describe the tape
    // Takes the place of each "=36000000\n" in the clean description, which is 10 hours in
    // milliseconds. Where the first four frames lose all packs, it starts 4 * 40 ms later, at
    // 36000160.
    const char* Start = "=36000000\n";
    const char* Text = "";
};

// Not a plain majority: the blank frames of the short recording are 40 of 50, and the tape without
// VAUX packs has them in its last five frames alone, yet the description must stay that of the
// clean tape.
const Tape_Beginning Beginnings[] = {
    {"a lost sound source pack", In(0, 1, Packs_Change(3, 0x50, 5, [](uint8_t* Payload) { Payload[-1] = 0xFF; }))},
    {"one of ones", In(0, 1, Packs_Change(3, 0x50, 5, Ones_Write))},
    {"a timecode without hours", In(0, 1, Packs_Change(1, 0x13, 1, [](uint8_t* Payload) { Payload[3] = 0xFF; }))},
    {"one that is no number", In(0, 1, Packs_Change(1, 0x13, 1, [](uint8_t* Payload) { Payload[2] = 0x9C; }))},
    {"one control pack of ones", In(3, 4, Packs_Change(2, 0x61, All_Blocks, Ones_Write))},
    {"headers of ones", In(0, 4, Headers_Lose)},
    {"no VAUX packs", In(0, 45, &Dv_Frame::Vaux_Lose)},
    {"no packs at all", In(0, 4, Packs_Lose), false, "=36000160\n"},
    {"an older recording of another system", In(0, 4, Older_Recording), false},
    {"captions that begin late", Captions_Add, false, "=36000000\n", "Text 0 Format=EIA-608\n"},
    {"a short recording on a long tape", In(10, Described_Frames, Blank)},
    {"a letterboxed picture", In(0, 50, Packs_Change(2, 0x61, All_Blocks, [](uint8_t* Payload) { Payload[1] |= 1; }))},
};

/// What the packs tell.
std::string Description_Of(const std::string& Fields)
{
    std::istringstream Lines(Fields);
    std::string Found;
    // The space before and the "=" behind a name keep it from matching inside a longer one: "
    // FrameCount=" isn't found in a line with " FrameCount_Speed=".
    for (std::string Line; std::getline(Lines, Line);)
        for (const char* Name : {" Recorded_Date=", "Video 0 Format_Commercial=", " Width=", " Height=", " Standard=",
                 " FrameRate=", " FrameCount=", " FrameCount_Speed=", " ScanType=", " DisplayAspectRatio=",
                 " Colorimetry=", " Delay=", " SamplingRate=", " Resolution=", "Text 0 Format="})
            if (Line.find(Name) != std::string::npos)
                Found += Line + "\n";
    return Found;
}

template<class Parser_Type>
void Beginnings_Expect_Outvoted(const std::function<std::string(const Dv_Frame_Change&)>& File_Make)
{
    for (const char16_t* const Frames_On : {u"0", u"1"})
    {
        const auto Description = [&](const Dv_Frame_Change& Spoil) {
            return Description_Of(Dv_Analysis<Parser_Type>(File_Make(Spoil), {65536}, Frames_On).Fields);
        };
        const std::string Sound = Description({});
        for (const Tape_Beginning& Tape : Beginnings)
        {
            // With "0" the tapes that need more than their first frames are left out.
            if (!Tape.Is_Told_At_Once && *Frames_On == u'0')
                continue;
            std::string Expected = Sound + Tape.Text;
            // The 10 is the length of the searched text with its line end. Pos++ steps past the
            // "=" just handled; without it, a Start equal to the searched text would be found
            // again forever.
            for (size_t Pos = 0; (Pos = Expected.find("=36000000\n", Pos)) != std::string::npos; Pos++)
                Expected.replace(Pos, 10, Tape.Start);
            EXPECT_EQ(Description(Tape.Change), Expected)
                << Tape.Name << (*Frames_On == u'0' ? ", described only" : "");
        }
    }
}
}

TEST(Tape_Beginnings, Are_Outvoted_By_The_Other_Frames)
{
    const auto Tape_Make = [](const Dv_Frame_Change& Spoil) {
        return Dv_Stream_Make({.Recording = true}, Described_Frames, Spoil);
    };
    Beginnings_Expect_Outvoted<File_DvDif>(Tape_Make);
    Beginnings_Expect_Outvoted<File_Mpeg4>([](const Dv_Frame_Change& Spoil) {
        std::vector<std::string> Frames;
        // Run for its callback alone: the frames are collected one by one, as an older recording
        // makes some of them another size and the joined stream couldn't be cut evenly.
        Dv_Stream_Make({.Recording = true}, Described_Frames, [&](size_t Number, Dv_Frame& Frame) {
            // The clean tape comes with an empty change, which can't be called.
            if (Spoil)
                Spoil(Number, Frame);
            Frames.push_back(Frame.Bytes);
        });
        return Mov_File(Frames).Bytes(Mov_File::Layout::Header_Last);
    });

    // So do the times of ranges.
    const auto Second = Dv_Stream_Make({.Recording = true, .Timecode = {12, 0, 0, 0, false}}, 5);
    // 50 frames at 25 per second put the second recording at 00:00:02.000, although the first four
    // are of the other system.
    const auto Fields = Dv_Analysis<File_DvDif>(Tape_Make(In(0, 4, Older_Recording)) + Second).Fields;
    EXPECT_NE(Fields.find("&00:00:02.000\t12:00:00:00"), std::string::npos) << Fields;
}

TEST(Tape_Date, Stands_In_Any_Pack_Of_The_Subcode)
{
    for (size_t Date = 0; Date < 6; Date++)
    {
        const auto Stream = Dv_Stream_Make({}, 5, [=](size_t, Dv_Frame& Frame) {
            Frame.Blocks_Each(1, [=](uint8_t* Block) {
                std::copy_n("\x62\xFF\xD7\xE5\x24", 5, Block + 6 + 8 * Date);
                // The time goes into the next place, and for the last date (5) into place 0, so it
                // also comes before its date once.
                std::copy_n("\x63\xFF\x80\xB0\xD4", 5, Block + 6 + 8 * ((Date + 1) % 6));
            });
        });
        const auto Fields = Dv_Analysis<File_DvDif>(Stream).Fields;
        EXPECT_NE(Fields.find(" Recorded_Date=2024-05-17 14:30:00\n"), std::string::npos) << Date << Fields;
    }
}
