/*
 * Compares the start of the input with a table of byte signatures, each at a fixed offset, and
 * takes the format of the first row that fits. Nothing is judged until enough bytes are buffered
 * for the furthest signature, or the whole input is there. A row then either names the file as a
 * whole or creates one stream with that format. Parsing ends with the first match, and input that
 * fits no row is rejected.
 */
#include "KeruloLib/Misc/File_Other.h"

#include <string_view>

using namespace std::string_view_literals;

namespace
{
// Shorter input is never judged. The branch for Shorten relies on this when it reads the fifth
// byte unchecked.
constexpr size_t Size_Least = 16;

struct Signature_Row
{
    size_t Offset;
    // The literals need their sv suffix: it keeps the zero bytes, where a plain C string would end
    // at the first one.
    std::string_view Bytes;
    std::u16string_view Format;
    // Rows that leave this out describe the file only, and no stream is created for them.
    Stream_Kind Kind = Stream_Kind::General;
};

// The first one that fits decides.
constexpr Signature_Row Signatures[] = {
    {0, "\xC5\xC6\xCB\xC3"sv, u"RISC OS Chunk data"},
    {0, "\x11\0\0\xEF"sv, u"RISC OS AIF executable"},
    {0, "Draw"sv, u"RISC OS Draw"},
    {0, "FONT"sv, u"RISC OS Font"},
    {0, "Maestro\r"sv, u"RISC OS music file"},
    {0, "FC14"sv, u"Amiga Future Composer"},
    {0, "SMOD"sv, u"Amiga Future Composer"},
    {0, "AON4"sv, u"Amiga Art Of Noise"},
    {1, "MUGICIAN"sv, u"Amiga Mugician"},
    {58, "SIDMON I"sv, u"Amiga Sidmon"},
    {0, "Synth4.0"sv, u"Amiga Synthesis"},
    {0, "ARP."sv, u"Amiga Holy Noise"},
    {0, "BeEp"sv, u"Amiga JamCracker"},
    {0, "COSO"sv, u"Amiga Hippel-COSO"},
    {0, "LZX"sv, u"Amiga LZX"},
    {0, "MOVI"sv, u"Silicon Graphics movie"},
    {10, "Vivo"sv, u"Vivo"},
    {1, "VRML"sv, u"VRML"},
    {0, "HVQM4"sv, u"GameCube Movie"},
    {0, "KW-DIRAC"sv, u"Dirac", Stream_Kind::Video},
    {0, "ustar"sv, u"Tar archive"},
    {0, "MSCF"sv, u"MS Cabinet"},
    {0, ".snd"sv, u"SUN Audio"},
    {0, ".sd\0"sv, u"DEC Audio"},
    {0, "MThd"sv, u"MIDI"},
    {0, "CTMF"sv, u"CMF"},
    {0, "SBI"sv, u"SoundBlaster"},
    {0, "EMOD"sv, u"Ext. MOD"},
    {0, "BLENDER"sv, u"Blender"},
    {0, "AC10"sv, u"AutoCAD"},
    {0, "\x1F\x9D"sv, u"Compress"},
    {0, "\x1F\x8B"sv, u"GZip"},
    {0, "\x1F\x1E"sv, u"Huffman"},
    {0, "BZh"sv, u"BZip2"},
    {0, "BZ"sv, u"BZip1"},
    {0, "NES"sv, u"NES ROM"},
    {260, "\xCE\xED\x66\x66"sv, u"GameBoy"},
    {256, "SEGA"sv, u"MegaDrive"},
    {640, "EAGN"sv, u"SupeMegaDrive"},
    {640, "EAMG"sv, u"SupeMegaDrive"},
    {0, "\x21\x06\x80\x28"sv, u"Dreamcast"},
    {0, "LCDi"sv, u"Dreamcast"},
    {0, "\x37\x80\x40\x12"sv, u"Nintendo64"},
    {0, "PS-X EXE"sv, u"Playstation"},
    {0, "XBEH"sv, u"X-Box"},
    {0, "XIP0"sv, u"X-Box"},
    {0, "XTF0"sv, u"X-Box"},
    {0, "\x80\x08"sv, u"Lynx"},
    {0, "1\n\r00:"sv, u"SRT", Stream_Kind::Text},
    {0, "[\0S\0c\0r\0i\0p\0t\0 \0I\0n\0f\0o\0]"sv, u"SSA", Stream_Kind::Text}, // UTF-16
    {2, "[\0S\0c\0r\0i\0p\0t\0 \0I\0n\0f\0o\0]"sv, u"SSA", Stream_Kind::Text}, // behind a byte-order mark
    {8, "AMV "sv, u"AMV"},
    {0, "AMV\x97"sv, u"MTV"},
    {0, "Z\0W\0F\0"sv, u"ZWF", Stream_Kind::Audio},
    {0, "ajkg"sv, u"Shorten", Stream_Kind::Audio},
    {0, "tBaK"sv, u"TAK", Stream_Kind::Audio},
};
}

void File_Other::Buffer_Parse()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    // The furthest signature ends at 640 + 4 = 644 bytes. A row that reached beyond 1024 could be
    // missed in a longer file.
    constexpr size_t Size_Decisive = 1024; ///< beyond the last signature
    if (Bytes.size() < Size_Least || (Bytes.size() < Size_Decisive && Buffer_Origin + Bytes.size() < Input_Size))
    {
        Span_Wait_More();
        return;
    }
    for (const auto& Row : Signatures)
    {
        // The size is tested first because substr throws when the offset lies beyond the end. The
        // bytes "AMV " at offset 8 count only within a RIFF file.
        if (Bytes.size() < Row.Offset || !Bytes.substr(Row.Offset).starts_with(Row.Bytes) ||
            (Row.Format == u"AMV" && !Bytes.starts_with("RIFF")))
            continue;
        Parse_Accept();
        if (Row.Kind == Stream_Kind::General)
            Stream_Field_Set(General_Format, Row.Format);
        else
        {
            // The byte behind the four of the signature is the version. The cast keeps values from
            // 128 on from becoming negative.
            if (Row.Format == u"Shorten")
                Stream_Field_Set(General_Format_Version, static_cast<uint8_t>(Bytes[4]));
            Stream_Create(Row.Kind);
            // Generic_Field_Index finds the format field that belongs to the kind, so one path
            // serves text, audio and video.
            Stream_Field_Set(0, Generic_Field_Index(Row.Kind, Generic_Field::Format), Row.Format);
        }
        Parse_Finish();
        return;
    }
    Parse_Reject();
}
