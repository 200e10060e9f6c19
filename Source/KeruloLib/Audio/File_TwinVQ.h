/*
 * Declares a chunk parser whose text chunks share Text_Read and differ just in the General field
 * that they hand to it.
 */
#pragma once

#include "KeruloLib/Framework/Element_Table.h"

/// TwinVQ music: a header, and chunks up to the audio data.
class File_TwinVQ : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"TWIN"}); }
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    void Common_Read();
    // Stops at the audio: chunks behind it aren't read.
    void Data_Reached() { Parse_Finish(); }
    void Text_Read(Field_Ref Field);
    void Author_Read() { Text_Read(General_Performer); }
    void Comment_Read() { Text_Read(General_Comment); }
    void Copyright_Read() { Text_Read(General_Copyright); }
    void Title_Read() { Text_Read(General_Title); }

    static const Element_Table<File_TwinVQ> Chunks;
};
