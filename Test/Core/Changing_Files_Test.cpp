/*
 * Changes a file at a chosen moment of its own analysis and compares what is reported. Reports_Of
 * puts a callback of its own between the library and Analysis_Core, counts the events that pass
 * and runs the change when the count is used up. A file that grows must give the reports of its
 * size at opening; one that is cut must be reported as not fully readable.
 */
#include "Core/Analysis_Core.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

#include <functional>

// Captures are looked at while they run, and files are written anew while they are read.

namespace
{
/// What the window says of a file, when this happens to it behind so many events of its analysis.
std::string Reports_Of(const Text_String& Name, size_t Event = 0, const std::function<void()>& Happen = [] {})
{
    struct Watched
    {
        Analysis_Core Core;
        size_t Events_Left;
        const std::function<void()>& Happen;
    };
    Watched Window = {{}, Event, Happen};
    const auto Receive = +[](const void* Record, uint64_t Size, uint64_t User_Handler) {
        auto& Receiver = *reinterpret_cast<Watched*>(User_Handler);
        // Tested before it is decremented: with 0 the change comes before the first event is
        // passed on, with 4 before the fifth. The counter then wraps to its largest value, so the
        // change doesn't come again.
        if (!Receiver.Events_Left--)
            Receiver.Happen();
        // The event goes on with the address of Core as its handler, since the one that came in is
        // that of Watched.
        Analysis_Core::Event_Receive(Record, Size, reinterpret_cast<uintptr_t>(&Receiver.Core));
    };
    const auto Address = [](auto Pointer) {
        return u"memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(Pointer));
    };
    Window.Core.Verbosity = 1;
    // Must come before Names_Add, so that the events of this file reach Receive. The addresses
    // travel as numbers in text, and Window has to stay where it is until the reports are made.
    Window.Core.List().Setting_Apply(
        u"File_Event_CallBackFunction", u"CallBack=" + Address(Receive) + u";UserHandler=" + Address(&Window));
    Window.Core.List().Names_Add(Name);
    return Window.Core.Summary_Text() + Window.Core.ByFrame_Text() + Window.Core.Xml_Report_Text();
}

/// The name and the content of a tape of 12 frames in each container.
std::vector<std::pair<std::string, std::string>> Tapes_Make()
{
    std::vector<std::pair<std::string, std::string>> Tapes;
    for (const std::string Extension : {"dv", "avi", "mov", "mkv", "mxf", "gxf", "asf"})
        Tapes.emplace_back("tape." + Extension,
            Media_Read("-f lavfi -i testsrc2=size=720x576:rate=25 -f lavfi -i sine=r=48000 -t 0.48 -c:v dvvideo "
                       "-pix_fmt yuv420p -c:a pcm_s16le -ac " +
                           std::string(Extension == "gxf" ? "1" : "2"),
                Extension));
    return Tapes;
}
}

TEST(Changing_Files, Are_Read_As_They_Were_Opened)
{
    constexpr size_t Frame_Size = 144000;
    const Temporary_Folder Folder;
    // The sizes are nothing, a mere beginning, five whole DV frames of 144000 bytes, a part of the
    // sixth, and the sixth without its last 7 bytes. In a container the same sizes fall elsewhere
    // in the frames.
    for (const auto& [Name, Content] : Tapes_Make())
        for (const size_t Size : {size_t{0}, size_t{300}, 5 * Frame_Size, 5 * Frame_Size + 8000, 6 * Frame_Size - 7})
        {
            const auto Expected = Reports_Of(Folder.File_Make(Name, Content.substr(0, Size)));
            for (const size_t Event : {0, 4})
            {
                // Made anew for each event, as Grow has lengthened the file of the round before.
                const auto Path = Folder.File_Make(Name, Content.substr(0, Size));
                const auto Grow = [&] { std::ofstream(Folder.Root / Name, std::ios::app) << Content.substr(Size); };
                EXPECT_EQ(Reports_Of(Path, Event, Grow), Expected)
                    << Name << " of " << Size << " bytes, event " << Event;
            }
        }
}

TEST(Changing_Files, Tell_What_Was_Cut_Off)
{
    const Temporary_Folder Folder;
    for (const auto& [Name, Content] : Tapes_Make())
    {
        const auto Sound = Reports_Of(Folder.File_Make(Name, Content));
        EXPECT_NE(Sound.find("Frame Count: 12\n"), std::string::npos) << Sound;
        EXPECT_EQ(Sound.find("be read"), std::string::npos) << Sound;
        // Event 7 needs at least eight events from each container: with fewer, Cut would not run,
        // and the whole file gives no such message, as checked above.
        for (const size_t Size : {size_t{0}, Content.size() / 2, Content.size() - 1})
            for (const size_t Event : {0, 1, 7})
            {
                const auto Path = Folder.File_Make(Name, Content);
                const auto Cut = [&] { std::filesystem::resize_file(Folder.Root / Name, Size); };
                const auto Found = Reports_Of(Path, Event, Cut);
                EXPECT_NE(Found.find("could not be read"), std::string::npos)
                    << Name << " of " << Size << " bytes, event " << Event << "\n"
                    << Found;
            }
    }
}
