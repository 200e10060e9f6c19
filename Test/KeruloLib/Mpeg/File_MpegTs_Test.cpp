/*
 * Feeds transport streams to File_MpegTs and its variants and compares chosen lines of the
 * resulting text. The streams are either encoded for the test, and then often damaged, cut or
 * wrapped at known packet positions, or written packet by packet by Multiplex, where Program must
 * come before the packets it describes. A second group of tests asks the parser for duplicates: it
 * writes chosen programs or a video into a memory block whose address is part of the request, and
 * the test then examines that block.
 */
#include "KeruloLib/Mpeg/File_MpegTs.h"

#include "KeruloLib/Mpeg/Ts_Sections.h"
#include "KeruloLib/Video/File_Avc.h"
#include "Support/Media.h"

#include <algorithm>
#include <sstream>

namespace
{
using namespace std::string_literals;

constexpr size_t Packet_Size = 188;

/// Two seconds of MPEG-2 video and MPEG audio, in a service with a name.
std::string Recording()
{
    // Several tests rely on the PIDs that the muxer assigns: 0x1000 for the program map, 256 for
    // the video and 257 for the audio.
    return File_Read(Media_Make("-f lavfi -i testsrc2=size=64x48:rate=25 -f lavfi -i sine=sample_rate=48000 -t 2 -c:v "
                                "mpeg2video -c:a mp2 -b:a 64k -metadata service_name=News",
        "ts"));
}

/// The same packets with other bytes before and after each.
std::string Packets_Wrap(const std::string& Packets, size_t Before, size_t After)
{
    // Four bytes before give the 192-byte packets of BDAV, and 16 after give packets of 204 bytes.
    // Packets must begin at a packet boundary.
    std::string Result;
    for (size_t Pos = 0; Pos < Packets.size(); Pos += Packet_Size)
        Result += std::string(Before, 'b') + Packets.substr(Pos, Packet_Size) + std::string(After, 'a');
    return Result;
}

// Pos must be that of a sync byte. The PID has 13 bits: 0x41 0x00 gives 0x100, as the mask removes
// the flags above. The mask also removes the sign of the first char, while the second needs the
// cast.
uint16_t Pid_Of(const std::string& Packets, size_t Pos)
{
    return static_cast<uint16_t>((Packets[Pos + 1] & 0x1F) << 8 | static_cast<uint8_t>(Packets[Pos + 2]));
}

/// Whether the section that begins in a packet, and ends there, has the right CRC.
bool Section_Is_Sound(const std::string& Packet)
{
    // Counts on a packet without adaptation field and with the pointer 0: after 4 bytes of header
    // and the pointer the section begins at byte 5. Its length field doesn't count the first 3
    // bytes, so 0xB0 0x0D means 16 bytes.
    const size_t Size = 3 + ((Packet[6] & 0x0F) << 8 | static_cast<uint8_t>(Packet[7]));
    // The CRC is taken over the section together with the CRC at its end, which leaves 0 if
    // nothing has changed. So the stored value needn't be picked out and compared.
    uint32_t Rest = 0xFFFFFFFF;
    for (const char Byte : Packet.substr(5, Size))
        for (int Bit = 7; Bit >= 0; Bit--)
            Rest = Rest << 1 ^ ((Rest >> 31 ^ (Byte >> Bit & 1)) ? 0x04C11DB7 : 0);
    return !Rest;
}

/// What the parser copies to a block of memory. In the values of "file_duplicate", "@" stands for that target.
template<class Parser_Class = File_MpegTs>
std::string Duplicate_Of(const std::string& Source, std::initializer_list<std::string> Requests)
{
    // The address of this buffer becomes part of the target, so the string must not grow or move
    // until the parser is done. Twice the source leaves room for what a copy adds, such as the
    // block headers of a video.
    std::string Memory(Source.size() * 2, '\0');
    const auto Target =
        "memory://" + std::to_string(reinterpret_cast<uintptr_t>(Memory.data())) + ":" + std::to_string(Memory.size());
    Analysis_Settings Settings;
    for (auto Request : Requests)
    {
        // Each request must contain an "@": without one find returns npos, and replace throws. The
        // requests take effect in their order, before the first byte is fed.
        Request.replace(Request.find('@'), 1, Target);
        Settings.Duplicate_Set(Text_String::Utf8_Make(Request.c_str()));
    }
    Parser_Class Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Feed(Parser, Source);
    // The parser tells how many bytes it has written, and the zeros after them are cut off.
    return Memory.substr(0, Parser.Output_Take_For(Text_String::Utf8_Make(Target.c_str())));
}

/// Writes the packets of a stream one after the other.
class Multiplex
{
public:
    /// Begins a payload unit, which takes as many packets as it needs.
    void Unit(uint16_t Pid, std::string Payload, uint8_t Scrambling = 0)
    {
        // Only the first packet carries the flag for the start of a unit. An empty payload writes
        // no packet at all.
        for (bool Starts = true; !Payload.empty(); Starts = false)
        {
            // A packet holds 184 bytes after its header. A payload of 300 is split into 184 and
            // 116, and the second packet gets 68 bytes of filling.
            const auto Size = std::min(Payload.size(), Packet_Size - 4);
            const auto Fill = Packet_Size - 4 - Size;
            // 0x30 announces an adaptation field before the payload, 0x10 a payload alone. The
            // counter of the PID wraps at 256, a multiple of 16, so its lower four bits go on
            // without a gap.
            Bytes += "\x47" + Bytes_BE(Pid | (Starts ? 0x4000 : 0), 2) +
                     Bytes_BE(Scrambling << 6 | (Fill ? 0x30 : 0x10) | (Counters[Pid]++ & 0x0F), 1);
            // The filling is an adaptation field, whose length byte doesn't count itself. For 84
            // bytes that is 83, a byte of flags and 82 times 0xFF. For a single byte it is just
            // the length 0, with no room for flags.
            if (Fill)
                Bytes += Bytes_BE(Fill - 1, 1) + (Fill > 1 ? "\0"s + std::string(Fill - 2, '\xFF') : "");
            Bytes += Payload.substr(0, Size);
            Payload.erase(0, Size);
        }
    }
    // Pointer is the number of bytes at the front of Payload that still belong to an earlier
    // section.
    void Sections(uint16_t Pid, const std::string& Payload, size_t Pointer = 0)
    {
        Unit(Pid, Bytes_BE(Pointer, 1) + Payload);
    }
    /// A packet with nothing else than the time.
    void Clock(uint64_t Time)
    {
        // The adaptation field of 0xB7 = 183 bytes fills the packet: flags, 6 bytes of time and
        // 176 of filling. The time has 33 bits, followed by 6 reserved bits and 9 of a finer part,
        // hence the shift by 15. A packet without payload doesn't advance the counter, so Counters
        // is left alone.
        Bytes += "\x47\x02\0\x20\xB7\x10"s + Bytes_BE(Time << 15, 6) + std::string(Packet_Size - 12, '\xFF');
    }
    // Program 1 has its map at PID 0x100 and one stream at 0x200, the PID that Pes and Clock write
    // to. 0xE200 names the same PID as the source of the clock, with the three reserved bits set.
    void Program(uint8_t Stream_Type, const std::string& Descriptors = {})
    {
        Sections(0, Section(0x00, 1, Program_Entry(1, 0x100)));
        Sections(
            0x100, Section(0x02, 1, Bytes_BE(0xE200, 2) + Loop({}) + Stream_Entry(Stream_Type, 0x200, Descriptors)));
    }
    void Pes(uint8_t Id, const std::string& Payload, uint64_t Pts, uint8_t Scrambling = 0)
    {
        // The flags announce a PTS alone, whose 40 bits are the 5 bytes of header data.
        const auto Rest =
            "\x80\x80\x05"s +
            Bits_BE({{2, 4}, {Pts >> 30, 3}, {1, 1}, {Pts >> 15 & 0x7FFF, 15}, {1, 1}, {Pts & 0x7FFF, 15}, {1, 1}}) +
            Payload;
        Unit(0x200, "\0\0\1"s + static_cast<char>(Id) + Bytes_BE(Rest.size(), 2) + Rest, Scrambling);
    }

