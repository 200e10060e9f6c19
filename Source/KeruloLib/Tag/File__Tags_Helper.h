#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <array>
#include <memory>
#include <vector>

/// The base of the audio parsers whose files carry tags around the audio data: ID3v2 before it, and APE, Lyrics3 and
/// ID3v1 after it, in any combination. The tags are read by parsers of their own, whose fields go to the General
/// stream and to the first Audio stream. Each field keeps the value of the first tag that gave it.
///
/// A parser
///  1. begins File_Header_Probe, or Sync_Verify, with Tag_Parser_Feed, and returns false when that does; its
///     Signature_Probe does so by itself;
///  2. asks Tag_Sync_Check in Sync_Seek, if it synchronises.
///
/// Parse_Finish and Parse_Jump_From_End find only the tags that can be told from the end of the input. To a tag whose
/// place the format names, such as an ID3v2 tag at the end that has no footer, the parser goes with
/// File__Analyze::Parse_Jump, and it is read there.
class File__Tags_Helper : public File__Analyze
{
public:
    /// Reads the end tags and finishes. Return right after it.
    void Parse_Finish();

protected:
    File__Tags_Helper();
    ~File__Tags_Helper() override;

    /// Goes on with a jump that waits for the end tags, and reads the tags that the buffer begins with.
    void Buffer_Parse() override;
    /// Streams_Populate and Streams_Conclude for the sound alone: the tags and their sizes are added to it.
    virtual void Audio_Populate() {}
    virtual void Audio_Conclude() {}
    /// The audio data ended where a tag begins. A parser that read frames, but too few to accept, does so now.
    virtual void Audio_End_Reached() {}

    /// Looks whether a tag begins that many bytes after Buffer_Cursor. False: wait for more bytes. A leading tag is
    /// read at once, and Buffer_Cursor moves behind it. Found: a tag begins there, so the place is as good as a
    /// frame's begin.
    bool Tag_Sync_Check(bool& Found, size_t Ahead = 0);
    /// At the first byte after the audio data, or at one that tags begin with. Enough for most bytes of a search, once
    /// Tag_Sync_Check has looked at the first one.
    bool Tag_May_Begin() const
    {
        return Tag_May_Begin_With(Buffer_Data[Buffer_Cursor]) || Buffer_Origin + Buffer_Cursor >= Audio_Data_End();
    }
    /// Reads the tags that begin at Buffer_Cursor, and moves behind them. False: wait for more bytes.
    bool Tag_Parser_Feed();
    /// The same for a signature that may stand behind tags.
    bool Signature_Probe(std::initializer_list<std::string_view> Signatures);
    /// Bytes of the input that are sound; 0 when its size isn't known. Ask when all tags were read.
    uint64_t Audio_Size() const
    {
        const uint64_t Others = Tag_Bytes_Fed + Header_Bytes;
        return Input_Size != Unknown && Input_Size > Others ? Input_Size - Others : 0;
    }

    /// Goes, once the end tags are known, to that many bytes before the end of the audio data, but never back; shorter
    /// audio data is finished. Return right after it.
    void Parse_Jump_From_End(uint64_t Distance);

    /// Offset in the input of the first byte after the audio data. It is known for certain after the first jump, and
    /// before it as soon as the buffer holds the end of the input.
    uint64_t Audio_Data_End() const { return Input_Size == Unknown ? Unknown : Input_Size - Tag_Bytes_End; }

    uint64_t Tag_Bytes_Start = 0; ///< of the tags before the audio data
    uint64_t Tag_Bytes_End = 0;   ///< of those after it, as far as they are known
    uint64_t Tag_Bytes_Fed = 0;   ///< of all tags that were read
    uint64_t Header_Bytes = 0;    ///< of the format's own headers, where they are no sound

private:
    enum class Tag : uint8_t
    {
        Id3v1,
        Lyrics3,
        Lyrics3v2,
        Ape,
        Id3v2,
        None,
    };
    struct Tag_Place
    {
        uint64_t Offset = Unknown;
        uint64_t Size = 0;
    };

    using File__Analyze::Parse_Jump; // would pass over the end tags

    void Streams_Populate() final;
    void Streams_Conclude() final;
    bool Buffer_Is_Last() const { return Payload_Whole || Buffer_Origin + Buffer_Length >= Input_Size; }
    static constexpr bool Tag_May_Begin_With(uint8_t Byte)
    {
        return Byte == 'I' || Byte == 'T' || Byte == 'A' || Byte == 'L';
    }
    bool Tag_Look(size_t Ahead, Tag& Found);
    void Tag_Open(Tag Kind);
    void Tag_Close();
    void Tag_Parser_Merge();
    bool End_Tags_Search();
    std::string_view End_Bytes(uint64_t Count) const;
    void Jump_Go_On();

    std::unique_ptr<File__Analyze> Tag_Parser;
    uint64_t Tag_Remaining = 0; ///< bytes of the current tag still to come
    size_t Tags_Opened = 0;
    std::vector<std::unique_ptr<File__Analyze>> Tags_Read; ///< in the file's order, until the sound is described

    std::array<Tag_Place, 5> End_Tags; ///< by Tag
    bool End_Tags_Known = false;

    bool Jump_Waits = false; ///< for the end tags
    uint64_t Jump_Lowest = 0;
    uint64_t Jump_Distance = 0;     ///< from the end of the audio data
    uint64_t Search_From = Unknown; ///< where the search asked to read on
};
