#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Framework/File__Start_Codes.h"

#include <functional>

using namespace std::string_literals;

namespace
{
/// Runs a function on an element that is wholly in the buffer, and says what it left.
class Reader : public File__Analyze
{
public:
    template<class Body>
    static auto Run(const std::string& Bytes, Body Read)
    {
        decltype(Read(std::declval<Reader&>())) Result{};
        Reader Parser([&](Reader& Self) { Result = Read(Self); });
        Feed(Parser, Bytes);
        return Result;
    }

    template<class Value>
    struct Outcome
    {
        Value Read;
        size_t Left;
        bool Healthy;
        bool operator==(const Outcome&) const = default;
        friend void PrintTo(const Outcome& Printed, std::ostream* Stream)
        {
            *Stream << testing::PrintToString(Printed.Read) << ", " << Printed.Left << " bytes left"
                    << (Printed.Healthy ? "" : ", broken");
        }
    };
    template<class Value>
    Outcome<Value> End(Value Read) const
    {
        return {Read, Span_Left(), Span_Is_Healthy()};
    }

    template<class Value>
    static Outcome<Value> Bits(const std::string& Bytes, Value (File__Analyze::*Read)())
    {
        return Run(Bytes, [&](Reader& Self) {
            Self.Bits_Attach();
            const auto Result = (Self.*Read)();
            Self.Bits_Detach();
            return Self.End(Result);
        });
    }

    using File__Analyze::Bits_Attach;
    using File__Analyze::Bits_Attach_LE;
    using File__Analyze::Bits_Detach;
    using File__Analyze::Bits_Detach_LE;
    using File__Analyze::Bits_Expect_One;
    using File__Analyze::Bits_Left;
    using File__Analyze::Bits_Peek_Flag;
    using File__Analyze::Bits_Read_Fixed32;
    using File__Analyze::Bits_Read_Golomb;
    using File__Analyze::Bits_Read_Golomb_Interleaved;
    using File__Analyze::Bits_Read_Golomb_Signed;
    using File__Analyze::Bits_Read_Prefix_Code;
    using File__Analyze::Bits_Read_Size7;
    using File__Analyze::Bits_Read_U32;
    using File__Analyze::Bits_Skip;
    using File__Analyze::Buffer_Peek_Int24BE;
    using File__Analyze::Buffer_Read_Bytes;
    using File__Analyze::Buffer_Read_Ebml_Signed;
    using File__Analyze::Buffer_Read_Ebml_Size;
    using File__Analyze::Buffer_Read_F64BE;
    using File__Analyze::Buffer_Read_Guid;
    using File__Analyze::Buffer_Read_Int128BE;
    using File__Analyze::Buffer_Read_Int24LE;
    using File__Analyze::Buffer_Read_Int32BE;
    using File__Analyze::Buffer_Read_Int48BE;
    using File__Analyze::Buffer_Read_Int64LE;
    using File__Analyze::Buffer_Read_Text_Local;
    using File__Analyze::Buffer_Read_Text_Utf16;
    using File__Analyze::Buffer_Skip_Bytes;

protected:
    void Span_Data_Read() override { Body(*this); }

private:
    explicit Reader(std::function<void(Reader&)> Parser_Body)
        : Body(std::move(Parser_Body))
    {}

    std::function<void(Reader&)> Body;
};

/// Bits written as digits, blanks ignored, filled up with zeros to whole bytes.
std::string Bits_Bytes(std::string Digits)
{
    std::erase(Digits, ' ');
    Digits.resize((Digits.size() + 7) / 8 * 8, '0');
    std::string Bytes;
    for (size_t Pos = 0; Pos < Digits.size(); Pos += 8)
        Bytes += static_cast<char>(std::stoi(Digits.substr(Pos, 8), nullptr, 2));
    return Bytes;
}
}

