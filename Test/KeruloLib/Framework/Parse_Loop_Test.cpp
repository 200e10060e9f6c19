/*
 * Drives File__Analyze through small made-up formats and checks what it reads, at which place, and
 * when it gives up. The nested format is built with Element and read by Nested_Parser, whose notes
 * become a field at the end; Notes_Of takes them back out of the text that Feed returns. Parser_Of
 * runs a lambda on elements of a fixed size, and Sync_Parser has to search for its elements. Tests
 * in which the single feeds matter call Input_Open themselves and then Feed_Once.
 */
#include "KeruloLib/Framework/Feed_Help.h"

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Settings/Event.h"

#include <functional>

using namespace std::string_literals;

namespace
{
/// An element: a code of four characters, the size of the whole in 32 bits, the data.
std::string Element(const std::string& Code, const std::string& Data)
{
    // The size counts the 8 bytes of code and size as well: "one" makes an element of 11 bytes.
    return Code + Bytes_BE(Data.size() + 8, 4) + Data;
}

/// Elements in elements. It notes what it meets, and where, as fields of the General stream.
class Nested_Parser : public File__Analyze
{
public:
    Nested_Parser() { Whole_Element_Wanted = false; }
    std::string Notes;
    int Jumps = 0;

protected:
    // False asks for more bytes, true says that the question is settled, also when the answer was
    // to reject. With pieces of one byte the first calls see fewer than four.
    bool File_Header_Probe() override
    {
        if (Span_Left() < 4)
            return false;
        // The number is the four letters NEST that open Head.
        if (Buffer_Peek_Int32BE() != 0x4E455354)
            Parse_Reject();
        return true;
    }
    void File_Header_Read() override
    {
        Buffer_Skip_Bytes(4);
        const auto Name_Size = Buffer_Read_Int8();
        const auto Name = Buffer_Read_Text_Utf8(Name_Size);
        // The name may not have arrived in full yet. Leaving before Parse_Accept keeps a half-read
        // name out of the Title.
        if (!Span_Is_Healthy())
            return;
        Parse_Accept();
        Stream_Field_Set(General_Title, Name);
    }
    void Span_Header_Read() override
    {
        Span_Code_Set(Buffer_Read_Int32BE());
        Span_Length_Set(Buffer_Read_Int32BE());
    }
    void Span_Data_Read() override { Elements.Read(*this); }
    // The notes leave the parser as a field, because Feed gives back nothing but the text of the
    // fields.
    void Streams_Conclude() override
    {
        Stream_Field_Set_Named({Stream_Kind::General, 0}, u"Notes", Text_String::Utf8_Make(Notes));
    }

    void Note(const std::string& Text)
    {
        // The note is the level, the place in the file and the text. The place is where the data
        // of the element begins, even after reading, as the readers do not move Buffer_Cursor:
        // "one" in the first box is noted at 9 + 8 + 8 = 25.
        Notes += Text_String::Number_Make(Span_Level).Utf8_Encode() + "@" +
                 Text_String::Number_Make(Buffer_Origin + Buffer_Cursor).Utf8_Encode() + ":" + Text + " ";
    }
    void Box_Read() { Note("box"); }
    void Text_Read() { Note(Buffer_Read_Text_Utf8(Span_Left()).Utf8_Encode()); }
    void Jump_Read()
    {
        const auto Target = Buffer_Read_Int64BE();
        // A damaged element may hold fewer than eight bytes; what was read then is no target.
        if (!Span_Is_Healthy())
            return;
        Note("jump");
        // Counted so that a derived parser can stop following jumps that lead in a circle.
        Jumps++;
        Parse_Jump(Target);
        // Careless, but harmless: there is nothing left to read.
        EXPECT_EQ(Buffer_Read_Int64BE(), 0u);
    }

private:
    static const std::vector<Element_Table<Nested_Parser>::Row> Inner;
    static const Element_Table<Nested_Parser> Elements;
};

// Inner has to stay above Elements: static members of one source file are initialised in the order
// of their definitions, and the rows of Elements copy Inner.
const std::vector<Element_Table<Nested_Parser>::Row> Nested_Parser::Inner = {
    {"text", &Nested_Parser::Text_Read},
    {"jump", &Nested_Parser::Jump_Read},
};
// A row names a code, what reads it, and the rows that are valid inside it. A code without a row
// at its level, such as "free", is passed over with everything in it.
const Element_Table<Nested_Parser> Nested_Parser::Elements = {
    {"text", &Nested_Parser::Text_Read},
    {"jump", &Nested_Parser::Jump_Read},
    {"boxA", &Nested_Parser::Box_Read,
        {{"text", &Nested_Parser::Text_Read}, {"boxB", &Nested_Parser::Box_Read, Inner}}},
    {"boxC", &Nested_Parser::Box_Read, Inner},
    {"nest", &Nested_Parser::Box_Read, {{Element_Any, &Nested_Parser::Text_Read}}},
};

const auto Head = "NEST\4name"s;

std::string Notes_Of(const std::string& Found)
{
    // The 6 is the length of "Notes=". The blank after the last note is kept, so expected strings
    // end with one.
    const auto Begin = Found.find("Notes=");
    return Begin == Found.npos ? "" : Found.substr(Begin + 6, Found.find('\n', Begin) - Begin - 6);
}
}