    std::string Bytes;

private:
    // The next continuity counter of each PID; a new PID starts at 0.
    std::map<uint16_t, uint8_t> Counters;
};
}

TEST(File_MpegTs, Describes_A_Recording_In_Every_Form)
{
    const auto Packets = Recording();
    const auto Found = Feed_Every_Way<File_MpegTs>(Packets);
    Lines_Expect(Found,
        {"General 0 Format=MPEG-TS", "General 0 ID=1", "Video 0 ID=256", "Video 0 ID/String=256 (0x100)",
            "Video 0 MenuID=1", "Video 0 Format=MPEG Video", "Video 0 Width=64", "Video 0 Duration=2000",
            "Audio 0 ID=257", "Audio 0 Format=MPEG Audio", "Audio 0 SamplingRate=48000", "Menu 0 ServiceName=News",
            "Menu 0 List=256 / 257", "Menu 0 List/String=256 (0x100) (MPEG Video) / 257 (0x101) (MPEG Audio)"});

    File_Bdav Bdav;
    Lines_Expect(Feed(Bdav, Packets_Wrap(Packets, 4, 0)),
        {"General 0 Format=BDAV", "Video 0 Duration=2000", "Menu 0 ServiceName=News"});
    File_MpegTs_Parity Parity;
    Lines_Expect(Feed(Parity, Packets_Wrap(Packets, 0, 16)),
        {"General 0 Format=MPEG-TS 188+16", "Video 0 Duration=2000", "Menu 0 ServiceName=News"});
}

