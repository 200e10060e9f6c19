#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// A block of Vorbis comments, as FLAC files and the streams of Ogg files carry it: the encoder's name, then texts of
/// the form KEY=value. Whoever opens the parser says first what the block describes, feeds it whole, and finishes it.
class File_VorbisCom final : public File__Analyze
{
public:
    Stream_Kind Kind_Track = Stream_Kind::Audio;    ///< the stream itself: gets the encoder, the gain and the language
    Stream_Kind Kind_Counts = Stream_Kind::General; ///< gets the numbers that may belong to one stream or to the file
    Stream_Kind Kind_Tags = Stream_Kind::General;   ///< gets the title, the performer and the like

protected:
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    void Encoder_Set(const Text_String& Vendor);
    void Comment_Set(const Text_String& Name, const Text_String& Value);
    bool Comment_Known(const Text_String& Key, const Text_String& Value);
    void Language_Set(const Text_String& Value);
    void Channel_Mask_Set(const Text_String& Value);
    void Cover_Set(const Text_String& Key, const Text_String& Value);
    void Chapter_Set(const Text_String& Key, const Text_String& Value);

    uint32_t Comments_Left = 0;
    Text_String Chapter_Time; ///< for the name that follows
};
