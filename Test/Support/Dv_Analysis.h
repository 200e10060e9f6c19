/*
 * Runs a parser over a whole input within the constructor and keeps what it reports as text. While
 * Feed runs, the parser's frame events reach Receive, which finds the object again through the
 * address given as user handler. Frames_Lost_Expect_Told repeats this on spoiled containers and
 * counts frames by the lines of Events. The last two functions make a list of frames and join one
 * into a stream.
 */
#pragma once

#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Dv_Frames.h"

#include <algorithm>
#include <sstream>

/// What the analysis of a DV stream, or of a container of one, tells its host: the frame events, a line each, and the
/// fields.
template<class Parser_Type>
class Dv_Analysis
{
public:
    explicit Dv_Analysis(std::string_view Input, Feed_Way Way = {65536}, const char16_t* Frames_On = u"1",
        const char16_t* Parse_Speed = u"1")
    {
        Library_Settings::Get().Setting_Apply(u"ParseSpeed", Parse_Speed);
        Settings.Setting_Apply(u"File_DvDif_Analysis", Frames_On);
        // The addresses of Receive and of this object travel as numbers in the text, so the object
        // must stay where it is until Feed has returned.
        Settings.Setting_Apply(u"File_Event_CallBackFunction",
            u"CallBack=memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(&Receive)) +
                u";UserHandler=memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(this)));
        Parser.Stream_Tables_Attach(&Settings);
        Fields = Feed(Parser, Input, Way);
    }

    std::string Events;
    std::string Fields;
    Parser_Type Parser;

private:
    /// Level, timecode, recording second, arbitrary bits, comments.
    static void Receive(const void* Record, uint64_t Size, uint64_t User_Handler)
    {
        const auto& Event = *static_cast<const Event_DvDif_Frame*>(Record);
        if (Size != sizeof(Event) || Event.Code != Event_DvDif_Frame_Code)
            return;
        const auto Mark = [](bool Is_Set, const char* Text) { return Is_Set ? Text : ""; };
        std::ostringstream Line;
        // Level 0, timecode second 3 and frame 12, recording second 3 on day 17 and arbitrary bits
        // 4, with no marks set, give "0 3:12 3d 4". Day 17 is the one that Dv_Frame writes.
        Line << static_cast<int>(Event.Level) << " " << Event.Timecode.Seconds
             << (Event.Timecode.Drop_Frame ? ";" : ":") << Event.Timecode.Frames << Mark(Event.Timecode.Repeated, "R")
             << Mark(Event.Timecode.Not_Consecutive, "N") << " " << Event.RecDateTime.Seconds
             << Mark(Event.RecFramesDate.Day == 17, "d") << Mark(Event.RecDateTime.Not_Consecutive, "N")
             << Mark(Event.RecDateTime.Start, "S") << Mark(Event.RecDateTime.End, "E") << " ";
        if (Event.Arb.Present)
            Line << int{Event.Arb.Value} << Mark(Event.Arb.Repeated, "R") << Mark(Event.Arb.Not_Consecutive, "N");
        else
            Line << "-";
        if (Event.Comment)
            Line << " " << Event.Comment;
        reinterpret_cast<Dv_Analysis*>(User_Handler)->Events += Line.str() + "\n";
    }

    Analysis_Settings Settings;
};

/// Spoils one byte after the other of a container, outside its frames: each time every frame is there, or the number of
/// frames that the container should hold shows that some are missing, or no frame is found at all.
template<class Parser_Type>
void Frames_Lost_Expect_Told(const std::string& File, const std::vector<std::string>& Frames, size_t Step)
{
    // Each search begins where the last frame was found, which keeps the offsets in order for
    // upper_bound. Every frame must occur in File.
    std::vector<size_t> Begins;
    for (const auto& Frame : Frames)
        Begins.push_back(File.find(Frame, Begins.empty() ? 0 : Begins.back()));
    const auto Is_Within_Frame = [&](size_t Offset) {
        // Next[-1] is the last frame that begins at or before Offset. All frames are taken to be
        // as long as the first.
        const auto Next = std::ranges::upper_bound(Begins, Offset);
        return Next != Begins.begin() && Offset < Next[-1] + Frames.front().size();
    };
    const auto Field = [](const std::string& Fields, const std::string& Name) {
        const auto Begin = Fields.find("Video 0 " + Name + "=");
        // 9 is the length of "Video 0 " and "=" together, so the value of FrameCount starts 19
        // characters on.
        const auto Value = Begin + 9 + Name.size();
        return Begin == std::string::npos ? "" : Fields.substr(Value, Fields.find('\n', Value) - Value);
    };
    for (size_t Offset = 0; Offset < File.size(); Offset++)
    {
        // Sound from Avi_File consists of 0x55 and is passed over, as is any other byte of that
        // value. Step must not be 0.
        if (Is_Within_Frame(Offset) || File[Offset] == '\x55' || Offset % Step)
            continue;
        for (const int Change : {0x01, 0x80})
        {
            auto Spoiled = File;
            Spoiled[Offset] = static_cast<char>(Spoiled[Offset] ^ Change);
            const Dv_Analysis<Parser_Type> Found(Spoiled);
            const auto Count = static_cast<size_t>(std::ranges::count(Found.Events, '\n'));
            if (!Count || Count >= Frames.size())
                continue;
            // With 10 events for 12 frames the two fields have to differ. If both are absent they
            // compare equal, and the test fails.
            EXPECT_NE(Field(Found.Fields, "FrameCount"), Field(Found.Fields, "FrameCount_Speed"))
                << "byte " << Offset << " changed by " << Change << ", " << Count << " frames";
        }
    }
}

/// The frames of a bad transfer; number 8 was dropped.
inline std::vector<std::string> Dv_Frames_Spoiled(size_t Count)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, Count, [&](size_t Number, Dv_Frame& Frame) {
        if (Number == 2)
            Frame.Video_Conceal(200, 0xA);
        if (Number == 4)
            Frame.Audio_Lose(3, 2);
        if (Number == 6)
            Frame.Blocks_Clear(500, 20);
        // A Count of 10 gives 9 strings: frame 9 directly follows frame 7, with no empty entry
        // between them.
        if (Number != 8)
            Frames.push_back(Frame.Bytes);
    });
    return Frames;
}

inline std::string Dv_Frames_Join(const std::vector<std::string>& Frames)
{
    std::string Stream;
    for (const auto& Frame : Frames)
        Stream += Frame;
    return Stream;
}
