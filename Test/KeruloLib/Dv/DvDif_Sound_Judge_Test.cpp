/*
 * Plays short tapes to the judge and compares its verdicts with what the table expects. A row of
 * the table becomes one record for each character position, the records go to the judge in order,
 * and the verdicts are read back from the same records once all are settled. Only the first
 * channel has error codes; the second one is there as evidence.
 */
#include "KeruloLib/Dv/DvDif_Sound_Judge.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace
{
constexpr const char* Nothing = "        ";

/// A character for each frame; a blank where nothing tells.
struct Tape
{
    const char* Name;
    std::string Timecode;         ///< a letter for each recording
    std::string Packs;            ///< s: sound, n: nothing was recorded
    // Input and expected answer in one: a character that is not blank sets an error code, and the
    // verdicts have to spell the same string again. Its length is also the number of frames, so
    // the other strings need at least as many characters.
    std::string Codes;            ///< x: in place of sound, o: in place of nothing
    std::string Marks = Nothing;  ///< s: the recording starts, e: it ends
    std::string Beside = Nothing; ///< the packs of another channel
    std::string Clock = Nothing;  ///< as the timecode
};

// Rows that differ in one string show what decides. With the packs "nnnnssss" the first four
// frames count as lost when nothing else is known, but as never recorded when the channel beside
// has sound all along.
const Tape Tapes[] = {
    {"lost within a recording", "aaaaaaaa", "ss    ss", "  xxxx  "},
    {"lost at its beginning", "  aaaaaa", "    ssss", "xxxx    "},
    {"lost at its end", "aaaa    ", "ssss    ", "    xxxx"},
    {"lost everywhere", "aaaaaaaa", "        ", "xxxxxxxx"},
    {"nothing recorded", "aaaaaaaa", "nnnnnnnn", "oooooooo"},
    {"nothing recorded, some packs lost", "aaaaaaaa", "  nn  nn", "oooooooo"},
    {"nothing recorded beside sound", "aaaaaaaa", "nnnn  nn", "oooooooo", Nothing, "ssssssss"},
    {"one channel more later on", "aaaaaaaa", "nnnnssss", "oooo    ", Nothing, "ssssssss"},
    {"no such channel", "aaaaaaaa", "        ", "oooooooo", Nothing, "ssssssss"},
    {"damaged packs at the beginning", "aaaaaaaa", "nnnnssss", "xxxx    "},
    {"the same without the clock", "aaaaaaaa", "nnnnssss", "xxxx    ", Nothing, Nothing, "    aaaa"},
    {"damaged packs within a recording", "aaaaaaaa", "ssnnnnss", "  xxxx  "},
    {"damaged packs at the end", "aaaaaaaa", "ssssnnnn", "    xxxx"},
    {"a recording without sound", "aaabbbcc", "sssnnnss", "   ooo  "},
    {"a marked one", "aaaaaaaa", "sssnnnss", "   ooo  ", "   s e  "},
    {"a blank gap", "aaa   bb", "sssnnnss", "   ooo  "},
    {"a worn beginning without sound", "aaa  bbb", "sss  nnn", "   ooooo"},
    {"a worn end before a marked one", "aaa  bbb", "sss  nnn", "   xxooo", "     s  "},
    {"worn between both marks", "aaa  bbb", "sss  nnn", "   ooooo", "  e  s  "},
    {"both without sound", "aaa  bbb", "nnn  nnn", "oooooooo", "     s  "},
    {"a worn beginning with sound", "aaa  bbb", "nnn  sss", "oooxx   "},
    {"the same behind a blank gap", "     bbb", "nnn  sss", "oooxx   "},
    {"worn with a clock behind a blank gap", Nothing, "nnn     ", "oooxxxxx", Nothing, Nothing, "   aaaaa"},
};

DvDif_Frame_Record Frame_Make(const Tape& Told, size_t Number)
{
    DvDif_Frame_Record Frame;
    // The letter becomes the last byte of the time: 'a' is 97, and 97 % 16 gives 1, 'b' gives 2. A
    // time stands still within a recording, so only a change of letter is a jump. A blank gives a
    // record without a time.
    const auto Time_Make = [](char Recording) {
        return Recording == ' '
                   ? DvDif_Time_Record()
                   : DvDif_Time_Record(std::array<uint8_t, 4>{0, 0, 0, static_cast<uint8_t>(Recording % 16)}.data());
    };
    Frame.Timecode = Time_Make(Told.Timecode[Number]);
    Frame.Rec_Time = Time_Make(Told.Clock[Number]);
    Frame.Recording_Starts = Told.Marks[Number] == 's';
    Frame.Recording_Ends = Told.Marks[Number] == 'e';
    DvDif_Audio_Record& Audio = Frame.Audio[0];
    for (const size_t Channel : {0, 1})
    {
        const char Says = (Channel ? Told.Beside : Told.Packs)[Number];
        // Both channels write into the same two masks, each with the bits of its own sequences. A
        // blank sets neither, which is not the same as a pack that says nothing was recorded.
        if (Says != ' ')
            (Says == 's' ? Audio.Promised : Audio.Silent) |= Frame.Audio_Sequences(Channel);
    }
    Audio.Errors[0] = Told.Codes[Number] != ' ';
    return Frame;
}
}

TEST(DvDif_Sound_Judge, Tells_Lost_Sound_From_None)
{
    for (const Tape& Told : Tapes)
    {
        DvDif_Sound_Judge Judge;
        std::vector<DvDif_Frame_Record> Frames;
        // The vector is full before the judge gets the first record, so no later push_back moves a
        // record that it was given.
        for (size_t Number = 0; Number < Told.Codes.size(); Number++)
            Frames.push_back(Frame_Make(Told, Number));
        for (DvDif_Frame_Record& Frame : Frames)
            Judge.Frame_Add(Frame);
        // Frames at the beginning are judged by what comes later, so the verdicts are read only
        // after this call.
        Judge.All_Settle();
        std::string Lost;
        // An unsure frame shows as '?', which no row expects, so a frame left open fails the test.
        for (const DvDif_Frame_Record& Frame : Frames)
            Lost += Frame.Audio_Unsure ? '?' : Frame.Audio_Lost ? 'x' : Frame.Audio[0].Errors[0] ? 'o' : ' ';
        EXPECT_EQ(Lost, Told.Codes) << Told.Name;
    }
}