TEST(Parse_Loop, Finds_The_Same_However_It_Is_Fed)
{
    // A jump over some texts, one back into the bytes of an element that was skipped, one ahead, one past the end.
    const auto First = Head + Element("boxA", Element("text", "one") + Element("boxB", Element("text", "two")) +
                                                  Element("free", std::string(9000, 'f')) + Element("text", "three"));
    // The 8 is the header of the "free" element: the target is the "text" element inside it, which
    // the first pass skips.
    const auto Hidden_At = First.size() + 8;
    const size_t Jump_Size = 16;
    const auto Over_At = Hidden_At + Element("text", "hidden").size() + Jump_Size;
    // Stands behind the jumps, so an "nnn" in the notes would show that a jump was not followed at
    // once.
    const auto Never = Element("text", std::string(200, 'n'));
    const auto After_At = Over_At + Jump_Size + Never.size();
    // This jump leaves boxC in the middle. What is read at the target is noted at level 1, since
    // the box is no longer its parent.
    const auto Back = Element("boxC", Element("text", "four") + Element("jump", Bytes_BE(Hidden_At, 8)) + Never);
    const auto Input =
        First + Element("free", Element("text", "hidden") + Element("jump", Bytes_BE(After_At + Back.size(), 8))) +
        Element("jump", Bytes_BE(After_At, 8)) + Never + Back + Element("text", "five") +
        Element("jump", Bytes_BE(1 << 30, 8)) + Never;

    const auto Found = Feed_Every_Way<Nested_Parser>(Input);
    EXPECT_NE(Found.find("Title=name\n"), Found.npos) << Found;
    // The order is that of the jumps, not of the file: after the jump at 9358 come the hidden
    // elements at 9084 and 9098, and from there reading goes on behind boxC at 9582. The last
    // target is past the end, so nothing follows it.
    EXPECT_EQ(Notes_Of(Found),
        "1@17:box 2@25:one 2@36:box 3@44:two 2@9063:three 1@9114:jump 1@9338:box 2@9346:four 2@9358:jump "
        "1@9084:hidden 1@9098:jump 1@9582:five 1@9594:jump ");
}

TEST(Parse_Loop, Reads_An_Input_Of_Unknown_Size_To_Its_End)
{
    // The last element claims more than there is.
    const auto Input = Head + Element("boxC", Element("text", "one")) + "text" + Bytes_BE(1000, 4) + "cut";
    for (const size_t Piece : {1, 7, 4096})
        for (const bool Size_Known : {false, true})
        {
            Nested_Parser Parser;
            EXPECT_EQ(Notes_Of(Feed(Parser, Input, {Piece, 0, Size_Known})), "1@17:box 2@25:one 1@36:cut ")
                << Piece << Size_Known;
        }
}