TEST(File_MpegTs, Adds_Up_Recordings_In_One_File)
{
    // The times begin anew where the copies meet, so last minus first would give only one of them.
    // The video has 2 × 50 pictures of 40 ms, and General is 2 × 1960 ms.
    const auto Packets = Recording();
    Lines_Expect(
        Feed_Every_Way<File_MpegTs>(Packets + Packets), {"General 0 Duration=3920.000000", "Video 0 Duration=4000"});
}

TEST(File_MpegTs, Knows_Still_Pictures_By_The_Clock)
{
    Multiplex Stream;
    Stream.Program(0x24);
    // The clock comes each second, but a picture only at 0, 20 and 40. The clock shows that
    // nothing is lost between them, so each picture counts 20 seconds: 3 × 20 in each of the two
    // copies.
    for (uint64_t Second = 0; Second < 60; Second++)
    {
        Stream.Clock(Second * 90000);
        if (Second % 20 == 0)
            Stream.Pes(0xE0, std::string(300, 'd'), Second * 90000);
    }
    Lines_Expect(Feed_Every_Way<File_MpegTs>(Stream.Bytes + Stream.Bytes), {"Video 0 Duration=120000"});
}

TEST(File_MpegTs, Describes_A_Single_Picture)
{
    for (const auto& [Codec, Format] :
        {std::pair{"mpeg2video", "Video 0 Format=MPEG Video"}, {"libx264", "Video 0 Format=AVC"}})
        // The last packet is one of the video, or of the audio.
        for (const std::string Audio : {"", " -f lavfi -i sine -t 1"})
            Lines_Expect(Feed_Every_Way<File_MpegTs>(Media_Read(
                             "-f lavfi -i testsrc2=size=176x144:rate=25" + Audio + " -frames:v 1 -c:v " + Codec, "ts")),
                {Format, "Video 0 Width=176"});
}

TEST(File_MpegTs, Goes_On_After_Damage)
{
    auto Packets = Recording();
    // Lost sync bytes, a packet cut short, and foreign bytes; the last packets are too few to synchronise as at first.
    Packets[Packet_Size * 20] = 'x';
    // Packet 40 keeps 138 bytes, and what follows moves forward by 50, off the former grid of 188.
    // The next change counts from the end, so this shift doesn't affect its place.
    Packets.erase(Packet_Size * 40 + 100, 50);
    Packets.insert(Packets.size() - Packet_Size * 3, "foreign");
    Lines_Expect(Feed_Every_Way<File_MpegTs>(Packets),
        {"Video 0 Width=64", "Video 0 Duration=2000", "Audio 0 Format=MPEG Audio", "Menu 0 ServiceName=News"});
}

TEST(File_MpegTs, Damaged_Packets_End_With_The_Next)
{
    Multiplex Stream;
    Stream.Program(0x24);
    // Only the good packets carry a PTS, 3600 units or 40 ms apart, so 12 of them last 480 ms. The
    // short one announces 0xF000 bytes but must end where the next unit starts, and the stream_id
    // 0xE5 must not bring up a second video.
    for (uint64_t Picture = 0; Picture < 12; Picture++)
    {
        Stream.Pes(0xE0, std::string(300, 'd'), 90000 + Picture * 3600);
        // One lacks most of its bytes, and one has a wrong stream_id.
        Stream.Unit(0x200, "\0\0\1\xE0\xF0\0\x80\0\0"s + std::string(100, 'd'));
        Stream.Unit(0x200, "\0\0\1\xE5\0\0\x80\0\0"s + std::string(100, 'd'));
    }
    const auto Found = Feed_Every_Way<File_MpegTs>(Stream.Bytes);
    Lines_Expect(Found, {"Video 0 ID=512", "Video 0 Duration=480"});
    EXPECT_EQ(Found.find("Video 1"), std::string::npos);
}

