#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// DPG files of handheld consoles: a header, a section of MPEG audio and one of MPEG video.
class File_Dpg : public File__Analyze
{
protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Buffer_Parse() override;
    void Streams_Conclude() override;

private:
    struct Section
    {
        Stream_Kind Kind;
        std::u16string_view Parser;
        uint64_t Begin;
        uint64_t End;
    };
    void Section_Add(Stream_Kind Kind, std::u16string_view Parser_Name, uint64_t Begin, uint64_t Size);
    void Section_Begin();
    void Section_Describe();

    std::vector<Section> Sections; ///< the one that is read and those after it
    std::unique_ptr<File__Analyze> Parser;
};