TEST(Parse_Loop, Skips_The_Rest_Of_A_Parent_After_A_Broken_Header)
{
    // The first rest is too short for a header of 8 bytes, the second has a size of 0, less than
    // its own header. In both cases the parent's size still tells where "two" begins.
    const auto Broken = {"cut"s, Element("text", "a").substr(0, 4) + Bytes_BE(0, 4) + "never"};
    for (const auto& Rest : Broken)
        EXPECT_EQ(Notes_Of(Feed_Every_Way<Nested_Parser>(
                      Head + Element("boxC", Element("text", "one") + Rest) + Element("text", "two"))),
            Rest == "cut" ? "1@17:box 2@25:one 1@39:two " : "1@17:box 2@25:one 1@49:two ");
}

TEST(Parse_Loop, Enters_An_Element_Too_Large_To_Keep)
{
    class Whole_Parser : public Nested_Parser
    {
    public:
        // Asks for whole elements, which boxC with more than two megabytes must not be held to:
        // its children are read one by one all the same.
        Whole_Parser() { Whole_Element_Wanted = true; }
    };
    const auto Free = Element("free", std::string(0x200000, 'x'));
    EXPECT_EQ(
        Notes_Of(Feed_Every_Way<Whole_Parser>(
            Head + Element("boxC", Element("text", "one") + Free + Element("text", "two")) + Element("text", "three"))),
        "1@17:box 2@25:one 2@2097196:two 1@2097207:three ");
}

TEST(Parse_Loop, Looks_For_What_It_Accepts_Within_Some_Megabytes)
{
    class Late_Parser : public Nested_Parser
    {
    protected:
        // No header to check: the parser stays undecided until it meets the code "good".
        bool File_Header_Probe() override { return true; }
        void File_Header_Read() override {}
        void Span_Data_Read() override
        {
            if (Span_Code == Element_Code("good").Value)
                Parse_Accept();
        }
    };
    for (const size_t Megabytes : {1, 15, 17})
        for (const size_t Size_At_Most : {1, 100})
        {
            std::string Input;
            // 17 megabytes become 17 elements of one megabyte, or a single one of 17. The limit
            // must count the bytes passed over, not the elements.
            for (size_t Left = Megabytes; Left;)
            {
                const auto Size = std::min(Left, Size_At_Most);
                Input += Element("free", std::string(Size * 0x100000, 'x'));
                Left -= Size;
            }
            Late_Parser Parser;
            Feed(Parser, Input + Element("good", ""), {0x10000});
            // Only the 17 megabytes lie beyond the limit; the headers add 8 bytes per element and
            // do not take 15 over it.
            EXPECT_EQ(Parser.Is_Accepted(), Megabytes < 16) << Megabytes;
        }
}

TEST(Parse_Loop, Enters_No_Element_Too_Deep)
{
    // With 100 shells around it the text lies at level 101.
    auto Input = Element("text", "deep");
    for (int Depth = 0; Depth < 100; Depth++)
        Input = Element("deep", Input);

    class Deep_Parser : public Nested_Parser
    {
    public:
        size_t Deepest = 0;

    protected:
        void Span_Data_Read() override
        {
            Deepest = std::max(Deepest, Span_Level);
            // Called for each element whatever its code, so that only the parse loop itself can
            // stop the descent.
            Span_Children_Enter();
        }
    } Parser;
    Feed(Parser, Head + Input + Element("text", "after"));
    // What lies deeper than level 62 is passed over, and the file stays accepted.
    EXPECT_EQ(Parser.Deepest, 62u);
    EXPECT_TRUE(Parser.Is_Accepted());
}

namespace
{
/// A parser made of one function that reads a buffer, or of one that reads an element of 10 bytes.
class Parser_Of : public File__Analyze
{
public:
    using Body = std::function<void(Parser_Of&)>;
    // The function gets the parser as an argument, because the lambda is written before the parser
    // it belongs to exists.
    explicit Parser_Of(Body Parser_Element)
        : On_Element(std::move(Parser_Element))
    {}

