#pragma once

#include "KeruloLib/Framework/Nested_Analysis.h"

/// What the XML documents read of an analysis, in the encoding they are written in.
class Document_Source
{
public:
    explicit Document_Source(Nested_Analysis& Source)
        : Analysis(Source)
    {}

    size_t Count(Stream_Kind Kind) const { return Analysis.Field_Count(Kind); }
    bool Has(Stream_Kind Kind) const { return Count(Kind) != 0; }

    /// Empty when the stream or its field is absent.
    Text_String Text(Field_Ref Field, size_t Pos = 0) const
    {
        return Analysis.Field_By_Index(Field.Kind, Pos, Field.Index);
    }
    std::string Value(Field_Ref Field, size_t Pos = 0) const { return Text(Field, Pos).Utf8_Encode(); }
    std::string Value(Stream_Kind Kind, size_t Pos, const char16_t* Name) const
    {
        return Analysis.Field_By_Name(Kind, Pos, Name).Utf8_Encode();
    }

    Nested_Analysis& Analysis;
};

/// A date of the library ("UTC 2009-03-05 07:08:09") as XML writes it. Only those in UTC get the zone.
std::string Document_Date(Text_String Date, std::string_view Zone);
std::string Document_Date_Now(std::string_view Zone);

/// The finished text with the line ends of the documents.
Text_String Document_Finish(const std::string& Output);

inline constexpr std::string_view Schema_Instance_Namespace = "http://www.w3.org/2001/XMLSchema-instance";
