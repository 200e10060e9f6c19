#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <memory>

/// The base of the audio parsers whose files carry tags around the audio data: ID3v2 before it, and APE, Lyrics3 and
/// ID3v1 after it, in any combination. The tags are read by parsers of their own, whose fields go to the General
/// stream and to the first Audio stream. Each field keeps the value of the first tag that gave it.
///
/// A parser
///  1. begins File_Header_Probe, or Sync_Verify, with Tag_Parser_Feed, and returns false when that does;
///  2. asks Tag_Sync_Check in Sync_Seek, if it synchronises;
///  3. creates its stream with Audio_Stream_Ensure, and calls Tag_Parser_Merge after it accepted;
///  4. goes on with Tag_Aware_Jump, Tag_Aware_Jump_From_End and Tag_Aware_Finish in place of Parse_Jump and
///     Parse_Finish, and returns right after them;
///  5. ends Streams_Conclude with Tag_Sizes_Adjust.
class File__Tags_Helper : public File__Analyze
{
protected:
    File__Tags_Helper();
    ~File__Tags_Helper() override;

    /// Reads the tags at the beginning of each buffer.
    void Buffer_Parse() override;

    /// Looks whether a tag begins that many bytes after Buffer_Cursor. False: wait for more bytes. A leading tag is
    /// read at once. Found: the end tags begin there, so the place is as good as a frame's begin.
    bool Tag_Sync_Check(bool& Found, size_t Ahead = 0);
    /// Reads the tags that begin at Buffer_Cursor, and moves behind them. False: wait for more bytes.
    bool Tag_Parser_Feed();
    /// Takes over what the tags before the first frame said.
    void Tag_Parser_Merge();
    /// Counts the tags into the size of the General stream, and out of that of the Audio stream.
    void Tag_Sizes_Adjust();
    /// Creates the Audio stream; true when one was there.
    bool Audio_Stream_Ensure();

    /// Parse_Jump, once the end tags are known. Unknown stands for the current position. Return right after it.
    void Tag_Aware_Jump(uint64_t Target = Unknown);
    /// To that many bytes before the end tags; a shorter file is finished.
    void Tag_Aware_Jump_From_End(uint64_t Distance);
    /// Reads the end tags and finishes.
    void Tag_Aware_Finish();

    /// Offset in the input of the first byte after the audio data. The end tags are known after the first jump.
    uint64_t Audio_Data_End() const { return Input_Size == Unknown ? Unknown : Input_Size - Tag_Bytes_End; }

    uint64_t Tag_Bytes_Start = 0; ///< of the tags before the audio data
    uint64_t Tag_Bytes_End = 0;   ///< of those after it, as far as they are known
    uint64_t Tag_Bytes_Fed = 0;   ///< of all tags that were read

private:
    std::unique_ptr<File__Analyze> Tag_Parser;
    uint64_t Tag_Remaining = 0; ///< bytes of the current tag still to come
};
