/*
 * Writes small H.264 streams bit by bit, has the parser read them and compares chosen fields with
 * expected texts. Golomb and Unit make the codes and the escaped units, Sequence the parameter
 * sets and Picture the slices that follow them. A Sequence and its Pictures must agree in
 * Order_Type and Frames_Only, since these decide which bits a slice header has. Some tests use
 * video from a real encoder instead. Others check what leaves the parser: captions for a callback,
 * and copies of the units in a file or in memory.
 */
#include "KeruloLib/Video/File_Avc.h"

#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Settings/Event.h"
#include "Support/Media.h"

#include <bit>

namespace
{
using namespace std::string_literals;

/// An Exp-Golomb code.
std::pair<uint64_t, size_t> Golomb(uint64_t Value)
{
    // The code is Value + 1 with one zero fewer in front than it has digits: 4 becomes 5, binary
    // 101, written as 00101 in 2 * 3 - 1 = 5 bits.
    return {Value + 1, 2 * std::bit_width(Value + 1) - 1};
}

/// A unit with its start code and escape bytes.
std::string Unit(uint8_t Header, const std::string& Data)
{
    std::string Bytes = "\0\0\1"s + static_cast<char>(Header);
    size_t Zeros = 0;
    for (const char Byte : Data)
    {
        // After two zeros a byte of 0 to 3 could be read as a start code or an escape, so a 3 goes
        // in between: 00 00 01 becomes 00 00 03 01. The count begins again after the 3, so five
        // zeros become 00 00 03 00 00 03 00.
        if (Zeros >= 2 && static_cast<uint8_t>(Byte) <= 3)
        {
            Bytes += '\3';
            Zeros = 0;
        }
        Zeros = Byte ? 0 : Zeros + 1;
        Bytes += Byte;
    }
    return Bytes;
}

// The parameter sets of a stream. The defaults give 45 by 36 macroblocks of 16 pixels, that is 720
// by 576, at 25 frames a second.
struct Sequence
{
    unsigned Order_Type = 0;
    bool Frames_Only = true;
    bool Is_Adaptive = false;
    // In steps of two lines, or of four if Frames_Only is false: 68 * 16 - 2 * 4 = 1080. With 288
    // steps of two nothing is left of 576 lines, and then no size is expected.
    unsigned Crop_Bottom = 0;
    unsigned Aspect = 1;
    // Ticks in a second. A frame takes two of them, so 50 gives 25.000 and 60 gives 30.000.
    unsigned Time_Scale = 50;
    unsigned Width_Units = 45;
    unsigned Height_Units = 36;
    // Goes behind the finished sequence set but before the next start code, so it belongs to that
    // unit.
    std::string Tail = {};

    std::string Bytes() const
    {
        Bit_Fields Fields = {{77, 8}, {0, 8}, {30, 8}, Golomb(0), Golomb(0), Golomb(Order_Type)};
        // Type 0 announces 4 + 2 = 6 bits for the order, the width that Picture writes. In type 1
        // the distances are signed numbers folded into codes: 8 means -4 and 11 means +6.
        if (!Order_Type)
            Fields.push_back(Golomb(2));
        else if (Order_Type == 1) // a reference picture every 6 fields, others 4 before it
            Fields.insert(Fields.end(), {{0, 1}, Golomb(8), Golomb(0), Golomb(1), Golomb(11)});
        // Without Frames_Only the height counts pairs of macroblock rows, so Height_Units has to
        // be even: 68 is sent as 68 / 2 - 1 = 33.
        Fields.insert(Fields.end(), {Golomb(4), {0, 1}, Golomb(Width_Units - 1),
                                        Golomb(Height_Units / (Frames_Only ? 1 : 2) - 1), {Frames_Only, 1}});
        if (!Frames_Only)
            Fields.emplace_back(Is_Adaptive, 1);
        Fields.insert(Fields.end(),
            {{1, 1}, {1, 1}, Golomb(0), Golomb(0), Golomb(0), Golomb(Crop_Bottom), {1, 1}, {1, 1}, {Aspect, 8}});
        // 255 means that the pixel ratio is spelled out. The ratio here is 16 to 0, which can't be
        // used, so the expected shape is that of square pixels, 720 / 576 = 1.250.
        if (Aspect == 255)
            Fields.insert(Fields.end(), {{16, 16}, {0, 16}});
        Fields.insert(Fields.end(), {{0, 3}, {1, 1}, {1, 32}, {Time_Scale, 32}, {0, 5}, {1, 1}});
        return Unit(0x67, Bits_BE(Fields) + Tail) + Unit(0x68, Bits_BE({Golomb(0), Golomb(0), {1, 1}, {1, 1}, {1, 1}}));
    }
};

struct Picture
{
    unsigned Order = 0; ///< of the lsb, two for each frame; with Order_Type 1 the distance from the expected place
    char Type = 'P';
    // Sent in four bits, so callers with longer streams reduce it modulo 16.
    unsigned Number = 0;
    // Any other value than -1 needs Frames_Only to be false, or the slice would have bits that the
    // sequence set doesn't allow.
    int Field = -1; ///< 0: top, 1: bottom
    bool Is_Idr = false;
    std::string Captions = {}; ///< a pair for the first field
    unsigned Order_Type = 0;
    bool Frames_Only = true;

