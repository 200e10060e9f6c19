/*
 * Recognises subtitle formats by the form of their first lines. Buffer_Parse collects enough
 * bytes, Lines_Split decodes them and cuts them into lines, and the tests in Kinds are tried in
 * order until one fits. A text that is too short, has no line breaks or fits no test is rejected.
 * Otherwise one text stream is created, and parsing ends without reading the subtitles themselves.
 */
#include "KeruloLib/Misc/File_OtherText.h"

#include "TobalLib/Text_List.h"

#include <algorithm>
#include <optional>

namespace
{
// In UTF-16, 512 bytes are just the 256 characters that Lines_Split asks for.
constexpr size_t Size_Least = 512;
constexpr size_t Characters_Least = 256;
constexpr size_t Characters_Read = 4096;
constexpr size_t Lines_Least = 16;
constexpr size_t Lines_Read = 32;

/// Whether a line has the form of a pattern: "9" stands for any digit, "?" for any character.
bool Line_Fits(std::u16string_view Line, std::u16string_view Pattern)
{
    return Line.size() >= Pattern.size() &&
           std::ranges::equal(Line.substr(0, Pattern.size()), Pattern, [](char16_t Character, char16_t Wanted) {
               return Wanted == u'?' || Wanted == Character ||
                      (Wanted == u'9' && Character >= u'0' && Character <= u'9');
           });
}

struct Text_Kind
{
    std::u16string_view Format;
    std::u16string_view Info;
    std::u16string_view Codec;
    // May read the first lines by index without a check, since Lines_Split returns no list of
    // fewer than 16 lines.
    bool (*Test)(const Text_List& Lines);
};

bool Has_Line(const Text_List& Lines, const Text_String& Text)
{
    // The whole line must be equal, so "ScriptType: v4.00+" doesn't pass for "ScriptType: v4.00".
    // That keeps SSA and ASS apart.
    return std::ranges::find(Lines, Text) != Lines.end();
}

constexpr Text_Kind Kinds[] = {
    {u"SubRip", u"", u"SubRip",
        [](const Text_List& Lines) {
            // The pattern has 12 + 5 + 12 = 29 characters, and the line must have as many. The
            // number of the second subtitle must also be among the lines kept.
            constexpr std::u16string_view Times = u"99:??:??,??? --> 99:??:??,???";
            return Lines[0] == u"1" && Lines[1].size() == Times.size() && Line_Fits(Lines[1], Times) &&
                   Has_Line(Lines, u"2");
        }},
    {u"SSA", u"SubStation Alpha", u"SSA",
        [](const Text_List& Lines) {
            return Lines[0] == u"[Script Info]" && Has_Line(Lines, u"ScriptType: v4.00") &&
                   Has_Line(Lines, u"[V4 Styles]");
        }},
    {u"ASS", u"Advanced SubStation Alpha", u"ASS",
        [](const Text_List& Lines) {
            return Lines[0] == u"[Script Info]" && Has_Line(Lines, u"ScriptType: v4.00+") &&
                   Has_Line(Lines, u"[V4+ Styles]");
        }},
    {u"Adobe encore DVD", u"", u"Adobe",
        [](const Text_List& Lines) {
            // The pattern takes 24 characters, so at least one character of text must follow the
            // two times.
            return Lines[0].size() > 24 && Line_Fits(Lines[0], u"99:??:??:?? 99:??:??:?? ");
        }},
    {u"AQTitle", u"", u"AQTitle",
        [](const Text_List& Lines) {
            return Lines[0].size() == 11 && Line_Fits(Lines[0], u"-->> 0") && !Lines[1].empty();
        }},
    {u"Captions 32", u"", u"Caption 32",
        [](const Text_List& Lines) {
            return Lines[0].size() > 28 && Line_Fits(Lines[0], u"99:??:??:?? , 99:??:??:?? , ");
        }},
    {u"Captions Inc", u"", u"Captions inc",
        [](const Text_List& Lines) {
            // The pattern covers 21 of the 23 characters; the last two, the frames of the second
            // time, may be anything.
            return Lines[0] == u"*Timecode type: PAL/EBU" && Lines[1].empty() && Lines[2].size() == 23 &&
                   Line_Fits(Lines[2], u"99:??:??:?? 99:??:??:");
        }},
    {u"Cheeta", u"", u"",
        [](const Text_List& Lines) {
            return Lines[0].size() > 1 && Lines[0][0] == u'*' && Has_Line(Lines, u"** Caption Number 1");
        }},
    {u"CPC Captioning", u"", u"CPC Captioning",
        [](const Text_List& Lines) {
            return Lines[0].size() > 10 && Line_Fits(Lines[0], u"~CPC?????~") && Lines[1].size() >= 9 &&
                   Line_Fits(Lines[1], u"99:??:??:");
        }},
};

/// The first lines of a text; nothing when it is too short to tell.
std::optional<Text_List> Lines_Split(const char* Bytes, size_t Size)
{
    Text_String Text;
    Text.Local_Assign_Sized(Bytes, Size);
    // Too few characters in the local encoding lead to a second try as UTF-16LE. An odd last byte
    // is dropped: 513 bytes are read as 512.
    if (Text.size() < Characters_Least)
        Text.Utf16LE_Assign_Sized(Bytes, Size / 2 * 2);
    if (Text.size() < Characters_Least)
        return {};
    // A byte-order mark left in place would keep the first line from equalling any of the fixed
    // texts.
    if (Text.front() == u'\uFEFF')
        Text.erase(0, 1);
    Text.resize(std::min(Text.size(), Characters_Read));

    Text_List Lines;
    Lines.Quote.clear();
    Lines.Delimiter.clear();
    // The pair comes first because a text with "\r\n" also contains both of the single characters.
    // The first separator found stays.
    for (const auto Separator : {u"\r\n", u"\r", u"\n"})
        if (Lines.Delimiter.empty() && Text.find(Separator) != Text.npos)
            Lines.Delimiter = Separator;
    if (Lines.Delimiter.empty())
        return {};
    Lines.Text_Split(Text);
    if (Lines.size() < Lines_Least)
        return {};
    // Has_Line therefore searches 32 lines at most; a shorter list is filled up with empty ones.
    Lines.resize(Lines_Read);
    return Lines;
}
}

void File_OtherText::Buffer_Parse()
{
    // 4 * 4096 = 16384 bytes hold 4096 characters even at four bytes each. Less is enough only
    // when the input ends there.
    if (Buffer_Length < Size_Least ||
        (Buffer_Length < 4 * Characters_Read && Buffer_Origin + Buffer_Length < Input_Size))
    {
        Span_Wait_More();
        return;
    }
    const auto Lines = Lines_Split(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    // Without lines no test runs, and the result is the same as when none fits.
    const auto* const Found =
        Lines ? std::ranges::find_if(Kinds, [&](const Text_Kind& Kind) { return Kind.Test(*Lines); }) : std::end(Kinds);
    if (Found == std::end(Kinds))
    {
        Parse_Reject();
        return;
    }

    Parse_Accept();
    // Within a container the general fields describe the container, so they are left alone.
    if (!Is_Subparser)
    {
        Stream_Field_Set(General_Format, Found->Format, Field_Write::Replace);
        Stream_Field_Set(General_Format_Info, Found->Info, Field_Write::Replace);
    }
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Format, Found->Format);
    Stream_Field_Set(Text_Codec, Found->Codec);
    Parse_Finish();
}
