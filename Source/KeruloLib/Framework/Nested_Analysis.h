#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

#include <memory>

class File__Analyze;

/// The analysis of a file that another file refers to. The driver implements it; parsers know it only by this face.
class Nested_Analysis
{
public:
    static std::unique_ptr<Nested_Analysis> Create();
    virtual ~Nested_Analysis() = default;

    virtual Text_String Setting_Apply(const Text_String& Key, const Text_String& Value) = 0;
    /// Analyses a file or folder at once; 0 when it could not be analysed or is already being analysed further up.
    virtual size_t Analysis_Start(const Text_String& Name) = 0;
    virtual size_t Field_Count(Stream_Kind Kind, size_t Pos = Stream_None) = 0;
    virtual Text_String Field_By_Index(
        Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info = Field_Info::Value) = 0;
    virtual Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name) = 0;
};

/// A new parser by its short name ("Avc"), or null when the library has no such parser.
std::unique_ptr<File__Analyze> Parser_Make(std::u16string_view Name);