    std::string Bytes() const
    {
        std::string Result;
        if (!Captions.empty())
        {
            const auto Payload = "\xB5\0\x31GA94\3\x41\xFF\xFC"s + Captions + "\xFF";
            // The message type and the size take one byte each, which holds for sizes below 255;
            // here it is 14. The unit must come before the slices, as it belongs to the picture
            // that follows.
            Result = Unit(6, "\4"s + static_cast<char>(Payload.size()) + Payload + "\x80");
        }
        // Two slices for each picture, starting at macroblocks 0 and 100. The parser has to count
        // them as one picture. The number also sets the length of the filling, so the first slice
        // is nearly empty.
        for (const unsigned Macroblock : {0, 100})
        {
            Bit_Fields Fields = {Golomb(Macroblock), Golomb("PBI"s.find(Type) + 5), Golomb(0), {Number, 4}};
            if (Field >= 0)
                Fields.insert(Fields.end(), {{1, 1}, {Field == 1, 1}});
            else if (!Frames_Only)
                Fields.emplace_back(0, 1);
            if (Is_Idr)
                Fields.push_back(Golomb(0));
            // Type 0 sends the order modulo 64. Type 1 sends a signed distance, where a positive n
            // has the code 2n - 1, so 2 becomes 3. Type 2 sends nothing, because pictures are
            // shown as they are decoded.
            if (!Order_Type)
                Fields.emplace_back(Order % 64, 6);
            else if (Order_Type == 1)
                Fields.push_back(Golomb(Order ? 2 * Order - 1 : 0));
            Fields.emplace_back(1, 1);
            const std::string Data(Macroblock, 'x');
            // B pictures get a header that marks them as no reference for others, which also
            // enters the calculation of their order with type 1.
            Result += Unit(Is_Idr ? 0x65 : Type == 'B' ? 1 : 0x41, Bits_BE(Fields) + Data);
        }
        return Result;
    }
};

std::string Describe(const std::string& Stream, std::initializer_list<const char*> Fields)
{
    // The lines keep the order of the stream's fields, whatever the order of the list: Resolution
    // comes before Colorimetry in the results though not in the request.
    return Lines_Of(Feed_Every_Way<File_Avc>(Stream), Fields);
}
}

