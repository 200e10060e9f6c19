/*
 * Converts bytes of a named character set to UTF-8 with iconv, and from there to a text. The
 * second function first tries the bytes as UTF-8 and turns to the named set only when nothing
 * shows that they are.
 */
#include "TobalLib/Charset.h"

#include <array>
#include <cerrno>
#include <memory>

#include <iconv.h>

std::optional<Text_String> Charset_Decode(const std::string& Charset, std::string_view Bytes)
{
    const auto Opened = iconv_open("UTF-8", Charset.c_str());
    if (Opened == reinterpret_cast<iconv_t>(-1))
        return std::nullopt;
    const std::unique_ptr<void, int (*)(iconv_t)> Converter(Opened, iconv_close);

    std::string Utf8;
    const auto Convert = [&](char** Input, size_t* Input_Size) {
        // A full part makes iconv fail with E2BIG; the loop below then calls again with the input
        // where it stopped.
        std::array<char, 256> Part;
        char* Output = Part.data();
        size_t Output_Size = Part.size();
        const bool Is_Done =
            iconv(Converter.get(), Input, Input_Size, &Output, &Output_Size) != static_cast<size_t>(-1);
        // errno is read at once, before appending can change it.
        const int Error = Is_Done ? 0 : errno;
        Utf8.append(Part.data(), Output);
        return Error;
    };

    Bytes = Bytes.substr(0, Bytes.find('\0'));
    char* Input = const_cast<char*>(Bytes.data()); // it is only read
    size_t Input_Size = Bytes.size();
    // Ends on success and on other errors, such as EINVAL for a letter cut off at the end.
    for (int Error = E2BIG; Error == E2BIG || Error == EILSEQ;)
    {
        Error = Convert(&Input, &Input_Size);
        if (Error == EILSEQ)
        {
            Utf8 += "\xEF\xBF\xBD"; // U+FFFD
            // Steps over just the one bad byte, since iconv stops in front of it.
            ++Input;
            --Input_Size;
        }
    }
    Convert(nullptr, nullptr); // some sets keep a letter back, since an accent may follow
    return Text_String::Utf8_Make(Utf8);
}

Text_String Charset_Or_Utf8_Decode(const std::string& Charset, std::string_view Bytes)
{
    Bytes = Bytes.substr(0, Bytes.find('\0'));
    const auto Text = Text_String().Local_Assign_Sized(Bytes.data(), Bytes.size());
    // "é" has two bytes but one letter. Plain ASCII has equal counts and goes through the named
    // set; if that is unknown, Text is still given.
    const bool Is_Utf8 = Text.size() < Bytes.size(); // others have a letter for each byte
    return Is_Utf8 ? Text : Charset_Decode(Charset, Bytes).value_or(Text);
}
