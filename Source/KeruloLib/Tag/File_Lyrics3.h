#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Lyrics3 tags, version 1: words between "LYRICSBEGIN" and "LYRICSEND". Only says that they are there. Whoever opens
/// the parser gives it the tag's end as the end of the input.
class File_Lyrics3 final : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};

/// Lyrics3 tags, version 2: fields with a name of three letters and a size of five digits.
class File_Lyrics3v2 final : public File__Analyze
{
protected:
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
};
