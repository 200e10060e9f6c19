#pragma once

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

/// Files copied from a Video CD: the raw sectors of a CD-XA disc behind a RIFF header. What the sectors hold is
/// analysed as an input of its own, without all that surrounds it in each of them.
class File_Cdxa : public File__Analyze
{
public:
    File_Cdxa();

protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Conclude() override;

private:
    bool Sector_At(size_t Position) const;

    std::unique_ptr<Fed_Analysis> Content;
    uint64_t Content_Position = 0; ///< of the next byte that the analysis gets
};
