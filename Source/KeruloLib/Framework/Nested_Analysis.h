#pragma once

#include "KeruloLib/Settings/Analysis_Settings.h"
#include "KeruloLib/Settings/Stream_Field.h"

#include <memory>

class File__Analyze;

/// The analysis of a file that another file refers to. The driver implements it; parsers know it only by this face.
class Nested_Analysis
{
public:
    /// Within the analysis whose settings are given.
    static std::unique_ptr<Nested_Analysis> Create(
        const Analysis_Settings& Outer, const Analysis_Options& Options = {}, const Event_Receiver& Events = {});
    virtual ~Nested_Analysis() = default;

    /// Analyses a file or folder at once; 0 when it could not be analysed or is already being analysed further up.
    virtual size_t Analysis_Start(const Text_String& Name) = 0;
    virtual size_t Field_Count(Stream_Kind Kind, size_t Pos = Stream_None) = 0;
    virtual Text_String Field_By_Index(
        Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info = Field_Info::Value) = 0;
    virtual Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name) = 0;
};

/// The analysis of an input that a parser takes out of its own, and feeds in buffers.
class Fed_Analysis : public Nested_Analysis
{
public:
    static std::unique_ptr<Fed_Analysis> Create_Fed(const Analysis_Settings& Outer, const Analysis_Options& Options);

    /// Where the parser stands after a buffer; nothing is set when there is no parser.
    struct Parse_State
    {
        bool Accepted = false;
        bool Filled = false;
        bool Finished = false;
        uint64_t Jump_Target = static_cast<uint64_t>(-1); ///< where it wants to go on; none otherwise
    };

    /// Opens the input, or goes on at another offset (-1 for none) after a jump.
    virtual void Buffer_Begin_At(uint64_t Size, uint64_t Offset) = 0;
    virtual Parse_State Buffer_Feed(const uint8_t* Data, size_t Size) = 0;
    virtual bool Buffer_End() = 0; ///< false when there was no parser to close
};

/// A new parser by its short name ("Avc"), or null when the library has no such parser.
std::unique_ptr<File__Analyze> Parser_Make(std::u16string_view Name);