TEST(Readers, Read_Numbers_In_Both_Orders)
{
    const auto Bytes = "\x00\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F"s;
    const auto Read = [&](auto Body) { return Reader::Run(Bytes, [&](Reader& Self) { return Self.End(Body(Self)); }); };
    using Number = Reader::Outcome<uint64_t>;
    EXPECT_EQ(Read([](Reader& Self) { return uint64_t{Self.Buffer_Read_Int32BE()}; }), (Number{0x00010203, 12, true}));
    EXPECT_EQ(Read([](Reader& Self) { return Self.Buffer_Read_Int48BE(); }), (Number{0x000102030405, 10, true}));
    EXPECT_EQ(Read([](Reader& Self) { return uint64_t{Self.Buffer_Read_Int24LE()}; }), (Number{0x020100, 13, true}));
    EXPECT_EQ(Read([](Reader& Self) { return Self.Buffer_Read_Int64LE(); }), (Number{0x0706050403020100, 8, true}));
    EXPECT_EQ(Read([](Reader& Self) { return uint64_t{Self.Buffer_Peek_Int24BE()}; }), (Number{0x000102, 16, true}));
    const auto Guid = Reader::Run(Bytes, [](Reader& Self) { return Self.Buffer_Read_Guid(); });
    EXPECT_EQ(Guid, (UInt128{0x0706050403020100, 0x08090A0B0C0D0E0F}));
    const auto Label = Reader::Run(Bytes, [](Reader& Self) { return Self.Buffer_Read_Int128BE(); });
    EXPECT_EQ(Label, (UInt128{0x0001020304050607, 0x08090A0B0C0D0E0F}));
}

TEST(Readers, Give_Nothing_Past_The_End)
{
    const auto Short = [](auto Read) {
        return Reader::Run("abc", [&](Reader& Self) {
            Read(Self);
            return !Self.Span_Is_Healthy() && Self.End(0).Left == 0;
        });
    };
    EXPECT_TRUE(Short([](Reader& Self) { EXPECT_EQ(Self.Buffer_Read_Int32BE(), 0u); }));
    EXPECT_TRUE(Short([](Reader& Self) { EXPECT_EQ(Self.Buffer_Read_Bytes(static_cast<size_t>(-1)), ""); }));
    EXPECT_TRUE(Short([](Reader& Self) { EXPECT_EQ(Self.Buffer_Read_Text_Local(4), u""); }));
    EXPECT_TRUE(Short([](Reader& Self) { EXPECT_EQ(Self.Buffer_Read_Guid(), UInt128()); }));
    EXPECT_TRUE(Short([](Reader& Self) { EXPECT_EQ(Self.Buffer_Read_F64BE(), 0); }));
    EXPECT_TRUE(Short([](Reader& Self) {
        Self.Bits_Attach();
        EXPECT_EQ(Self.Bits_Read_U32(20), 0x61626u);
        EXPECT_EQ(Self.Bits_Read_U32(5), 0u);
        EXPECT_EQ(Self.Bits_Left(), 0u);
        Self.Bits_Detach();
    }));
    EXPECT_TRUE(Short([](Reader& Self) {
        Self.Bits_Attach_LE();
        EXPECT_EQ(Self.Bits_Read_U32(12), 0x261u);
        EXPECT_EQ(Self.Bits_Left(), 12u);
        EXPECT_EQ(Self.Bits_Read_U32(13), 0u);
        Self.Bits_Detach_LE();
    }));
}

TEST(Readers, Go_On_After_The_Bits_That_Were_Read)
{
    const auto Read = Reader::Run("\xA5\x12\x34\x56\x78\x9A\xBC\xDE\xF0\xFF"s, [](Reader& Self) {
        Self.Bits_Attach();
        EXPECT_TRUE(Self.Bits_Peek_Flag());
        Self.Bits_Expect_One();
        EXPECT_EQ(Self.Bits_Read_U32(7), 0x25u);
        EXPECT_EQ(Self.Bits_Read_U32(32), 0x12345678u);
        EXPECT_EQ(Self.Bits_Read_U32(24), 0x9ABCDEu);
        Self.Bits_Skip(3);
        Self.Bits_Detach();
        return Self.End(Self.Buffer_Read_Bytes(1));
    });
    EXPECT_EQ(Read, (Reader::Outcome<std::string>{"\xFF", 0, true}));
}

