#include "TobalLib/Iso_8859.h"

#include <iconv.h>

std::optional<Text_String> Iso_8859_Decode(unsigned Part, std::string_view Bytes)
{
    const auto Encoding = "ISO-8859-" + Text_String::Number_Make(Part).Utf8_Encode();
    const auto Converter = iconv_open("WCHAR_T", Encoding.c_str());
    if (Converter == reinterpret_cast<iconv_t>(-1))
        return std::nullopt;

    Text_String Result;
    for (char Byte : Bytes)
    {
        wchar_t Character = 0xFFFD; // stays for a byte that the part leaves undefined
        char* Input = &Byte;
        char* Output = reinterpret_cast<char*>(&Character);
        size_t Input_Size = sizeof(Byte);
        size_t Output_Size = sizeof(Character);
        iconv(Converter, &Input, &Input_Size, &Output, &Output_Size);
        Result += static_cast<char16_t>(Character); // all parts lie in the first plane
    }
    iconv_close(Converter);
    return Result;
}