TEST(File_MpegTs, Damaged_Tables_Are_Read_Again)
{
    auto Packets = Recording();
    // The first table of each kind names another PID, or another coding.
    for (const auto& [Pid, Offset] : {std::pair{0, 16}, {0x1000, 17}})
        for (size_t Pos = 0; Pos < Packets.size(); Pos += Packet_Size)
            if (Pid_Of(Packets, Pos) == Pid)
            {
                // In the first table of PID 0, byte 16 is the low byte of the map's PID, so 0x1000
                // becomes 0x1001. In the map, byte 17 is the type of the first stream, which turns
                // from 0x02 to 0x03. The CRC no longer fits, and the later, undamaged tables have
                // to supply the values.
                Packets[Pos + Offset] ^= 1;
                break;
            }
    Lines_Expect(Feed_Every_Way<File_MpegTs>(Packets),
        {"Video 0 ID=256", "Video 0 Format=MPEG Video", "Video 0 Width=64", "Audio 0 ID=257"});
}

TEST(File_MpegTs, Describes_A_Stream_Up_To_Its_Replacement)
{
    Multiplex Stream;
    uint64_t Time = 90000;
    // Each round is one second long, with 5 pictures 200 ms apart, and writes a map with a new
    // version: Time / 90000 gives 1, 2 and 3. The type changes from HEVC to MPEG-2 video and back
    // at the same PID.
    for (const uint8_t Stream_Type : {0x24, 0x02, 0x24})
    {
        Stream.Sections(0, Section(0x00, 1, Program_Entry(1, 0x100)));
        const auto Map = Bytes_BE(0xE200, 2) + Loop({}) + Stream_Entry(Stream_Type, 0x200);
        Stream.Sections(0x100, Section(0x02, 1, Map, static_cast<uint8_t>(Time / 90000)));
        for (int Picture = 0; Picture < 5; Picture++, Time += 18000)
            Stream.Pes(0xE0, std::string(300, 'd'), Time);
        // After two rounds the HEVC stream ends where the other type took over, with 1000 ms.
        // After the third it is back, and its duration spans the round between as well.
        if (Stream_Type == 0x02)
            Lines_Expect(Feed_Every_Way<File_MpegTs>(Stream.Bytes), {"Video 0 Format=HEVC", "Video 0 Duration=1000"});
    }
    Lines_Expect(Feed_Every_Way<File_MpegTs>(Stream.Bytes), {"Video 0 Format=HEVC", "Video 0 Duration=3000"});
}

TEST(File_MpegTs, Describes_Streams_Without_Programs)
{
    const auto Packets = Recording();
    // Keeps only the packets of the two streams, so neither tables nor the service name are left.
    std::string Elementary;
    for (size_t Pos = 0; Pos < Packets.size(); Pos += Packet_Size)
        if (Pid_Of(Packets, Pos) == 256 || Pid_Of(Packets, Pos) == 257)
            Elementary += Packets.substr(Pos, Packet_Size);
    Lines_Expect(
        Feed_Every_Way<File_MpegTs>(Elementary), {"General 0 Format_Profile=No PAT/PMT", "Video 0 ID=256",
                                                     "Video 0 Width=64", "Video 0 Duration=2000", "Audio 0 ID=257"});
}