TEST(Readers, Read_Exponential_Codes)
{
    constexpr struct
    {
        const char* Digits;
        uint32_t Unsigned;
        int32_t Signed;
    } Cases[] = {
        {"1", 0, 0},
        {"010", 1, 1},
        {"011", 2, -1},
        {"00111", 6, -3},
        {"0000000000000000 0000000000000001 1111111111111111 1111111111111110", 0xFFFFFFFE, 0},
    };
    for (const auto& Case : Cases)
        EXPECT_EQ(Reader::Bits(Bits_Bytes(Case.Digits), &Reader::Bits_Read_Golomb).Read, Case.Unsigned) << Case.Digits;
    for (const auto& Case : std::span(Cases).first(4))
        EXPECT_EQ(Reader::Bits(Bits_Bytes(Case.Digits), &Reader::Bits_Read_Golomb_Signed).Read, Case.Signed);
    EXPECT_FALSE(Reader::Bits(std::string(10, '\0'), &Reader::Bits_Read_Golomb).Healthy);
    // Cut in the middle: zeros stand for what is missing.
    EXPECT_EQ(Reader::Bits("\x01", &Reader::Bits_Read_Golomb).Read, 127u);

    EXPECT_EQ(Reader::Bits(Bits_Bytes("1"), &Reader::Bits_Read_Golomb_Interleaved).Read, 0u);
    EXPECT_EQ(Reader::Bits(Bits_Bytes("00 01 1"), &Reader::Bits_Read_Golomb_Interleaved).Read, 4u);
    for (const auto& [Digits, Type] : {std::pair{"0", 1}, {"10", 2}, {"110", 0}, {"1110", 3}, {"1111", 4}})
        EXPECT_EQ(Reader::Bits(Bits_Bytes(Digits), &Reader::Bits_Read_Prefix_Code).Read, Type) << Digits;
}

TEST(Readers, Read_Sizes_Of_Varying_Length)
{
    const auto Ebml = [](const std::string& Bytes) {
        return Reader::Run(Bytes, [](Reader& Self) { return Self.End(Self.Buffer_Read_Ebml_Size()); });
    };
    using Number = Reader::Outcome<uint64_t>;
    EXPECT_EQ(Ebml("\x81"), (Number{1, 0, true}));
    EXPECT_EQ(Ebml("\x40\x02?"), (Number{2, 1, true}));
    EXPECT_EQ(Ebml("\x01\xFF\xFF\xFF\xFF\xFF\xFF\xFF"), (Number{0xFFFFFFFFFFFFFF, 0, true}));
    EXPECT_EQ(Ebml("\xFF???"), (Number{4, 3, true}));
    EXPECT_EQ(Ebml("\0???????????"s), (Number{0, 0, false}));
    EXPECT_EQ(Ebml("\x40"), (Number{0, 0, false}));

    for (const auto& [Bytes, Value] :
        {std::pair{"\x80"s, -63}, {"\xBF"s, 0}, {"\xFF"s, 64}, {"\x5F\xFF"s, 0}, {"\x60\x00"s, 1}})
        EXPECT_EQ(Reader::Run(Bytes, [](Reader& Self) { return Self.Buffer_Read_Ebml_Signed(); }), Value);

    const auto Size7 = [](const std::string& Bytes) {
        return Reader::Run(Bytes, [](Reader& Self) { return Self.End(Self.Bits_Read_Size7()); });
    };
    EXPECT_EQ(Size7("\x05"), (Number{5, 0, true}));
    EXPECT_EQ(Size7("\x81\x00?"s), (Number{128, 1, true}));
    EXPECT_EQ(Size7("\x81"), (Number{0, 0, false}));
    EXPECT_EQ(Size7(std::string(12, '\xFF')), (Number{0, 0, false}));
}

TEST(Readers, Read_Texts_And_Fractions)
{
    for (const auto& [Bytes, Value] :
        {std::pair{"\0\1\x80\0"s, 1.5F}, {"\xFF\xFF\0\0"s, -1.0F}, {"\xFF\xFF\xC0\0"s, -0.25F}})
        EXPECT_EQ(Reader::Run(Bytes, [](Reader& Self) { return Self.Bits_Read_Fixed32(16); }), Value);
    EXPECT_EQ(Reader::Run("\xFF\xFEh\0i\0"s, [](Reader& Self) { return Self.Buffer_Read_Text_Utf16(6); }), u"hi");
}