    using File__Analyze::Buffer_Read_Int32BE;
    using File__Analyze::Buffer_Skip_Bytes;
    using File__Analyze::Buffer_Skip_Rest;
    using File__Analyze::Demux_Send;
    using File__Analyze::Error_Factor;
    using File__Analyze::Parser_Id;
    using File__Analyze::Span_Data_Short;
    using File__Analyze::Span_Left;
    using File__Analyze::Span_Narrow;
    using File__Analyze::Span_Size;
    void Whole_Element_Wanted_Clear() { Whole_Element_Wanted = false; }
    size_t Elements = 0;
    uint64_t Element_Size = 10;

protected:
    // Takes no bytes for a header, so the data is the whole element and Span_Left starts at
    // Element_Size.
    void Span_Header_Read() override { Span_Length_Set(Element_Size); }
    void Span_Data_Read() override
    {
        Elements++;
        // Accepts before the function runs, so that a function which only reads or fails need not
        // do it. Elements already counts the current element there, from 1 on.
        if (!Is_Accepted())
            Parse_Accept();
        On_Element(*this);
    }

private:
    Body On_Element;
};

/// Opens a parser and feeds it once.
void Feed_Once(File__Analyze& Parser, const std::string& Bytes)
{
    // One call, with no jumps followed and no closing; Input_Open is up to the caller.
    Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Bytes.data()), Bytes.size());
}
}

TEST(Parse_Loop, Rejects_After_Too_Many_Errors_In_A_Buffer)
{
    constexpr struct
    {
        // Errors is the number that leads to rejection. It grows with the buffer, from 2 at 10000
        // and at 16385 bytes to 8 at 65536, and Factor multiplies it: 10000 bytes with a factor of
        // 2 bear 3 errors and fail at the fourth.
        size_t Buffer_Size, Factor, Errors;
    } Cases[] = {{10000, 1, 2}, {10000, 2, 4}, {16385, 1, 2}, {65536, 1, 8}};
    for (const auto& Case : Cases)
        for (const bool Too_Many : {false, true})
        {
            const size_t Errors = Case.Errors - (Too_Many ? 0 : 1);
            Parser_Of Parser([&](Parser_Of& Self) {
                // Skipping 11 bytes in an element of 10 is one error. The first elements fail and
                // those after them must be healthy again.
                if (Self.Elements <= Errors)
                    Self.Buffer_Skip_Bytes(11);
                EXPECT_EQ(Self.Span_Is_Healthy(), Self.Elements > Errors);
            });
            Parser.Error_Factor = Case.Factor;
            Feed(Parser, std::string(Case.Buffer_Size, 'x'));
            EXPECT_EQ(Parser.Is_Accepted(), !Too_Many) << Case.Buffer_Size;
            // A rejected parser leaves no stream behind, not even General.
            EXPECT_EQ(Parser.Stream_Count_Query(Stream_Kind::General), Too_Many ? 0u : 1u);
        }
}

TEST(Parse_Loop, Never_Waits_Within_Whole_Payloads)
{
    std::string Read;
    Parser_Of Parser([&](Parser_Of& Self) {
        const auto Value = Self.Buffer_Read_Int32BE();
        Read += Self.Span_Is_Healthy() ? static_cast<char>(Value) : '!';
    });
    // An element cut by the end of a payload is handed over as it is and not completed from the
    // next one.
    Parser.Payload_Whole = true;
    // The second payload is too short for the number and gives "!". The C and the D are cut as
    // well, yet have the four bytes that are read. The suffix s keeps the zero bytes, at which a
    // plain literal would end.
    Parser.Input_Open();
    // The element of the second payload is cut, the third has more than one.
    for (const auto& Payload : {"\0\0\0A......"s, "\0\0"s, "\0\0\0B......\0\0\0C.."s, ""s, "\0\0\0D"s})
        Feed_Once(Parser, Payload);
    EXPECT_EQ(Read, "A!BCD");
}

