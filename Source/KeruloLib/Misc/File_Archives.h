/*
 * Declares one small parser for each archive format. The derived types only hand a name, a
 * signature and its offset to the shared base, whose probe compares them and whose parse step
 * reports the name.
 */
#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <string_view>

/// Archives and compressed files, told by their first bytes; nothing else is read.
class File_Archive : public File__Analyze
{
protected:
    // The views keep no copy, so pass literals. A signature given as a plain literal ends at its
    // first zero byte.
    File_Archive(std::u16string_view Archive_Format, std::string_view Archive_Signature, size_t Signature_Offset = 0)
        : Format(Archive_Format)
        , Signature(Archive_Signature)
        , Offset(Signature_Offset)
    {}
    bool File_Header_Probe() override;
    void Buffer_Parse() override;

private:
    std::u16string_view Format;
    std::string_view Signature;
    size_t Offset;
};

struct File_Zip : File_Archive
{
    File_Zip()
        : File_Archive(u"ZIP", "PK\x03\x04")
    {}
};
struct File_Rar : File_Archive
{
    File_Rar()
        : File_Archive(u"RAR", "Rar!")
    {}
};
struct File_7z : File_Archive
{
    File_7z()
        : File_Archive(u"7-Zip", "7z\xBC\xAF\x27\x1C")
    {}
};
struct File_Ace : File_Archive
{
    // The text stands at bytes 7 to 13, not at the start.
    File_Ace()
        : File_Archive(u"ACE", "**ACE**", 7)
    {}
};
struct File_Bzip2 : File_Archive
{
    File_Bzip2()
        : File_Archive(u"BZip2", "BZ")
    {}
};
struct File_Gzip : File_Archive
{
    File_Gzip()
        : File_Archive(u"GZip", "\x1F\x8B")
    {}

protected:
    // A fixed text: the method byte is not read.
    void Streams_Populate() override { Stream_Field_Set(General_Format_Profile, u"deflate"); }
};

/// Has no signature in its old form, but a checksum.
class File_Tar : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};
