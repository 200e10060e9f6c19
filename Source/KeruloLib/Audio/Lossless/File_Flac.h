#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Tag/File__Tags_Helper.h"

/// FLAC (RFC 9639), in a file of its own or as the track of a container. Reads the metadata blocks before the audio.
class File_Flac final : public File__Tags_Helper
{
public:
    File_Flac();

    bool Ogg_Mapping_Prefix = false; ///< 9 bytes of the mapping to Ogg stand before the signature

protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    static const Element_Table<File_Flac> Blocks;

    void Streaminfo_Read();
    void Vorbis_Comment_Read();
    void Picture_Read();

    bool Last_Block_Seen = false;
};