TEST(File_Avc, Real_Streams)
{
    // No key frames at scene cuts and, where B pictures are used, a fixed number of them:
    // otherwise M and N would depend on the picture content. The height of 142 isn't a multiple of
    // 16, so the size is right only if the cropping is applied.
    const auto Stream = [](const std::string& Options) {
        return File_Read(Media_Make(
            "-f lavfi -i testsrc2=size=180x142:rate=25 -t 4 -c:v libx264 -preset ultrafast -sc_threshold 0 " + Options,
            "264"));
    };
    const std::initializer_list<const char*> Fields = {"Format_Profile", "Format_Settings", "Format_Settings_GOP",
        "Width", "Height", "FrameRate", "FrameRate_Mode", "ScanType", "Colorimetry", "Resolution",
        "Encoded_Library/Name", "BitRate", "BitRate_Mode", "BufferSize"};
    const std::string Picture = "Width=180\nHeight=142\nFrameRate=25.000\n";
    const std::string Scan = "ScanType=Progressive\nEncoded_Library/Name=x264\n";
    // Two B pictures between the others make a distance of M=3, and -g 12 makes N=12.
    EXPECT_EQ(Describe(Stream("-bf 2 -g 12 -x264-params b-adapt=0:b-pyramid=none"), Fields),
        "Format_Profile=Main@L1.1\nFormat_Settings=2 Ref Frames\nFormat_Settings_GOP=M=3, N=12\n" + Picture +
            "Resolution=8\nColorimetry=4:2:0\n" + Scan);

    const auto Describe_Once = [&](const std::string& Options) {
        File_Avc Parser;
        return Lines_Of(Feed(Parser, Stream(Options)), Fields);
    };
    // The buffer of 200k bits is reported in bytes: 200000 / 8 = 25000.
    EXPECT_EQ(Describe_Once("-bf 3 -g 50 -b:v 100k -maxrate 100k -bufsize 200k "
                            "-x264-params b-adapt=0:b-pyramid=normal:open-gop=1:nal-hrd=cbr"),
        "Format_Profile=Main@L1.1\nFormat_Settings=4 Ref Frames\nFormat_Settings_GOP=M=4, N=50\nBitRate_Mode=CBR\n"
        "BitRate=100000\n" +
            Picture + "Resolution=8\nColorimetry=4:2:0\n" + Scan + "BufferSize=25000\n");
    EXPECT_EQ(Describe_Once("-profile:v baseline -g 10"),
        "Format_Profile=Baseline@L1.1\nFormat_Settings=1 Ref Frames\nFormat_Settings_GOP=M=1, N=10\n" + Picture +
            "Resolution=8\nColorimetry=4:2:0\n" + Scan);
    // With key frames alone there is no distance to measure, so M is left out.
    EXPECT_EQ(Describe_Once("-pix_fmt yuv422p10le -g 1"), "Format_Profile=High 4:2:2@L1.1\nFormat_Settings_GOP=N=1\n" +
                                                              Picture + "Resolution=10\nColorimetry=4:2:2\n" + Scan);
}

/// The fifth to eighth rows of slices have the codes of units.
TEST(File_Avc, Leaves_Mpeg_Video_To_Its_Parser)
{
    // As H.264 units, the codes 5 to 8 would be a key picture, a message and the two parameter
    // sets, so the parser mustn't accept a stream on the codes alone.
    File_Avc Parser;
    EXPECT_EQ(Feed(Parser, File_Read(Media_Make("-f lavfi -i mandelbrot -t 0.4 -c:v mpeg2video -b:v 6M", "m2v"))), "");
}

TEST(File_Avc, Sizes_And_Rates)
{
    const struct
    {
        Sequence Header;
        const char* Fields;
    } Cases[] = {
        {{}, "Width=720\nHeight=576\nDisplayAspectRatio=1.250\nFrameRate=25.000\n"},
        {{.Aspect = 4}, "Width=720\nHeight=576\nDisplayAspectRatio=1.818\nFrameRate=25.000\n"},
        {{.Aspect = 255}, "Width=720\nHeight=576\nDisplayAspectRatio=1.250\nFrameRate=25.000\n"},
        {{.Frames_Only = false, .Crop_Bottom = 2, .Width_Units = 120, .Height_Units = 68},
            "Width=1920\nHeight=1080\nDisplayAspectRatio=1.778\nFrameRate=25.000\n"},
        {{.Order_Type = 2, .Time_Scale = 60}, "Width=720\nHeight=576\nDisplayAspectRatio=1.250\nFrameRate=30.000\n"},
        {{.Time_Scale = 90000}, "Width=720\nHeight=576\nDisplayAspectRatio=1.250\n"}, // a clock
        {{.Crop_Bottom = 288}, "FrameRate=25.000\n"},
        {{.Tail = "\x98"}, "Width=720\nHeight=576\nDisplayAspectRatio=1.250\nFrameRate=25.000\n"},
        {{.Tail = "\x99"}, ""},
    };
    for (const auto& Case : Cases)
    {
        const auto& Header = Case.Header;
        const auto Slice =
            Picture{.Type = 'I', .Is_Idr = true, .Order_Type = Header.Order_Type, .Frames_Only = Header.Frames_Only}
                .Bytes();
        EXPECT_EQ(
            Describe(Header.Bytes() + Slice, {"Width", "Height", "DisplayAspectRatio", "FrameRate"}), Case.Fields);
    }
}

