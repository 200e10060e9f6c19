#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <set>

/// Information files of DVD-Video (.IFO and their copies, .BUP): that of the disc and those of its title sets.
///
/// The first sector describes the streams. Of the tables behind it only the program chains of the titles are read,
/// which tell the streams' numbers.
class File_Dvdv final : public File__Analyze
{
protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    void Streams_Read(size_t Subpictures);
    void Video_Read();
    void Audio_Read();
    void Subpicture_Read();
    Text_String Language_Read();
    void Program_Chain_Read();
    void Number_Set(Stream_Place Place, uint32_t Number);

    bool Is_Wide = false; ///< the picture: each shape has its own numbers of the subtitles
};
