/*
 * Feeds Vorbis and Speex header packets to their parsers one by one, as a container would, and
 * checks the resulting text. The Vorbis tests go from the bit rates in the first packet to the
 * codebooks of the setup, which are packed in bits and must be walked through before the floor can
 * be read. Helpers write these bits and the length-prefixed comments of Speex. Several inputs
 * claim huge counts, and the parsers must still finish with what they have learned so far.
 */
#include "KeruloLib/Audio/File_Speex.h"
#include "KeruloLib/Audio/File_Vorbis.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
/// Gives a parser a packet in each buffer, as the parser of the container does.
template<class Parser_Type>
std::string Packets_Feed(const std::vector<std::string>& Packets)
{
    // Static, so the settings outlive the parser that they are attached to.
    static Analysis_Settings Settings;
    // The library settings are shared by the whole program, and a File_Mpega test sets ParseSpeed
    // to 0, so the defaults are restored first.
    Library_Settings::Get().Defaults_Set();
    Parser_Type Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Is_Subparser = true;
    Parser.Input_Open();
    for (const auto& Packet : Packets)
    {
        Seed_Keep(Packet);
        // Unlike a string, a vector has no terminating zero behind its last byte that could hide a
        // read past the packet.
        const std::vector<uint8_t> Bytes(Packet.begin(), Packet.end());
        Parser.Input_Feed(Bytes.data(), Bytes.size());
    }
    Parser.Parse_Finish();
    return Streams_Text(Parser);
}

/// Bits, the least significant first.
class Bits_LE
{
public:
    Bits_LE& Add(uint64_t Value, size_t Count)
    {
        // Used counts bits over successive calls, so a value may start in the middle of a byte:
        // Add(5, 3) and then Add(1, 2) give 0x0D. Once Value is shifted out, zeros follow, which
        // lets Add(0, 64) write a long gap.
        for (; Count; Count--, Value >>= 1, Used++)
        {
            if (Used % 8 == 0)
                Bytes += '\0';
            Bytes.back() = static_cast<char>(Bytes.back() | (Value & 1) << Used % 8);
        }
        return *this;
    }
    std::string Bytes;

private:
    size_t Used = 0;
};

std::string Identification(uint32_t Maximum, uint32_t Nominal, uint32_t Minimum)
{
    return "\1vorbis" + Bytes_LE(0, 4) + Bytes_LE(2, 1) + Bytes_LE(44100, 4) + Bytes_LE(Maximum, 4) +
           Bytes_LE(Nominal, 4) + Bytes_LE(Minimum, 4) + "\xB8\1"s;
}

Bits_LE Codebook(uint16_t Dimensions, uint32_t Entries)
{
    // The start shared by the codebooks: sync code, dimensions and entries. The caller adds the
    // lengths and the lookup table.
    Bits_LE Bits;
    return Bits.Add(0x564342, 24).Add(Dimensions, 16).Add(Entries, 24);
}
}

TEST(File_Vorbis, Tells_The_Bit_Rate_Mode)
{
    constexpr uint32_t None = UINT32_MAX;
    // A limit of 0 or None is unset. Limits at equal distances from the nominal rate mean VBR, as
    // 160000 and 96000 both lie 32000 from 128000; with 140000 the distances are 12000 and 32000,
    // and no mode is expected.
    constexpr struct
    {
        uint32_t Maximum, Nominal, Minimum;
        const char* Mode;
    } Cases[] = {
        {0, 128000, 0, "VBR"},
        {None, 128000, None, "VBR"},
        {128000, 128000, 128000, "CBR"},
        {160000, 128000, 96000, "VBR"},
        {140000, 128000, 96000, nullptr},
        {0, 0, 0, nullptr},
    };
    for (const auto& Case : Cases)
    {
        const auto Found = Packets_Feed<File_Vorbis>({Identification(Case.Maximum, Case.Nominal, Case.Minimum)});
        Lines_Expect(Found, {"Audio 0 Format=Vorbis", "Audio 0 Channel(s)=2", "Audio 0 SamplingRate=44100"});
        // Without an expected mode this is just the field's name, so that whatever mode the parser
        // reports fails the case.
        const auto Line = "Audio 0 BitRate_Mode="s + (Case.Mode ? Case.Mode + "\n"s : "");
        EXPECT_EQ(Found.find(Line) != Found.npos, Case.Mode != nullptr) << Case.Maximum << "\n" << Found;
        EXPECT_EQ(Found.find("BitRate_Nominal=128000\n") != Found.npos, Case.Nominal != 0) << Found;
        EXPECT_EQ(Found.find("BitRate_Maximum=") != Found.npos, Case.Maximum && Case.Maximum != None) << Found;
    }
}

