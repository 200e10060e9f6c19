/*
 * Feeds the finder with what the blocks of whole frames would say and checks which system it
 * settles on. For each sequence it gets an ID, a header and, unless the packs are lost, a source
 * pack; the end of the frame follows. One finder lives through all the steps of a case, so earlier
 * frames weigh on later answers.
 */
#include "KeruloLib/Dv/DvDif_System_Finder.h"

#include <gtest/gtest.h>

#include <vector>

namespace
{
/// What the blocks of some frames say.
struct Frames
{
    size_t Count;
    bool Headers_Say_50;
    int Packs_Say; ///< system bit and signal type; -1 when there are none
    size_t Sequences;
    uint8_t Dif_Channels = 1;
};

constexpr int Lost = -1;
constexpr int Ntsc = 0x00;
constexpr int Pal = 0x20;
constexpr int Ntsc_50 = 0x04;
constexpr int Pal_50 = 0x24;
// All six bits set, a signal that does not exist; three such frames must not change the system.
constexpr int Ones = 0x3F;

void Frame_Add(DvDif_System_Finder& Finder, const Frames& Frame)
{
    for (uint8_t Channel = 0; Channel < Frame.Dif_Channels; Channel++)
        for (size_t Sequence = 0; Sequence < Frame.Sequences; Sequence++)
        {
            // Sequence 11 of the second channel gives 0xB0 | 0x08 | 0x07 = 0xBF.
            Finder.Id_Add(static_cast<uint8_t>(Sequence << 4 | Channel << 3 | 0x07));
            Finder.Header_Add(Frame.Headers_Say_50);
            // The four bytes behind the pack's own ID; the third one has the system bit and the
            // signal type. Lost would turn into 0xFF here, but such a payload is not handed over.
            const uint8_t Payload[] = {0xFF, 0xFF, static_cast<uint8_t>(Frame.Packs_Say), 0xFF};
            if (Frame.Packs_Say != Lost)
                Finder.Source_Pack_Add(Payload);
        }
    Finder.Frame_End();
}
}

TEST(DvDif_System_Finder, Frames_Vote)
{
    const struct
    {
        const char* Name;
        std::vector<Frames> Tape;
        // Sequences times 150 blocks times channels: 12 sequences make 1800, and two channels of
        // them 3600. There is one number for each step of the tape.
        std::vector<size_t> Blocks; ///< that a frame of the system has, behind each of these
    } Cases[] = {
        {"one system", {{1, true, Pal, 12}, {1, true, Pal_50, 12, 2}}, {1800, 3600}},
        {"another one", {{2, false, Ntsc, 10}, {1, true, Pal, 12}, {1, false, Ntsc_50, 10, 2}}, {1500, 1800, 3000}},
        {"never told", {{2, false, Lost, 10}, {1, true, Lost, 12}}, {1500, 1800}},
        {"no such signal", {{1, false, Ntsc, 10}, {3, false, Ones, 10}}, {1500, 1500}},
        {"packs of zeros", {{1, true, Pal, 12}, {3, true, Ntsc, 12}}, {1800, 1800}},
        {"and of two channels", {{1, true, Pal_50, 12, 2}, {3, true, Ntsc, 12, 2}}, {3600, 3600}},
        {"from the beginning", {{1, false, Ntsc, 10, 2}, {1, false, Ntsc_50, 10, 2}}, {3000, 3000}},
        {"only the headers tell", {{1, false, Ntsc, 10}, {1, true, Lost, 11}, {1, false, Lost, 10}},
            {1500, 1800, 1500}},
        {"headers of 525/60 on PAL", {{1, false, Pal, 12}, {1, false, Lost, 12}, {1, false, Pal, 10}},
            {1800, 1800, 1800}},
        {"packs of PAL on 525/60", {{3, false, Pal, 10}}, {1500}},
    };
    for (const auto& Case : Cases)
    {
        DvDif_System_Finder Finder;
        std::vector<size_t> Blocks;
        for (const Frames& Some : Case.Tape)
        {
            for (size_t Frame = 0; Frame < Some.Count; Frame++)
                Frame_Add(Finder, Some);
            // Read after the step's last frame, so a step with three frames shows whether
            // repetition wins the vote.
            Blocks.push_back(Finder->Frame_Blocks());
        }
        EXPECT_EQ(Blocks, Case.Blocks) << Case.Name;
    }
}
