#pragma once

#include "KeruloLib/Framework/File__Analyze.h"
#include "Support/Seed_Keep.h"

#include <gtest/gtest.h>

#include <memory>
#include <sstream>
#include <string>
#include <string_view>

/// A number as it stands in a file.
inline std::string Bytes_BE(uint64_t Value, size_t Count)
{
    std::string Bytes;
    while (Count--)
        Bytes += static_cast<char>(Value >> Count * 8);
    return Bytes;
}

inline std::string Bytes_LE(uint64_t Value, size_t Count)
{
    const auto Bytes = Bytes_BE(Value, Count);
    return {Bytes.rbegin(), Bytes.rend()};
}

/// Values of so many bits each, as they stand in a header; the last byte is filled up with zeros.
using Bit_Fields = std::vector<std::pair<uint64_t, size_t>>;
inline std::string Bits_BE(const Bit_Fields& Fields)
{
    std::string Bytes;
    size_t Used = 0;
    for (const auto& [Value, Count] : Fields)
        for (size_t Bit = Count; Bit--; Used++)
        {
            if (Used % 8 == 0)
                Bytes += '\0';
            Bytes.back() = static_cast<char>(Bytes.back() | (Value >> Bit & 1) << (7 - Used % 8));
        }
    return Bytes;
}

/// Every field that has a value, a line each: "Video 0 Width=720".
inline std::string Streams_Text(const File__Base& Parser)
{
    constexpr const char* Kinds[] = {"General", "Video", "Audio", "Text", "Chapters", "Image", "Menu"};
    std::string Result;
    for (size_t Index = 0; Index < Stream_Kind_Count; Index++)
    {
        const auto Kind = static_cast<Stream_Kind>(Index);
        for (size_t Pos = 0; Pos < Parser.Stream_Count_Query(Kind); Pos++)
            for (size_t Field = 0; Field < Parser.Stream_Count_Query(Kind, Pos); Field++)
            {
                const auto Value = Parser.Stream_Field_Query(Kind, Pos, Field, Field_Info::Value);
                const auto Name = Parser.Stream_Field_Query(Kind, Pos, Field, Field_Info::Name);
                if (!Value.empty())
                    Result.append(Kinds[Index])
                        .append(" " + Text_String::Number_Make(Pos).Utf8_Encode() + " ")
                        .append(Name.Utf8_Encode() + "=" + Value.Utf8_Encode() + "\n");
            }
    }
    return Result;
}

/// The lines that say something of these fields, but for those of the General stream: "Width=720".
inline std::string Lines_Of(const std::string& Report, std::initializer_list<const char*> Fields)
{
    std::istringstream Lines(Report);
    std::string Found;
    for (std::string Line; std::getline(Lines, Line);)
        if (!Line.starts_with("General"))
            for (const std::string Field : Fields)
                if (Line.find(" " + Field + "=") != std::string::npos)
                    Found += Line.substr(Line.find(' ', Line.find(' ') + 1) + 1) + "\n";
    return Found;
}

/// Whether a parser found all of these lines.
inline void Lines_Expect(const std::string& Found, std::initializer_list<const char*> Lines)
{
    for (const std::string Line : Lines)
        EXPECT_NE(("\n" + Found).find("\n" + Line + "\n"), std::string::npos) << Line << "\nin\n" << Found;
}

struct Feed_Way
{
    size_t Piece = static_cast<size_t>(-1);
    uint64_t Read_Through = 0x20000; ///< a jump ahead that is shorter is read through, others seek
    bool Size_Known = true;
    bool Reads_All = false; ///< no speed is asked for
};

/// Feeds a parser the bytes in pieces, follows its jumps as the driver of files does, closes it, and gives back what
/// it found. Without settings of its own the parser gets the defaults.
inline std::string Feed(File__Analyze& Parser, std::string_view Input, Feed_Way Way = {})
{
    Seed_Keep(Input);
    static Analysis_Settings Default_Settings;
    Library_Settings::Get().Defaults_Set();
    if (Way.Reads_All)
        Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    Parser.Stream_Tables_Attach(&Default_Settings);
    Parser.Input_Open(Way.Size_Known ? Input.size() : File__Base::Unknown);

    size_t Position = 0;
    // A parser that jumps for ever is a failure, not a hang.
    for (size_t Feeds = 0; !Parser.Is_Finished(); Feeds++)
    {
        if (Feeds > Input.size() * 4 + 1000)
        {
            ADD_FAILURE() << "the parser never ends";
            break;
        }
        if (const uint64_t Target = Parser.Jump_Target; Target != File__Base::Unknown)
        {
            if (Target >= Input.size())
                break;
            if (Target <= Position || Target - Position >= Way.Read_Through)
            {
                Position = Parser.Buffer_Origin = Target;
                Parser.Jump_Target = File__Base::Unknown;
            }
        }
        if (Position == Input.size() && !Input.empty())
            break;
        // A block of its own for each piece: reading past it, or after it is gone, shows under the sanitizers.
        const auto Piece = Input.substr(Position, Way.Piece);
        const auto Block = std::make_unique<uint8_t[]>(Piece.size());
        std::copy(Piece.begin(), Piece.end(), Block.get());
        Parser.Input_Feed(Block.get(), Piece.size());
        Position += Piece.size();
        if (Input.empty())
            break;
    }
    Parser.Input_Close();
    if (Way.Reads_All)
        Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"0");
    return Streams_Text(Parser);
}

/// Feeds a new parser in pieces of 1, 7 and 4096 bytes and whole, reading through jumps and seeking: it must find the
/// same each time, and that is given back.
template<class Parser_Type>
std::string Feed_Every_Way(std::string_view Input)
{
    Parser_Type Whole;
    const auto Found = Feed(Whole, Input);
    for (const size_t Piece : {1, 7, 4096})
        for (const uint64_t Read_Through : {0, 0x20000})
        {
            Parser_Type Parser;
            EXPECT_EQ(Feed(Parser, Input, {Piece, Read_Through}), Found)
                << "pieces of " << Piece << ", read through " << Read_Through;
        }
    return Found;
}
