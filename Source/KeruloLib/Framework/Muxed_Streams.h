#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

// Streams that were found within the data of a Video stream: the audio of DV, captions.

/// How they name the Video stream.
Text_String Muxed_Text(size_t Video_Pos);

/// Adds them from the parser of that Video stream, and the date that it found.
void Muxed_Streams_Merge(File__Analyze& Container, File__Analyze& Parser, size_t Video_Pos);

/// Adds the date alone.
void Recorded_Date_Merge(File__Analyze& Container, const File__Analyze& Parser);

/// Says where the stream was found, and gives it what it shares with the Video stream.
void Muxed_Stream_Describe(File__Analyze& Parser, Stream_Place Place, size_t Video_Pos);
