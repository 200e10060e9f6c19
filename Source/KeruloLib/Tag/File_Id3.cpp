/*
 * Reads the fixed layout of 128 bytes in one pass and sets the fields from its parts. It waits
 * until all the bytes are there, so the reads after that need no checks of their own.
 */
#include "KeruloLib/Tag/File_Id3.h"

void File_Id3::Buffer_Parse()
{
    if (Span_Left() < 128)
    {
        Span_Wait_More();
        return;
    }
    const auto Text_Read = [this](size_t Size) { return Buffer_Read_Text_Local(Size).Right_Strip(u' '); };
    Buffer_Skip_Bytes(3); // "TAG"
    const auto Title = Text_Read(30);
    const auto Artist = Text_Read(30);
    const auto Album = Text_Read(30);
    const auto Year = Text_Read(4);
    // Byte 3 + 3 * 30 + 4 + 28 = 125 of the tag. Must be taken before the comment is read, which
    // moves Span_Offset.
    const uint8_t* const Comment_End = Buffer_Data + Buffer_Cursor + Span_Offset + 28;
    const auto Comment = Text_Read(30);
    const auto Genre = Buffer_Read_Int8();

    Parse_Accept();
    Stream_Field_Set(General_Album, Album);
    Stream_Field_Set(General_Track, Title);
    Stream_Field_Set(General_Performer, Artist);
    Stream_Field_Set(General_Comment, Comment);
    Stream_Field_Set(General_Recorded_Date, Year);
    if (Genre != 0 && Genre != 255)
        Stream_Field_Set(General_Genre, Genre);
    // ID3v1.1 has the track's number at the end of the comment, after a zero.
    if (Comment_End[0] == 0 && Comment_End[1] != 0)
        Stream_Field_Set(General_Track_Position, Comment_End[1]);
    Parse_Finish();
}