TEST(File_MpegTs, Reads_Only_The_Ends_When_Asked_To)
{
    auto Long = File_Read(Media_Make("-f lavfi -i testsrc2=size=64x48:rate=25 -t 60 -c:v mpeg2video", "ts"));
    constexpr size_t Null_Packets = 200'000;
    std::string Nothing;
    for (size_t Count = 0; Count < Null_Packets; Count++)
        Nothing += "\x47\x1F\xFF\x10" + std::string(Packet_Size - 4, '\xFF');
    // The division rounds the middle down to a packet boundary, so no packet is torn. The null
    // packets, some 37 MB, carry nothing and make up nearly the whole file.
    Long.insert(Long.size() / Packet_Size / 2 * Packet_Size, Nothing);
    File_MpegTs Parser;
    Analysis_Settings Own_Settings;
    Parser.Stream_Tables_Attach(&Own_Settings);
    // The library settings are shared by the process: they are set before the parser opens its
    // input and reset after it closes.
    Library_Settings::Get().Defaults_Set();
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"0.5");
    Parser.Input_Open(Long.size());
    size_t Fed = 0;
    constexpr size_t Piece = 65536;
    for (size_t Pos = 0; Pos < Long.size() && !Parser.Is_Finished();)
    {
        const auto Bytes = Long.substr(Pos, Piece);
        Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Bytes.data()), Bytes.size());
        Fed += Bytes.size();
        Pos += Bytes.size();
        // The parser asks for a jump by setting Jump_Target. The caller has to go on reading
        // there, tell the parser the new position through Buffer_Origin, and clear the request, or
        // the same jump would be made after each piece.
        if (Parser.Jump_Target != File__Base::Unknown)
        {
            Pos = Parser.Buffer_Origin = Parser.Jump_Target;
            Parser.Jump_Target = File__Base::Unknown;
        }
    }
    Parser.Input_Close();
    Library_Settings::Get().Defaults_Set();
    // The streams are known after eight seconds.
    EXPECT_LT(Fed, Long.size() / 10);
    // The duration needs a time from the end of the file, so it also shows that the jump arrived
    // there.
    Lines_Expect(Streams_Text(Parser), {"Video 0 Width=64", "General 0 Duration=59920.000000"});
}

TEST(File_MpegTs, Reads_Sections_That_Share_Packets)
{
    Multiplex Stream;
    Stream.Program(0x1B);
    const auto Service = [](uint16_t Id, const std::string& Name) {
        const auto Body = Bytes_BE(0x0001FF, 3) + Bytes_BE(Id, 2) + "\xFC" +
                          Loop(Descriptor(72, "\x01" + Sized("Sender") + Sized(Name)));
        return Section(0x42, 1, Body, 0, static_cast<uint8_t>(Id), 3);
    };
    // The first goes on in the packet in which the second begins, and the third follows within it.
    const auto First = Service(1, std::string(200, 'n'));
    // A packet has 184 bytes for payload, one of which is the pointer.
    constexpr size_t Part = Packet_Size - 5;
    Stream.Sections(0x11, First.substr(0, Part));
    // The pointer skips the rest of the first section, which has 231 bytes: 231 - 183 = 48. The
    // second section begins right after these.
    Stream.Sections(0x11, First.substr(Part) + Service(2, "Two") + Service(3, "Three"), First.size() - Part);
    // Brings the stream to 20 packets: 2 before the services, 2 with them and 16 here.
    for (int Count = 0; Count < 8; Count++)
        Stream.Program(0x1B);
    // The map has only program 1, so the menu must show the name of service 1, the one that was
    // split.
    Lines_Expect(Feed_Every_Way<File_MpegTs>(Stream.Bytes),
        {("Menu 0 ServiceName=" + std::string(200, 'n')).c_str(), "Menu 0 ServiceProvider=Sender"});
}

TEST(File_MpegTs, Describes_Streams_By_Their_Type)
{
    // AAC LC, 48 kHz, stereo; the frame goes on with what fills the packet.
    const auto Latm = Bits_BE({{0x2B7, 11}, {308, 13}, {0, 1}, {1, 1}, {0, 1}, {0, 2}, {0xFF, 8}, {1, 1}, {0, 13},
        {0, 2}, {16, 8}, {2, 5}, {3, 4}, {2, 4}, {0, 3}, {0, 11}});
    const struct
    {
        uint8_t Stream_Type;
        uint8_t Id;
        std::string Descriptors;
        std::initializer_list<const char*> Lines;
        // The default payload, for cases that give none of their own, is a start code and an HEVC
        // access unit delimiter. For the subtitles its content doesn't matter, as format and
        // language come from the descriptor.
        std::string Payload = "\0\0\0\1\x46\1\x50"s;
    } Cases[] = {
        {0x24, 0xE0, {}, {"Video 0 Format=HEVC", "Video 0 ID=512", "Video 0 Delay=1000.000", "Video 0 Duration=480"}},
        {0x06, 0xBD, Descriptor(89, "eng\x10\x00\x01\x00\x01"s),
            {"Text 0 Format=DVB Subtitles", "Text 0 Language=en", "Text 0 ID=512"}},
        {0x11, 0xBD, {}, {"Audio 0 Format=AAC", "Audio 0 Channel(s)=2", "Audio 0 SamplingRate=48000"}, Latm},
        {0xEA, 0xE0, {}, {"Video 0 Format=VC-1", "Video 0 Width=1920"},
            "\0\0\1\x0F\xDA\0\x3B\xF2\x1B\xC2\0\0\0\x11\x80\x84\x80\0\0\1\x0E\0\0\x80\0\0\1\x0D\x82\xAA\xA8"s},
    };
    for (const auto& Case : Cases)
    {
        Multiplex Stream;
        Stream.Program(Case.Stream_Type, Case.Descriptors);
        // The pictures are 40 ms apart, so 12 of them last 480 ms, the last one included although
        // no other follows it.
        for (uint64_t Picture = 0; Picture < 12; Picture++)
            Stream.Pes(Case.Id, Case.Payload + std::string(Picture < 11 ? 300 : 3000, 'd'), 90000 + Picture * 3600);
        Lines_Expect(Feed_Every_Way<File_MpegTs>(Stream.Bytes), Case.Lines);
    }
}