TEST(Parse_Loop, Narrows_The_Readers_To_A_Block)
{
    std::string Read;
    Parser_Of Parser([&](Parser_Of& Self) {
        {
            const Parser_Of::Span_Narrow Block(Self, 3);
            EXPECT_EQ(Self.Span_Left(), 3u);
            Self.Buffer_Read_Int32BE();
            EXPECT_FALSE(Self.Span_Is_Healthy());
        }
        // The end of the block clears the error made inside it: damage in a block does not spoil
        // the element around it.
        EXPECT_TRUE(Self.Span_Is_Healthy());
        {
            const Parser_Of::Span_Narrow Block(Self, 3);
            Self.Buffer_Skip_Bytes(1);
        }
        // Leaving a block moves to its end, however little was read: 10 - 3 - 3 = 4, though the
        // second block skipped one byte.
        EXPECT_EQ(Self.Span_Left(), 4u);
        {
            const Parser_Of::Span_Narrow Block(Self, 5);
            EXPECT_EQ(Self.Span_Left(), 0u);
        }
        // Only 4 bytes were left for a block of 5. That is an error of the element itself and
        // outlives the block.
        EXPECT_FALSE(Self.Span_Is_Healthy());
    });
    Feed(Parser, std::string(10, 'x'));
    EXPECT_EQ(Parser.Elements, 1u);
}

namespace
{
/// Elements begin with "S" and a size; the search also stops at "F", which is none.
class Sync_Parser : public File__Analyze
{
public:
    Sync_Parser()
    {
        Sync_Required = true;
        // Damage is the subject here, so more errors are borne before the parser rejects.
        Error_Factor = 10;
    }
    std::string Read;

protected:
    bool Sync_Seek() override
    {
        // Leaves the cursor on the byte found. "F" is a false hit on purpose, which Sync_Verify
        // has to turn down.
        for (; Buffer_Cursor < Buffer_Length; Buffer_Cursor++)
            if (const auto Byte = Buffer_Peek_Int8(); Byte == 'S' || Byte == 'F')
                return true;
        Buffer_Peek_Int32BE(); // too far: no error of the file
        return false;
    }
    bool Sync_Verify() override
    {
        if (!Span_Left())
            return false;
        // The byte is only looked at as far as the element goes: Span_Header_Read starts at the
        // same "S" again.
        Sync_Locked = Buffer_Read_Int8() == 'S';
        return true;
    }
    void Span_Header_Read() override
    {
        Buffer_Skip_Bytes(1);
        const auto Size = Buffer_Read_Int8();
        if (Size == '?')
            Span_Mark_Broken();
        // The digit counts the whole element, so "S5one" is "S", "5" and three bytes of data. For
        // "?" this gives 63 - 48 = 15, a size that must not be relied on once the span is marked
        // broken.
        Span_Length_Set(static_cast<uint64_t>(Size - '0'));
    }
    void Span_Data_Read() override
    {
        Parse_Accept();
        Read += Buffer_Read_Bytes(Span_Left()) + " ";
    }
    void Streams_Conclude() override
    {
        Stream_Field_Set(General_Title, Text_String::Utf8_Make(Read));
        Stream_Field_Set(General_Comment, Sync_First_Offset);
    }
};
}

TEST(Parse_Loop, Finds_Its_Way_Back_Into_A_Damaged_Stream)
{
    // "S?" claims 15 bytes, but "S7three" begins two bytes after it and must be found. The 20000
    // dots are longer than the largest of the pieces, so the search has to go on across feeds.
    const auto Found =
        Feed_Every_Way<Sync_Parser>("..FFS5oneFFxxFS5two...S?S7three.........." + std::string(20000, '.') + "S6four");
    EXPECT_NE(Found.find("Title=one two three four \n"), Found.npos) << Found;
    // The first place that Sync_Seek stopped at counts, although it was an "F" and no element.
    EXPECT_NE(Found.find("Comment=2\n"), Found.npos) << Found;
}