TEST(File_Avc, Order_By_A_Pattern_Of_Distances)
{
    std::string Stream = Sequence{.Order_Type = 1}.Bytes();
    for (int Group = 0; Group < 4; Group++)
    {
        Stream += Picture{.Type = 'I', .Is_Idr = true, .Order_Type = 1}.Bytes();
        // The P picture of round n is expected at 6n and its B pictures at 6n - 4, plus their own
        // distance of 0 or 2. The first round gives P 6, B 2, B 4, so both B pictures are shown
        // before the P. A B picture has the next number because it follows a reference.
        for (unsigned Number = 1; Number <= 20; Number++) // it has 4 bits
            for (const auto& [Type, Order] : {std::pair('P', 0U), {'B', 0U}, {'B', 2U}})
                Stream +=
                    Picture{.Order = Order, .Type = Type, .Number = (Number + (Type == 'B')) % 16, .Order_Type = 1}
                        .Bytes();
    }
    // A group has 1 + 20 * 3 = 61 pictures.
    EXPECT_EQ(Describe(Stream, {"Format_Settings_GOP"}), "Format_Settings_GOP=M=3, N=61\n");
}

TEST(File_Avc, Fields_Coded_Apart_Count_As_Frames)
{
    std::string Stream = Sequence{.Frames_Only = false}.Bytes();
    for (unsigned Frame = 0; Frame < 26; Frame++)
        for (const int Field : {0, 1})
            Stream += Picture{.Order = 2 * Frame + Field,
                .Type = Frame % 12 || Field ? 'P' : 'I',
                .Number = Frame % 16,
                .Field = Field,
                .Is_Idr = !Frame && !Field}
                          .Bytes();
    EXPECT_EQ(Describe(Stream, {"ScanType", "ScanOrder", "Format_Settings_GOP"}),
        "Format_Settings_GOP=M=1, N=12\nScanType=Interlaced\nScanOrder=TFF\n");
}

/// Fields coded together have their order beside them.
TEST(File_Avc, Order_Of_Fields_In_Frames)
{
    for (const std::string Order : {"tff", "bff"})
    {
        const auto Stream =
            Media_Read("-f lavfi -i testsrc2=s=64x64:r=25:d=1 -c:v libx264 -x264-params " + Order + "=1", "264");
        EXPECT_EQ(Describe(Stream, {"ScanType", "ScanOrder"}),
            "ScanType=MBAFF\nScanOrder=" + std::string(Order == "tff" ? "TFF\n" : "BFF\n"));
    }
}