TEST(File_MpegTs, Gives_Up_What_Is_Scrambled)
{
    // The payload is short enough for one packet per unit, so the count is one of packets. 16
    // scrambled ones are still tolerated, and the seventeenth makes the stream encrypted; format
    // and ID come from the map either way.
    for (const int Scrambled : {16, 17})
    {
        Multiplex Stream;
        Stream.Program(0x02);
        for (int Count = 0; Count < Scrambled; Count++)
            Stream.Pes(0xE0, std::string(100, 's'), 90000, 2);
        const auto Found = Feed_Every_Way<File_MpegTs>(Stream.Bytes);
        Lines_Expect(Found, {"Video 0 Format=MPEG Video", "Video 0 ID=512"});
        EXPECT_EQ(Found.find("Encrypted") != std::string::npos, Scrambled > 16);
    }
}

TEST(File_MpegTs, Is_Not_What_Only_Has_The_Sync_Byte_At_Regular_Places)
{
    // Tables of text and of numbers.
    const auto Row = "Germany;DE;49;" + std::string(Packet_Size - 15, ' ') + "\n";
    std::string Words;
    std::string Text;
    std::string Numbers;
    for (int Count = 0; Count < 600; Count++)
    {
        Text += Row;
        // Seven digits for each Count below 600, so the rows keep their length of 1 + 7 + 180
        // bytes.
        Words += "G" + std::to_string(1000000 + Count * 7919) + std::string(Packet_Size - 8, 'x');
        Numbers += "\x47" + Bytes_LE(Count, 3) + std::string(Packet_Size - 4, '\0');
    }
    for (const auto& Bytes : {Text, Words, Numbers})
    {
        File_MpegTs Parser;
        Feed(Parser, Bytes);
        EXPECT_FALSE(Parser.Is_Accepted());
    }
}

