#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

// Subtitles that only come within containers.

/// Subpictures of DVDs: whoever feeds them knows what they are.
class File_Rle : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};

/// Presentation graphics of Blu-ray discs.
class File_Pgs : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};

/// Kate overlays of Ogg files: the first packet.
class File_Kate : public File__Analyze
{
protected:
    void Span_Data_Read() override;
};

/// CMML annotations of Ogg files: a packet that identifies them, the head, then the clips.
class File_Cmml : public File__Analyze
{
protected:
    void Span_Data_Read() override;
};