TEST(File_Avc, Captions_Are_Text_Streams)
{
    // Zeros with their parity bit: a pair without content, which mustn't create a text stream.
    const std::string Padding = "\x80\x80";
    const std::string Direct = "\x14\x29";
    const std::string Found = "ID=608-0\nMuxingMode=EIA-708\n";
    const auto Texts = [](const std::string& Stream) { return Describe(Stream, {"ID", "MuxingMode"}); };

    // Decoded as I0 P3 B1 B2; the text only makes sense in the order in which they are shown.
    const auto Group = [](std::initializer_list<std::string> Pairs) {
        std::string Stream;
        // This is the order of decoding, while Number is the place in the order of display. It
        // also picks the type and the pair, so Pairs needs four entries.
        for (const unsigned Number : {0, 3, 1, 2})
            Stream +=
                Picture{
                    .Order = 2 * Number, .Type = "IBBP"[Number], .Is_Idr = !Number, .Captions = Pairs.begin()[Number]}
                    .Bytes();
        return Stream;
    };
    // In the order of decoding the pairs would be padding, Hi, and then the two control pairs. Hi
    // would come before the mode is chosen and no text would be found.
    EXPECT_EQ(Texts(Sequence().Bytes() + Group({Padding, Direct, Direct, "Hi"})), Found);
    EXPECT_EQ(Texts(Sequence().Bytes() + Group({Padding, Padding, Padding, Padding})), "");
    // The order begins again with each group.
    EXPECT_EQ(Texts(Sequence().Bytes() + Group({Padding, Padding, Padding, Direct}) +
                    Group({"Hi", Padding, Padding, Padding})),
        Found);

    // Without pictures that are shown before others.
    std::string Live = Sequence{.Order_Type = 2}.Bytes();
    for (const auto& Pair : {Direct, "Hi"s})
        Live += Picture{.Type = 'I', .Is_Idr = true, .Captions = Pair, .Order_Type = 2}.Bytes();
    EXPECT_EQ(Texts(Live), Found);
}

/// In the order in which the pictures are shown, each with the number of its decoder.
TEST(File_Avc, Captions_Go_To_A_Host_That_Wants_Them)
{
    // Static, because a lambda that captures nothing can become a plain function pointer and can
    // still use it. It outlives the test, so it is cleared in case the test is repeated.
    static std::string Sent;
    Sent.clear();
    const auto Callback = [](const void* Record, uint64_t Size, uint64_t) {
        // Records of other kinds arrive here too. The size is checked before the cast, so that no
        // other record is read as this one.
        if (Size != sizeof(Event_Demux))
            return;
        const auto& Event = *static_cast<const Event_Demux*>(Record);
        Sent += std::to_string(Event.Chain_Codes[Event.Chain_Depth - 1]) +
                std::string(reinterpret_cast<const char*>(Event.Payload), Event.Payload_Size) + " ";
    };
    Analysis_Settings Settings;
    // The address of the function travels as a decimal number within the text. The cast makes a
    // function pointer of the lambda, which can then be written as a number.
    Settings.Callback_Set(u"CallBack=memory://" +
                          Text_String::Number_Make(reinterpret_cast<uintptr_t>(static_cast<Event_Callback>(Callback))) +
                          u";UserHandler=memory://0");
    auto Stream = Sequence().Bytes();
    // Decoded as aa, cc, bb, but aa, bb, cc has to arrive.
    for (const unsigned Number : {0, 2, 1})
        Stream += Picture{.Order = 2 * Number,
            .Type = "IBP"[Number],
            .Is_Idr = !Number,
            .Captions = std::string(2, "abc"[Number])}
                      .Bytes();
    File_Avc Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Library_Settings::Get().Setting_Apply(u"Demux", u"1");
    Feed(Parser, Stream);
    // The setting belongs to the whole library, not to this parser, so it is taken back for the
    // tests that follow.
    Library_Settings::Get().Setting_Apply(u"Demux", u"");
    EXPECT_EQ(Sent, "0aa 0bb 0cc ");
}