TEST(File_MpegTs, Duplicates_Hold_The_Chosen_Programs)
{
    auto Source = File_Read(Media_Make("-f lavfi -i testsrc2=size=64x48:rate=25 -f lavfi -i sine -f lavfi -i sine=330 "
                                       "-t 2 -map 0 -map 1 -map 2 -c:v mpeg2video -c:a mp2 -program "
                                       "program_num=1:st=0:st=1 -program program_num=2:st=2",
        "ts"));
    const auto Packets_Of = [](const std::string& Stream, uint16_t Pid) {
        std::vector<size_t> Found;
        for (size_t Pos = 0; Pos < Stream.size(); Pos += Packet_Size)
            if (Pid_Of(Stream, Pos) == Pid)
                Found.push_back(Pos);
        return Found;
    };
    // The first tables are damaged: the copy begins with the next.
    for (const uint16_t Pid : {0, 0x1000, 0x1001})
    {
        const auto Tables = Packets_Of(Source, Pid);
        // The checks below use the second table as the first good one. The check of its CRC also
        // shows that the muxer's tables have the layout that the fixed offsets count on.
        ASSERT_GT(Tables.size(), 3U);
        ASSERT_TRUE(Section_Is_Sound(Source.substr(Tables[1], Packet_Size)));
        // Byte 14 belongs to the program number in the first table and to the PID of the clock in
        // the maps. Either way the CRC no longer fits.
        Source[Tables[0] + 14] ^= 1;
    }

    const struct
    {
        const char* Filter;
        uint16_t Map_Pid;
        std::vector<uint16_t> Pids;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {"program_number=2", 0x1001, {258}, {"Audio 0 ID=258", "Audio 0 MenuID=2"}},
        {"program_map_PID=4096", 0x1000, {256, 257}, {"Video 0 ID=256", "Audio 0 ID=257"}},
        {"1;elementary_PID=257", 0x1000, {257}, {"Audio 0 ID=257", "Audio 0 MenuID=1"}},
    };
    for (const auto& Case : Cases)
        for (const size_t Piece : {size_t{100}, Source.size()})
        {
            std::string Memory(Source.size(), '\0');
            const auto Target = "memory://" + std::to_string(reinterpret_cast<uintptr_t>(Memory.data())) + ":" +
                                std::to_string(Memory.size());
            Analysis_Settings Settings;
            // Takes the first place among the targets, so that the one under test has the index 1.
            // The source has no AVC video, so nothing is written to this address.
            Settings.Duplicate_Set(u"parser=Avc;memory://1:1");
            Settings.Duplicate_Set(Text_String::Utf8_Make((Target + ";" + Case.Filter).c_str()));
            File_Bdav Parser;
            Parser.Stream_Tables_Attach(&Settings);
            // The source has 4 bytes before each packet, but the copy is expected as plain packets
            // of 188 bytes.
            Feed(Parser, Packets_Wrap(Source, 4, 0), {Piece});
            Memory.resize(Parser.Output_Take_At(1));
            // The bytes were taken by index just before, so asking by name must find none left.
            EXPECT_EQ(Parser.Output_Take_For(Text_String::Utf8_Make(Target.c_str())), 0U);

            for (const uint16_t Pid : {uint16_t{0}, Case.Map_Pid})
            {
                const auto Tables = Packets_Of(Memory, Pid);
                // One table fewer than in the source, because the damaged one isn't copied.
                EXPECT_EQ(Tables.size(), Packets_Of(Source, Pid).size() - 1);
                for (size_t Index = 0; Index < Tables.size(); Index++)
                {
                    const auto Table = Memory.substr(Tables[Index], Packet_Size);
                    EXPECT_TRUE(Section_Is_Sound(Table));
                    // The copy's tables are counted on from its own first one, without a gap,
                    // modulo 16.
                    EXPECT_EQ((Table[3] - Memory[Tables[0] + 3]) & 0x0F, Index % 16);
                    EXPECT_EQ(Table[10] >> 1 & 0x1F, 1); // another version than the source's
                }
            }
            // The second map is the first good one, and from its position on the packets of the
            // chosen streams must be copied unchanged and in order.
            const size_t Map_First = Packets_Of(Source, Case.Map_Pid)[1];
            std::string Streams;
            for (size_t Pos = Map_First; Pos < Source.size(); Pos += Packet_Size)
                if (std::ranges::find(Case.Pids, Pid_Of(Source, Pos)) != Case.Pids.end())
                    Streams += Source.substr(Pos, Packet_Size);
            std::string Copied;
            // Leaves out only PID 0 and the map, so a packet of any other PID, such as the service
            // names, would show up as a difference.
            for (size_t Pos = 0; Pos < Memory.size(); Pos += Packet_Size)
                if (Pid_Of(Memory, Pos) && Pid_Of(Memory, Pos) != Case.Map_Pid)
                    Copied += Memory.substr(Pos, Packet_Size);
            EXPECT_TRUE(Copied == Streams);
            // Keeps the comparison above from passing with next to nothing in both strings.
            EXPECT_GT(Streams.size(), Packet_Size * 20);

            File_MpegTs Reader;
            const auto Found = Feed(Reader, Memory);
            Lines_Expect(Found, Case.Lines);
            EXPECT_EQ(Found.find("Audio 1"), std::string::npos);
        }
}

TEST(File_MpegTs, Duplicates_Follow_Changed_Requests)
{
    const auto Source = File_Read(Media_Make("-f lavfi -i sine -f lavfi -i sine=330 -f lavfi -i sine=550 -t 1 -map 0 "
                                             "-map 1 -map 2 -c:a mp2 -program program_num=1:st=0:st=1 -program "
                                             "program_num=2:st=2",
        "ts"));
    const struct
    {
        std::initializer_list<std::string> Requests;
        std::set<uint16_t> Pids;
    } Cases[] = {
        {{"@;1;2"}, {0, 256, 257, 258, 0x1000, 0x1001}},
        {{"@;1;2", "@;-1"}, {0, 258, 0x1001}},
        {{"@;1;2", "@;0;program_number=2"}, {0, 256, 257, 0x1000}},
        {{"@;1;elementary_PID=257", "@;-elementary_PID=257"}, {0, 256, 257, 0x1000}},
        {{"@;1", "-@"}, {}},
    };
    for (const auto& Case : Cases)
    {
        std::set<uint16_t> Pids;
        const auto Copy = Duplicate_Of(Source, Case.Requests);
        for (size_t Pos = 0; Pos < Copy.size(); Pos += Packet_Size)
            Pids.insert(Pid_Of(Copy, Pos));
        EXPECT_EQ(Pids, Case.Pids);
    }
}

