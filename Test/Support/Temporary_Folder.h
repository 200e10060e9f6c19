/*
 * Gives a test a folder that is made with it and removed with all content when it ends. File_Make
 * also hands each content to Seed_Keep, so inputs of tests can become seeds of the fuzzer.
 */
#pragma once

#include "Support/Seed_Keep.h"
#include "TobalLib/Platform/Platform.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

/// A folder of a test's own, gone with the test.
class Temporary_Folder
{
public:
    Temporary_Folder()
    {
        // mkdtemp writes the name it found over the X's, so the string must be modifiable.
        std::string Pattern = testing::TempDir() + "Vorlisk_XXXXXX";
        Root = std::filesystem::canonical(mkdtemp(Pattern.data()));
    }
    ~Temporary_Folder() { std::filesystem::remove_all(Root); }
    // A copy would remove the same folder a second time, and too early for the other.
    Temporary_Folder(const Temporary_Folder&) = delete;
    Temporary_Folder& operator=(const Temporary_Folder&) = delete;

    Text_String File_Make(const std::string& Name, std::string_view Content = "x") const
    {
        std::filesystem::create_directories((Root / Name).parent_path());
        std::ofstream(Root / Name, std::ios::binary) << Content;
        Seed_Keep(Content);
        return Path(Name);
    }
    Text_String Path(const std::string& Name = "") const { return Platform::Name_From_Native((Root / Name).native()); }

    std::filesystem::path Root;
};