TEST(File_Avc, Duplicates_Hold_The_Units_Of_The_Source)
{
    // Pictures of two slices each with the same order, more of them than it takes to describe the stream.
    constexpr int Pictures = 70;
    const auto Sets = Sequence().Bytes();
    const auto Set_2 = Sets.find("\0\0\1\x68"s);
    const auto Slices = Picture{.Type = 'I', .Is_Idr = true}.Bytes();
    // The search starts behind the first start code, which it would find otherwise.
    const auto Slice_2 = Slices.find("\0\0\1"s, 3);
    // In the copy a length of four bytes takes the place of the start code.
    const auto Sized = [](const std::string& Unit) { return Bytes_BE(Unit.size(), 4) + Unit; };
    const auto Sequence_Set = Sets.substr(3, Set_2 - 3);
    const auto Picture_Set = Sets.substr(Set_2 + 3);
    const auto Block = [](const std::string& Payload, char Kind) {
        // A header of 32 bytes: 16 of 0xFF, the payload size in 8, the kind and 7 zeros. Kind 1 is
        // the configuration, kind 0 a picture.
        return std::string(16, '\xFF') + Bytes_BE(Payload.size(), 8) + Kind + std::string(7, '\0') + Payload;
    };
    const auto Access_Unit = Block(Sized(Slices.substr(3, Slice_2 - 3)) + Sized(Slices.substr(Slice_2 + 3)), 0);
    // A fourth zero before a start code isn't part of the unit.
    std::string Stream = Sets;
    std::string Access_Units;
    for (int Number = 0; Number < Pictures; Number++)
    {
        Stream += "\0"s + Slices;
        Access_Units += Access_Unit;
    }
    const auto Expected = [&](const std::string& Version) {
        // The bytes in front repeat the profile, 77, and the level, 30, of Sequence, so they have
        // to change along with it. The version byte is expected with the format Flv and is absent
        // without it.
        return Block(Version + "\x4D\0\x1E\xFF\xE1"s + Bytes_BE(Sequence_Set.size(), 2) + Sequence_Set + "\1" +
                         Bytes_BE(Picture_Set.size(), 2) + Picture_Set,
                   1) +
               Access_Units;
    };

    // The process number keeps test runs at the same time from writing to one file.
    const auto Path = std::filesystem::path(testing::TempDir()) / ("Avc_Duplicate_" + std::to_string(getpid()));
    // Pieces of one byte cut through start codes and headers, and the copy has to be the same as
    // from a single piece.
    for (const size_t Piece : {size_t{1}, size_t{50}, Stream.size()})
    {
        std::filesystem::remove(Path);
        Analysis_Settings Settings;
        Settings.Duplicate_Set(u"");
        // Meant for another parser, so this target must stay unused: a write to address 1 would
        // end the test with a crash.
        Settings.Duplicate_Set(u"parser=MpegTs;memory://1:1");
        Settings.Duplicate_Set(Text_String::Utf8_Make(("file://" + Path.native() + ";parser=Avc").c_str()));
        File_Avc Parser;
        Parser.Stream_Tables_Attach(&Settings);
        Feed(Parser, Stream, {Piece});
        // The parser still exists here, so its output must have reached the file without waiting
        // for the destructor.
        EXPECT_EQ(File_Read(Path), Expected(""));
    }
    std::filesystem::remove(Path);

    // To a block of memory, where a write that doesn't fit begins again at the front.
    std::string Memory(50000, '\0');
    // Far larger than the whole copy, so no write starts again at the front. The string mustn't be
    // resized later, since the setting holds its address.
    Analysis_Settings Settings;
    Settings.Duplicate_Set(Text_String::Utf8_Make(
        ("parser=Avc;format=Flv;memory://" + std::to_string(reinterpret_cast<uintptr_t>(Memory.data())) + ":50000")
            .c_str()));
    File_Avc Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Feed(Parser, Stream);
    EXPECT_EQ(Memory.substr(0, Parser.Output_Take_At(0)), Expected("\1"));
    // The call before returned the number of bytes and set it back to zero.
    EXPECT_EQ(Parser.Output_Take_At(0), 0U);
}