TEST(File_MpegTs, Duplicates_Have_Maps_Of_Several_Packets)
{
    // An entry has 5 bytes and a language descriptor 6, so 40 streams need at least 440 bytes,
    // more than two packets hold.
    constexpr int Streams = 40;
    std::string Options = "-f lavfi -i anullsrc=r=48000 -t 0.2 -c:a mp2";
    for (int Stream = 0; Stream < Streams; Stream++)
        Options += " -map 0 -metadata:s:" + std::to_string(Stream) + " language=" + (Stream % 2 ? "fre" : "ger");
    const auto Source = File_Read(Media_Make(Options, "ts"));
    const auto Languages_Of = [](const std::string& Packets) {
        File_MpegTs Parser;
        Feed(Parser, Packets);
        std::string Result;
        for (size_t Pos = 0; Pos < Parser.Stream_Count_Query(Stream_Kind::Audio); Pos++)
            Result += Parser.Stream_Field_Get(Pos, Audio_ID).Utf8_Encode() + "=" +
                      Parser.Stream_Field_Get(Pos, Audio_Language).Utf8_Encode() + " ";
        return Result;
    };
    const auto Expected = Languages_Of(Source);
    // Makes sure that the source was read up to the last entry of the map, or two equally
    // incomplete results would pass as equal.
    EXPECT_TRUE(Expected.ends_with("294=de 295=fr ")) << Expected;
    EXPECT_EQ(Languages_Of(Duplicate_Of(Source, {"@;1"})), Expected);
}

TEST(File_MpegTs, Duplicates_Hold_A_Video_Within)
{
    // The same video is encoded anew for each container and must come out alike, hence one thread.
    // Without B-frames the decoding and presentation times are equal, and two slices check that a
    // picture stays one block.
    const std::string Options = " -c:v libx264 -bf 0 -threads 1 -slices 2";
    for (const uint64_t Pictures : {25, 1})
    {
        const auto Source =
            "-f lavfi -i testsrc2=size=64x48:rate=25:duration=" + std::to_string(static_cast<double>(Pictures) / 25);
        // As from the video alone, but with the times of the packets: after 32 bytes with two of them and the size of
        // what follows comes the configuration, and then a picture each 40 ms.
        auto Expected = Duplicate_Of<File_Avc>(Media_Read(Source + Options, "264"), {"@;parser=Avc"});
        uint64_t Blocks = 0;
        for (size_t Pos = 0; Pos < Expected.size(); Blocks++)
        {
            // Nanoseconds, from 1400 ms on. The configuration (block 0) and the first picture
            // (block 1) both get 1400 ms, the second picture 1440. The case for block 0 avoids an
            // unsigned underflow.
            const auto Time = Bytes_BE((1400 + (Blocks ? Blocks - 1 : 0) * 40) * 1'000'000, 8);
            Expected.replace(Pos, 16, Time + Time);
            size_t Size = 0;
            // Reads the big-endian size at byte 16 of the block, which leads past the 32 bytes of
            // header and the content to the next block.
            for (const char Byte : Expected.substr(Pos + 16, 8))
                Size = Size << 8 | static_cast<uint8_t>(Byte);
            Pos += 32 + Size;
        }
        // One block for the configuration and one for each picture; more would mean that slices
        // were written separately.
        EXPECT_EQ(Blocks, Pictures + 1);
        // A second video isn't mixed in, and the last packet may be one of the audio.
        for (const auto* const Streams :
            {"", " -map 0 -map 0", " -f lavfi -i anullsrc=r=48000 -t 2 -c:a s302m -strict -2"})
            EXPECT_TRUE(Duplicate_Of(Media_Read(Source + Streams + Options, "ts"), {"@;parser=Avc"}) == Expected);
    }
}
