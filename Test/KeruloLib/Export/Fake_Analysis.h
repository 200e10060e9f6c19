/*
 * Answers the questions a report asks of an analysis from a plain list of streams, so that a test
 * needs no parsed file. Queries by index count the library's standard fields of a kind first and
 * the extra names of that stream after them; queries by name look through the stream's own list.
 * Both find a stream as the nth entry of its kind.
 */
#pragma once

#include "KeruloLib/Export/Report.h"
#include "KeruloLib/Framework/File__Base.h"

#include <gtest/gtest.h>

#include <algorithm>

/// An analysis that has ended: its streams are what the test says.
class Fake_Analysis : public Nested_Analysis
{
public:
    struct Stream
    {
        Stream_Kind Kind;
        std::vector<std::pair<std::u16string_view, Text_String>> Fields; ///< names without a field are extra fields
    };

    explicit Fake_Analysis(std::vector<Stream> Streams_)
        : Streams(std::move(Streams_))
    {}

    size_t Analysis_Start(const Text_String&) override { return 0; }

    size_t Field_Count(Stream_Kind Kind, size_t Pos) override
    {
        if (Pos != Stream_None)
            return Library_Settings::Field_Count(Kind) + Extras(Kind, Pos).size();
        return std::ranges::count(Streams, Kind, &Stream::Kind);
    }

    Text_String Field_By_Index(Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info) override
    {
        auto& Settings = Library_Settings::Get();
        const auto Standard = Library_Settings::Field_Count(Kind);
        if (Field >= Standard)
        {
            // A copy, not a reference: the list that Extras returns is gone after this line. A
            // field past the last extra one throws.
            const auto [Name, Value] = Extras(Kind, Pos).at(Field - Standard);
            return Info == Field_Info::Value ? Value : Info == Field_Info::Flags ? u"Y NT" : Text_String(Name);
        }
        return Info == Field_Info::Value ? Value_Of(Kind, Pos, Settings.Field_Name({Kind, Field}))
                                         : Settings.Field_Definition_Cell(Kind, Field, Info);
    }

    Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name) override
    {
        if (Name == u"Inform")
            return Stream_Report(*this, Kind, Pos);
        return Value_Of(Kind, Pos, Name);
    }

private:
    Text_String Value_Of(Stream_Kind Kind, size_t Pos, std::u16string_view Name) const
    {
        // A stream that does not exist gives an empty value here instead of the exception of Find.
        if (Pos >= static_cast<size_t>(std::ranges::count(Streams, Kind, &Stream::Kind)))
            return {};
        for (const auto& [Field, Value] : Find(Kind, Pos).Fields)
            if (Field == Name)
                return Value;
        return {};
    }
    const Stream& Find(Stream_Kind Kind, size_t Pos) const
    {
        // Pos drops only at entries of the right kind: for Audio 1 in General, Video, Audio, Audio
        // it goes from 1 to 0 at the first Audio, and the second is returned.
        for (const auto& Item : Streams)
            if (Item.Kind == Kind && Pos-- == 0)
                return Item;
        throw std::out_of_range("no such stream");
    }
    std::vector<std::pair<std::u16string_view, Text_String>> Extras(Stream_Kind Kind, size_t Pos) const
    {
        auto Result = Find(Kind, Pos).Fields;
        std::erase_if(Result,
            [Kind](const auto& Field) { return Library_Settings::Get().Field_Find(Kind, Field.first) != Text_None; });
        return Result;
    }

    std::vector<Stream> Streams;
};
