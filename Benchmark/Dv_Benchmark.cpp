/*
 * Measures how fast three parsers work through the same generated frames: as a raw stream, inside
 * AVI and inside QuickTime. Each benchmark builds its whole input before the timed loop, and
 * Analyse then opens, feeds and closes a new parser in every iteration. The parsers report through
 * an event callback, and an iteration that doesn't count exactly Frame_Count frame records marks
 * the run as failed.
 */
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"
#include "Support/Avi_File.h"
#include "Support/Dv_Frames.h"
#include "Support/Mov_File.h"

#include <benchmark/benchmark.h>

// The frame analysis of ten seconds of DV that lies in memory, fed as the driver of files does.

namespace
{
constexpr size_t Frame_Count = 250;
constexpr size_t Block_Size = 0x10000;

std::vector<std::string> Frames_Make()
{
    std::vector<std::string> Frames;
    Dv_Stream_Make(
        {.Recording = true}, Frame_Count, [&Frames](size_t, Dv_Frame& Frame) { Frames.push_back(Frame.Bytes); });
    return Frames;
}

// Tells frame records from others by their size alone. User_Handler is the address of the counter
// in Analyse.
void Frame_Count_Receive(const void*, uint64_t Size, uint64_t User_Handler)
{
    *reinterpret_cast<uint64_t*>(User_Handler) += Size == sizeof(Event_DvDif_Frame);
}

template<class Parser_Type>
void Analyse(benchmark::State& State, const std::string& Input)
{
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    uint64_t Frames = 0;
    Analysis_Settings Settings;
    Settings.Setting_Apply(u"File_DvDif_Analysis", u"1");
    // Settings are text, so both addresses travel as numbers. The counter is a local that outlives
    // each parser of the loop.
    Settings.Setting_Apply(u"File_Event_CallBackFunction",
        u"CallBack=memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(&Frame_Count_Receive)) +
            u";UserHandler=memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(&Frames)));

    for (auto _ : State)
    {
        // The iterations share the counter, so without this the second one would end at 500
        // instead of 250.
        Frames = 0;
        Parser_Type Parser;
        Parser.Stream_Tables_Attach(&Settings);
        Parser.Input_Open(Input.size());
        for (size_t Position = 0; Position < Input.size() && !Parser.Is_Finished(); Position += Block_Size)
            Parser.Input_Feed(
                reinterpret_cast<const uint8_t*>(&Input[Position]), std::min(Block_Size, Input.size() - Position));
        Parser.Input_Close();
        if (Frames != Frame_Count)
            State.SkipWithError("frames are missing");
    }
    State.SetBytesProcessed(static_cast<int64_t>(State.iterations() * Input.size()));
}

void Raw(benchmark::State& State)
{
    Analyse<File_DvDif>(State, Dv_Stream_Make({.Recording = true}, Frame_Count));
}

void Avi(benchmark::State& State)
{
    Analyse<File_Riff>(State, Avi_File(Frames_Make(), {}).Bytes);
}

void QuickTime(benchmark::State& State)
{
    Analyse<File_Mpeg4>(State, Mov_File(Frames_Make()).Bytes(Mov_File::Layout::Header_First));
}

BENCHMARK(Raw);
BENCHMARK(Avi);
BENCHMARK(QuickTime);
}
