#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// What is known of a file that holds the media of another one.
struct Media_File
{
    bool Is_Found = false;
    uint64_t Size = 0;
    Text_String Format;
};

/// Where such a file lies whose name is seen from the folder of the analysed one.
Text_String Media_File_Path(const File__Analyze& Parser, const Text_String& Name);

/// Describes a stream by the file that holds its media, seen from the folder of the analysed one, and adds the streams
/// found within it, but for the first sounds that have tracks of their own here. With DV analysis its frames are
/// reported to the host like those of the analysed file.
Media_File Media_File_Merge(File__Analyze& Parser, Analysis_Settings& Host, const Text_String& Name, bool Is_Reachable,
    Stream_Place Place, bool May_Be_Dv, size_t Sounds_Known = 0);