TEST(Parse_Loop, Gives_Up_What_Never_Synchronises)
{
    const std::string Block(0x10000, '.');
    for (const bool Is_Subparser : {false, true})
    {
        Sync_Parser Parser;
        Parser.Is_Subparser = Is_Subparser;
        Parser.Input_Open();
        size_t Blocks = 0;
        while (Blocks < 20 && !Parser.Is_Finished())
        {
            Feed_Once(Parser, Block);
            Blocks++;
        }
        // 16 blocks of 64 KiB are one megabyte without a hit. A subparser goes on, here until the
        // loop ends at 20.
        EXPECT_EQ(Blocks, Is_Subparser ? 20u : 16u);
    }
}

TEST(Parse_Loop, Gives_Up_What_Synchronises_And_Shows_No_Header)
{
    class Headerless_Parser : public Sync_Parser
    {
        bool Sync_Seek() override
        {
            // Claims a hit at the start of a buffer and none after it. Bytes are thus found again
            // and again, but being "F" they never pass Sync_Verify.
            if (!Buffer_Cursor)
                return true;
            Buffer_Cursor = Buffer_Length;
            return false;
        }
    };
    const std::string Block(0x100000, 'F');
    for (const bool Is_Subparser : {false, true})
    {
        Headerless_Parser Parser;
        Parser.Is_Subparser = Is_Subparser;
        Parser.Input_Open();
        size_t Blocks = 0;
        while (Blocks < 140 && !Parser.Is_Finished())
        {
            Feed_Once(Parser, Block);
            Blocks++;
        }
        // Hits without an element are borne far longer than no hits at all: 129 blocks of one MiB
        // against a single MiB in the test before.
        EXPECT_EQ(Blocks, Is_Subparser ? 140u : 129u);
    }
}

TEST(Parse_Loop, Feeds_The_Parsers_Of_Tracks)
{
    // Each element of the container carries 7 bytes of a track whose own elements have 10; they lie apart.
    std::string Offsets;
    Parser_Of Track([&](Parser_Of& Self) {
        Offsets += Text_String::Number_Make(Self.Span_Position()).Utf8_Encode() + " ";
        Self.Parse_Jump(5); // never moves the container
    });
    Parser_Of Container([&](Parser_Of& Self) {
        // Opened once, at the first element; the later ones only feed it.
        if (Self.Elements == 1)
            Self.Subparser_Open(&Track);
        Self.Buffer_Skip_Bytes(3);
        // Elements 1, 3, 5 and 7 carry the track. The others pass nullptr, which must use up the
        // rest of the element just the same.
        if (Self.Elements % 2)
            Self.Subparser_Feed_Rest(&Track);
        else
            Self.Subparser_Feed_Rest(nullptr);
        EXPECT_EQ(Self.Span_Left(), 0u);
    });
    Feed(Container, std::string(70, 'x'), {10});
    // What it kept of a piece stands right before the next one.
    EXPECT_EQ(Offsets, "16 39 ");
    EXPECT_EQ(Container.Stream_Count_Query(Stream_Kind::General), 1u);
}

TEST(Parse_Loop, Passes_Over_What_A_Track_Does_Not_Need_Across_Feeds)
{
    std::string Firsts;
    // The shift leaves the first of the four bytes. The other 21 of an element are never asked
    // for.
    Parser_Of Track([&](Parser_Of& Self) { Firsts += static_cast<char>(Self.Buffer_Read_Int32BE() >> 24); });
    Track.Whole_Element_Wanted_Clear();
    Track.Is_Subparser = true;
    Track.Element_Size = 25;
    Track.Input_Open();
    // Elements of 25 bytes begin at 0, 25 and 50, where A, B and C stand. Two of them end in a
    // later piece than they began in, so what remains to be skipped must be remembered between
    // feeds.
    for (const auto& Piece : {"A........."s, ".........."s, ".....B...."s, ".........."s, ".........."s, "C........."s})
        Feed_Once(Track, Piece);
    EXPECT_EQ(Firsts, "ABC");
}

