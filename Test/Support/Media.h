#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>

#include <unistd.h>

inline std::string File_Read(const std::filesystem::path& Path)
{
    std::ostringstream Content;
    Content << std::ifstream(Path, std::ios::binary).rdbuf();
    return Content.str();
}

/// A media file made by ffmpeg from its arguments (all but the output's name). It is made once and shared by every
/// test that asks for the same, so tests only read it:
///
///     Media_Make("-f lavfi -i testsrc2=size=720x576:rate=25 -f lavfi -i sine -t 1 -target pal-dv", "dv")
inline std::filesystem::path Media_Make(const std::string& Arguments, const std::string& Extension)
{
    namespace fs = std::filesystem;

    const fs::path Folder = fs::path(testing::TempDir()) / ("Vorlisk_Media_" + std::to_string(getuid()));
    fs::create_directories(Folder);
    const std::string Name = std::to_string(std::hash<std::string>()(Arguments));
    const fs::path File = Folder / (Name + "." + Extension);
    if (fs::exists(File))
        return File;

    // Tests run side by side: each makes its own, the last one stays.
    const fs::path Unfinished = Folder / (Name + "_" + std::to_string(getpid()) + "." + Extension);
    const std::string Command = "ffmpeg -nostdin -v error -y " + Arguments + " '" + Unfinished.native() + "'";
    if (std::system(Command.c_str()) != 0)
        throw std::runtime_error("This failed: " + Command);
    fs::rename(Unfinished, File);
    return File;
}

/// The bytes of such a file.
inline std::string Media_Read(const std::string& Arguments, const std::string& Extension)
{
    return File_Read(Media_Make(Arguments, Extension));
}

/// One second of PAL DV.
inline std::filesystem::path Media_Dv_Make()
{
    return Media_Make("-f lavfi -i testsrc2=size=720x576:rate=25 -f lavfi -i sine -t 1 -target pal-dv", "dv");
}

/// Raw DV as an input of ffmpeg, which from version 6 on must be told the rate of the frames that it copies.
inline std::string Dv_Input(const std::filesystem::path& File, bool Is_Pal = true)
{
    return std::string("-r ") + (Is_Pal ? "25" : "30000/1001") + " -i '" + File.native() + "' ";
}
