#pragma once

#include "KeruloLib/Audio/Sound_Measure.h"
#include "KeruloLib/Tag/File__Tags_Helper.h"

/// The base of the parsers of audio streams that are frames and nothing else. Each frame begins with a small header
/// that says how long it is. Three of them in a row are taken for a stream, or less at its very end.
///
/// A parser reads the headers as elements and calls Frame_Count for each frame.
class File__Audio_Frames : public File__Tags_Helper
{
public:
    double Frame_Seconds() const override { return Frame_Duration; }

protected:
    explicit File__Audio_Frames(size_t Size_Of_Header);

    /// Whether a frame may begin with these three bytes.
    virtual bool Frame_Begins(const uint8_t* Bytes) const = 0;
    /// With its header; 0 when the header is none.
    virtual size_t Frame_Length(const uint8_t* Header) const = 0;

    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Audio_End_Reached() override;

    /// Counts the frame that was read, and measures it when its duration is given. It accepts after so many frames, in
    /// a container at once, and fills after Frame_Count_Limit or with the last frame. True when it filled now and the
    /// rest isn't wanted: that is read only for a sound that is measured, when no speed was asked for.
    bool Frame_Count(uint64_t Frames_To_Accept, double Seconds = 0);
    uint64_t Frame_End() const { return Buffer_Origin + Buffer_Cursor + Span_Size; }

    /// Of the whole stream, in milliseconds.
    uint64_t Sound_Duration() const { return Sound.Duration_Of(Frames_Skipped ? Audio_Size() : Sound.Bytes()); }

    /// Moves past a byte that looked like a header.
    void Frame_Refuse();

    const size_t Frame_Header_Size;
    uint64_t Frames_In_Sync = 0; ///< since synchronisation was found the last time
    Sound_Measure Sound;
    bool Sound_Length_Told = false; ///< by a header of the stream
    bool Frames_Skipped = false;    ///< those behind the ones that described the stream

private:
    enum class Check : uint8_t
    {
        Refused,
        Found,
        Unsure, ///< more bytes are needed
    };
    Check Frames_Check();
    bool Frame_Seek();
    bool Last_Frames_Suffice() const;

    double Frame_Duration = 0;
    uint64_t Junk_Bytes = 0; ///< passed over in search of frames
};