namespace
{
/// The data comes before what describes it, so the data is read on a second pass.
class Second_Pass_Parser : public Nested_Parser
{
protected:
    void Span_Data_Read() override
    {
        // Asks for the code at level 1, so the children of "data" are told apart from those of
        // other elements.
        if (Span_Code_At(1) != Element_Code("data").Value)
            Notes += "described ";
        else if (Span_Level == 2)
        {
            // The base class does not ask for whole elements, so the text may be there in part; it
            // is noted once it is complete.
            if (Span_Whole_Or_Wait())
                Notes += Buffer_Read_Text_Utf8(Span_Left()).Utf8_Encode() + " ";
        }
        else if (Notes.empty())
        {
            // Empty notes mean the first pass: the place is saved and the data skipped. On the
            // second pass the notes hold something and the children are entered.
            Span_Stack_Save();
            Notes += "saved ";
        }
        else
            Span_Children_Enter();
    }
    bool Saved_Position_Wanted() override
    {
        Notes += "back ";
        // "data" begins right behind Head, so this leads to the element that was saved.
        Parse_Jump(Head.size());
        return true;
    }
};
}

TEST(Parse_Loop, Comes_Back_To_A_Saved_Place)
{
    const auto Data = Element("data", Element("text", "one") + Element("text", "two"));
    for (const auto& Padding : {""s, Element("free", std::string(70000, 'x'))})
        EXPECT_EQ(Notes_Of(Feed_Every_Way<Second_Pass_Parser>(Head + Data + Padding)),
            Padding.empty() ? "saved back one two " : "saved described back one two described ");
}

TEST(Parse_Loop, Tells_Where_A_Demultiplexed_Payload_Came_From)
{
    struct Seen
    {
        Event_Demux Event;
        std::string Ids;
    };
    // Static, because a lambda that is turned into a plain function pointer cannot capture a local
    // variable. It is emptied below, as it would keep its content if the test ran again in the
    // same process.
    static std::vector<Seen> Payloads;
    Payloads.clear();
    Analysis_Settings Settings;
    const auto Callback = [](const void* Record, uint64_t Size, uint64_t) {
        // Other events come through the same callback; the size tells them apart before the cast.
        if (Size != sizeof(Event_Demux))
            return;
        const auto& Event = *static_cast<const Event_Demux*>(Record);
        // The ids are copied, since the record is only known to last for the call.
        Payloads.push_back({Event, std::string(reinterpret_cast<const char*>(Event.Chain_Ids), 3)});
    };
    // The callback is handed over as text, with its address as a decimal number.
    Settings.Callback_Set(u"CallBack=memory://" +
                          Text_String::Number_Make(reinterpret_cast<uintptr_t>(static_cast<Event_Callback>(Callback))) +
                          u";UserHandler=memory://0");
    ASSERT_TRUE(Settings.Callback_Is_Set());

    Parser_Of Track([](Parser_Of& Self) { Self.Demux_Send(nullptr, 0, 7); });
    Track.Parser_Id = 2;
    Parser_Of Container([&](Parser_Of& Self) {
        Self.Subparser_Open(&Track); // again and again: its own id must stay
        Self.Subparser_Feed_Rest(&Track);
    });
    Container.Parser_Id = 1;
    // Before Feed, which attaches default settings to a parser that has none of its own, and those
    // have no callback.
    Container.Stream_Tables_Attach(&Settings);
    Library_Settings::Get().Setting_Apply(u"Demux", u"1");
    Feed(Container, std::string(20, 'x'));
    // The settings are shared by all tests, so the switch is put back.
    Library_Settings::Get().Setting_Apply(u"Demux", u"0");

    ASSERT_EQ(Payloads.size(), 2u);
    EXPECT_EQ(Payloads[1].Event.Code, 0x02AF0000u);
    // The 20 bytes are two elements, each passed on to the track, which gives two payloads. The
    // second came from byte 10 of the file, seen from the container and not from the track.
    EXPECT_EQ(Payloads[1].Event.Offset, 10u);
    EXPECT_EQ(Payloads[1].Event.Chain_Depth, 2u);
    EXPECT_EQ(Payloads[1].Event.Flag, 7u);
    // The ids run from the outermost parser inwards; the third is the unused one behind a chain of
    // 2.
    EXPECT_EQ(Payloads[1].Ids, "\1\2\0"s);
}