namespace
{
class Video_Parser : public File__Analyze
{
public:
    std::string Places;
    bool Passed = false;

protected:
    bool File_Header_Probe() override { return Passed = Foreign_Signature_Check(); }
    void Buffer_Parse() override
    {
        while (Start_Code_Seek())
        {
            Places += Text_String::Number_Make(Buffer_Origin + Buffer_Cursor).Utf8_Encode() + " ";
            Buffer_Cursor += 3;
        }
        Span_Wait_More();
    }
};
}

TEST(Readers, Find_Start_Codes_Across_Buffers)
{
    const auto Input = "\1\0\1\0\0\1xx\0\0\0\1\0\0\0\0\1\0\0"s;
    for (const size_t Piece : {1, 2, 3, 100})
    {
        Video_Parser Parser;
        Feed(Parser, Input, {Piece});
        EXPECT_EQ(Parser.Places, "3 9 14 ") << Piece;
    }
}

TEST(Readers, Know_Foreign_Signatures)
{
    const auto Packets = [](size_t First, size_t Size) {
        std::string Bytes(1000, 'x');
        for (size_t Pos = First; Pos < Bytes.size(); Pos += Size)
            Bytes[Pos] = 0x47;
        return Bytes;
    };
    const std::string Rest(800, 'x');
    for (const auto& Input : {"RIFF" + Rest, "FLV" + Rest, "1234ftyp" + Rest, "\0\0\0\0\1---------\xE1\xE2"s + Rest,
             Packets(0, 188), Packets(100, 188), Packets(4, 192)})
    {
        Video_Parser Parser;
        Feed(Parser, Input);
        EXPECT_FALSE(Parser.Passed) << Input.substr(0, 8);
    }
    for (const auto& Input : {"\0\0\1"s + Rest, "RIFF" + Rest.substr(0, 690), Packets(195, 192).substr(0, 768)})
    {
        Video_Parser Parser;
        Feed(Parser, Input);
        EXPECT_TRUE(Parser.Passed) << Input.substr(0, 8);
    }
}

namespace
{
/// Start code elements, each listed with its code and its bytes without the escape '-'.
class Start_Code_Parser : public File__Start_Codes
{
protected:
    void Span_Data_Read() override
    {
        Parse_Accept();
        std::string Clean;
        for (const uint8_t Byte : Buffer_Read_Span(Span_Left()))
            if (Byte != '-')
                Clean += static_cast<char>(Byte);
        Span_Offset = 0;
        std::string Read(1, static_cast<char>(Span_Code));
        {
            const Span_Substitute Copy(*this, {reinterpret_cast<const uint8_t*>(Clean.data()), Clean.size()});
            Read += Buffer_Read_Bytes(Span_Left());
        }
        Read += Buffer_Read_Bytes(1); // from the element again
        Stream_Field_Set(General_Title, Text_String::Utf8_Make(Read));
    }
    void Sync_First_Found() override { Begun = true; }
    void Streams_Conclude() override { Stream_Field_Set(General_Comment, Begun); }

    bool Begun = false;
};
}

TEST(Start_Codes, Reach_Up_To_The_Next_Prefix)
{
    using namespace std::string_literals;
    const auto Input = "..\0\0\1Ao-ne\0\0\1B-t\1\0\0\1C--"s;
    const auto Title = "Title=Aoneo / Bt\1- / C-\n"s;
    const auto Searched = Feed_Every_Way<Start_Code_Parser>(Input);
    EXPECT_NE(Searched.find(Title), std::string::npos) << Searched;

    // A payload that begins at a start code and is whole needs neither a search nor what follows.
    Start_Code_Parser Parser;
    Parser.Sync_Required = false;
    Parser.Payload_Whole = true;
    const auto Found = Feed(Parser, Input.substr(2));
    EXPECT_NE(Found.find(Title), std::string::npos) << Found;
    EXPECT_NE(Found.find("Comment=1\n"), std::string::npos) << Found;
}