/// The floor stands behind codebooks of every kind.
TEST(File_Vorbis, Finds_The_Floor)
{
    // Two dimensions and ten entries need 3 values, the largest number whose square isn't above
    // 10. Ten lengths of 5 bits make the 50.
    auto Setup = Codebook(2, 10); // 3 values of a lookup table
    Setup.Add(0, 2).Add(0, 50).Add(1, 4).Add(0, 64).Add(7, 4).Add(0, 1).Add(0, 3 * 8);
    // Runs of equal lengths cover the five entries: first 2, written in 3 bits, then the remaining
    // 3 in 2 bits. The width shrinks with the number of entries left.
    Setup.Add(0x564342, 24).Add(1, 16).Add(5, 24).Add(1, 1).Add(0, 5).Add(2, 3).Add(3, 2).Add(0, 4); // ordered
    // In a sparse book a bit tells whether the entry is used. The first is not, and the second has
    // 5 bits of length behind its flag.
    Setup.Add(0x564342, 24).Add(3, 16).Add(2, 24).Add(0, 1).Add(1, 1).Add(0, 1).Add(1, 6);           // sparse
    // A list holds a value for each entry and dimension, here 2 * 3, with 4 bits each.
    Setup.Add(2, 4).Add(0, 64).Add(3, 4).Add(0, 1).Add(0, 6 * 4);                                    // a list
    Setup.Add(0, 6).Add(0, 16).Add(0, 6).Add(1, 16);
    // The number of codebooks is stored minus one, so 2 announces the three above.
    const auto Found = Packets_Feed<File_Vorbis>({Identification(0, 1, 0), "vorbis\2" + Setup.Bytes});
    Lines_Expect(Found, {"Audio 0 Format_Settings_Floor=1", "Audio 0 Codec_Settings_Floor=1"});
}

/// A few bytes that ask for billions of steps: the stream stays described by its first header.
TEST(File_Vorbis, Gives_Up_Endless_Codebooks)
{
    // The first asks for 65535 * 16777215 table values. The third has no dimensions, and as a
    // number to the power 0 is 1, a search for the largest fitting root would find no end. The
    // last breaks off within its ordered lengths.
    const std::string Setups[] = {
        Codebook(0xFFFF, 0xFFFFFF).Add(1, 1).Add(0, 5).Add(0xFFFFFF, 24).Add(2, 4).Add(0, 64).Add(15, 5).Bytes,
        Codebook(0xFFFF, 0xFFFFFF).Add(1, 1).Add(0, 5).Add(0xFFFFFF, 24).Add(1, 4).Add(0, 64).Add(15, 5).Bytes,
        Codebook(0, 0xFFFFFF).Add(1, 1).Add(0, 5).Add(0xFFFFFF, 24).Add(1, 4).Add(0, 64).Add(15, 5).Bytes,
        Codebook(1, 0xFFFFFF).Add(1, 2).Bytes,
    };
    for (const auto& Setup : Setups)
    {
        const auto Found = Packets_Feed<File_Vorbis>({Identification(0, 1, 0), "vorbis\xFF" + Setup, "\0data"s});
        Lines_Expect(Found, {"Audio 0 Format=Vorbis"});
        EXPECT_EQ(Found.find("Floor"), Found.npos) << Found;
    }
}

namespace
{
std::string Speex_Header(uint32_t Version_Id, uint32_t Bit_Rate, uint32_t Is_Variable)
{
    // These fields add up to the 80 bytes that the header states as its own size, with the version
    // text padded to 20.
    return "Speex   1.2rc1" + std::string(14, '\0') + Bytes_LE(Version_Id, 4) + Bytes_LE(80, 4) + Bytes_LE(16000, 4) +
           Bytes_LE(0, 8) + Bytes_LE(1, 4) + Bytes_LE(Bit_Rate, 4) + Bytes_LE(320, 4) + Bytes_LE(Is_Variable, 4) +
           std::string(16, '\0');
}

std::string Counted(const std::string& Text)
{
    return Bytes_LE(Text.size(), 4) + Text;
}
}

TEST(File_Speex, Describes_The_Stream)
{
    const auto Found = Packets_Feed<File_Speex>(
        {Speex_Header(1, 27800, 0), Counted("Encoder") + Bytes_LE(2, 4) + Counted("ARTIST=\xC3\x89va") + Counted("b")});
    Lines_Expect(Found,
        {"Audio 0 Format=Speex", "Audio 0 Encoded_Library=1.2rc1", "Audio 0 SamplingRate=16000", "Audio 0 Channel(s)=1",
            "Audio 0 BitRate=27800", "Audio 0 BitRate_Mode=CBR", "Audio 0 Comment=Encoder / ARTIST=\xC3\x89va / b"});

    const auto Unknown_Rate = Packets_Feed<File_Speex>({Speex_Header(1, UINT32_MAX, 1)});
    Lines_Expect(Unknown_Rate, {"Audio 0 BitRate_Mode=VBR"});
    EXPECT_EQ(Unknown_Rate.find("BitRate="), std::string::npos) << Unknown_Rate;
    // Another version id must leave the stream undescribed, even though a comment packet follows.
    EXPECT_EQ(Packets_Feed<File_Speex>({Speex_Header(2, 0, 0), Counted("Encoder")}), "");
}

TEST(File_Speex, Believes_No_Count_Of_Comments)
{
    // Both the number of comments and the length of the second one are UINT32_MAX. The comment
    // that is really there must be kept, and reading has to stop at the end of the packet.
    const auto Found = Packets_Feed<File_Speex>(
        {Speex_Header(1, 0, 0), Counted("Encoder") + Bytes_LE(UINT32_MAX, 4) + Counted("a") + Bytes_LE(UINT32_MAX, 4)});
    Lines_Expect(Found, {"Audio 0 Comment=Encoder / a"});
}