TEST(Parse_Loop, Ends_When_The_Input_Leads_Round_In_A_Circle)
{
    const std::string Bytes(20, 'x');
    for (const bool Gets_Further : {false, true})
    {
        Parser_Of Parser([](Parser_Of& Self) { Self.Parse_Jump(0); });
        Parser.Input_Open(100'000);
        for (size_t Feeds = 0; Feeds < 20000 && !Parser.Is_Finished(); Feeds++)
        {
            // Does what a driver does after a jump. Standing at 0 each time is a circle and must
            // end; moving on by one byte per feed is progress and must not.
            Parser.Buffer_Origin = Gets_Further ? Feeds : 0;
            Parser.Jump_Target = File__Base::Unknown;
            Feed_Once(Parser, Bytes);
        }
        EXPECT_NE(Parser.Is_Finished(), Gets_Further);
    }
}

TEST(Parse_Loop, Gives_Up_An_Input_Of_Nothing_But_Tiny_Elements)
{
    const std::string Bytes(1'000'000, 'x');
    Analysis_Settings Settings;
    for (const uint64_t Size : {2, 24}) // an empty element, and the smallest frame of speech
    {
        Parser_Of Parser([](Parser_Of& Self) { Self.Parse_Accept(); });
        Parser.Element_Size = Size;
        Parser.Stream_Tables_Attach(&Settings);
        Parser.Input_Open(48 * Bytes.size());
        // 1,000,000 is no multiple of 24, so the larger elements also run across the borders of
        // the feeds.
        for (int Feeds = 0; Feeds < 48; Feeds++)
            Feed_Once(Parser, Bytes);
        // The limit is on the number of elements: those of 2 bytes end after 8,000,000, at 16 of
        // the 48 megabytes. Those of 24 bytes need only 2,000,000 for the whole input and are read
        // to its end.
        EXPECT_EQ(Parser.Elements, Size == 2 ? 8'000'000 : 2'000'000);
        // Asked before Input_Close, so that it tells whether the parser gave up by itself.
        EXPECT_EQ(Parser.Is_Finished(), Size == 2);
        Parser.Input_Close();
        EXPECT_EQ(Parser.Stream_Field_Get_Named({Stream_Kind::General, 0}, Finding.Read_Failure).empty(), Size != 2);
    }
}

TEST(Parse_Loop, Survives_Damaged_Input)
{
    // A fixed sequence of damage: no input may read outside its bytes, hang or grow without end.
    const auto Sound = Head +
                       Element("boxA", Element("text", "one") + Element("boxB", Element("jump", Bytes_BE(50, 8)))) +
                       Element("boxC", Element("text", "two") + Element("jump", Bytes_BE(20, 8)));
    uint32_t Random = 1;
    // The low bits of such a generator repeat after a few steps, so they are shifted out. The
    // fixed start makes a failing round come back in every run.
    const auto Next = [&] { return (Random = Random * 1664525 + 1013904223) >> 8; };
    class Jumping_Once : public Nested_Parser
    {
    protected:
        void Span_Data_Read() override
        {
            // Sound already holds a jump back to 20, so it would go round for ever. After ten
            // jumps elements are passed over and the input comes to its end.
            if (Jumps < 10)
                Nested_Parser::Span_Data_Read();
        }
    };
    for (int Round = 0; Round < 1000; Round++)
    {
        auto Input = Sound;
        // Changes one to four bytes behind Head, so the file is still recognised and the damage
        // reaches the elements. Two out of three values are below 32, which makes small, plausible
        // sizes likelier than random bytes would.
        for (uint32_t Damage = Next() % 4 + 1; Damage > 0; Damage--)
            Input[Head.size() + Next() % (Input.size() - Head.size())] =
                static_cast<char>(Next() % 3 ? Next() % 32 : Next());
        Jumping_Once Parser;
        // Pieces of 1 to 40 bytes, jumps sought or read through, size known or not: the way of
        // feeding comes from the same sequence as the damage.
        Feed(Parser, Input, {Next() % 40 + 1, Next() % 2 * 0x20000, Next() % 2 == 0});
        EXPECT_TRUE(Parser.Is_Finished());
    }
}