TEST(Duplicate_Output, Writes_To_Memory)
{
    std::string Memory = "..........";
    const auto Address = "memory://" + std::to_string(reinterpret_cast<uintptr_t>(Memory.data()));
    const auto Write = [](Duplicate_Output& Output, std::string_view Bytes) {
        Output.Write({reinterpret_cast<const uint8_t*>(Bytes.data()), Bytes.size()});
    };
    Duplicate_Output Output;
    // There is no target yet, so this write is dropped.
    Write(Output, "lost");
    Output.Target_Parse(Text_String::Utf8_Make((Address + ":10").c_str()));
    // The first two writes fill 8 of 10 bytes. The third needs 4, finds 2 and goes to the front,
    // over abcd. Nothing is split across the end.
    for (const auto* const Bytes : {"abcd", "efgh", "ijkl"})
        Write(Output, Bytes);
    EXPECT_EQ(Memory, "ijklefgh..");
    // Counts from the front, so the 4 bytes of ijkl and not all 12. Taking them also moves the
    // next write to the front.
    EXPECT_EQ(Output.Take(), 4U);
    Write(Output, "mn");
    EXPECT_EQ(Memory, "mnklefgh..");
    // These 21 bytes can't fit at all, and nothing of them is written. The place still goes back
    // to the front, so op lands on mn and not behind it.
    Write(Output, "longer than the block");
    Output.Target_Parse(u"memory://"); // none: nothing changes
    Write(Output, "op");
    EXPECT_EQ(Memory, "opklefgh..");
    // A size without an address removes the target, unlike the text without both above.
    Output.Target_Parse(u"memory://:100");
    EXPECT_FALSE(Output.Has_Target());
    Write(Output, "lost");
}

TEST(File_Avc, Units_With_Lengths)
{
    const auto Sized = [](const std::string& Units, size_t Length_Size) {
        std::string Result;
        // Begin is always three bytes past a start code. At the last unit End is the size of the
        // text, Begin becomes the size plus 3, and the loop ends.
        for (size_t Begin = 3; Begin < Units.size() + 3;)
        {
            const size_t End = std::min(Units.find("\0\0\1"s, Begin), Units.size());
            Result += Bytes_BE(End - Begin, Length_Size) + Units.substr(Begin, End - Begin);
            Begin = End + 3;
        }
        return Result;
    };
    const auto Sets = Sized(Sequence().Bytes(), 2);
    // The picture set starts with its length of two bytes, in front of the header 0x68. This works
    // as long as the sequence set has no such byte.
    const auto Set_End = Sets.find('\x68') - 2;
    const auto Record = [&](uint8_t Profile) {
        // The low two bits of 0xFE give the size of the lengths minus one, so the samples must use
        // lengths of three bytes. The sets within the record have lengths of two.
        return "\1"s + static_cast<char>(Profile) + "\0\x1E\xFE\xE1"s + Sets.substr(0, Set_End) + "\1" +
               Sets.substr(Set_End);
    };
    const auto Fields = [&](const std::string& Config, const std::string& Sample) {
        File_Avc Parser;
        // These describe how the payloads arrive and are set before the input is opened: no search
        // for start codes, and each call brings a complete payload.
        Parser.Sync_Required = false;
        Parser.Payload_Whole = true;
        Parser.Is_Subparser = true;
        static Analysis_Settings Default_Settings;
        Parser.Stream_Tables_Attach(&Default_Settings);
        Parser.Input_Open();
        for (const auto& Payload : {Config, Sample, Sample})
            Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Payload.data()), Payload.size());
        Parser.Parse_Finish();
        return Lines_Of(Streams_Text(Parser), {"Width", "MuxingMode", "Format_Settings_GOP"});
    };
    const auto Picture_Bytes = Picture{.Type = 'I', .Is_Idr = true}.Bytes();
    const auto Sample = std::string(3, '\0') + Sized(Picture_Bytes, 3); // with an empty unit
    EXPECT_EQ(Fields(Record(77), Sample), "Format_Settings_GOP=N=1\nWidth=720\n");
    // The record says profile 100 but the sequence set says 77. The container's claim is then
    // reported in MuxingMode.
    EXPECT_EQ(
        Fields(Record(100), Sample), "Format_Settings_GOP=N=1\nMuxingMode=Container profile=High@3.0\nWidth=720\n");
    // Cut off inside the sequence set, the record is no use, and the samples can't be described
    // without it.
    EXPECT_EQ(Fields(Record(77).substr(0, 20), Sample), "");
    // Start codes are accepted as well, in the configuration and in the samples.
    EXPECT_EQ(Fields(Sequence().Bytes() + Picture_Bytes, Picture_Bytes), "Format_Settings_GOP=N=1\nWidth=720\n");
}
