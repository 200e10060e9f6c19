/*
 * Checks how File_Mpeg_Psi turns table sections into entries of a Ts_Shared_State. The tests build
 * sections as byte strings, and Read hands each one to a new parser, so whatever one section
 * leaves for the next lies in the shared state. The DVB tests send an association section first,
 * because it sets the current transport stream and its programs, which the service, event and
 * network tables then fill in. Results are read back from the state, either field by field or as
 * the joined lines of Text.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"

#include "KeruloLib/Mpeg/Ts_Sections.h"

namespace
{
using namespace std::string_literals;

/// Feeds a section in pieces; whether it was one.
bool Read(Ts_Shared_State& State, uint16_t Pid, const std::string& Bytes, size_t Piece = 50)
{
    // A new parser for each section: nothing carries over but the shared state. State and PID are
    // set before Feed, which runs the parser.
    File_Mpeg_Psi Parser;
    Parser.Shared_State = &State;
    Parser.Section_Pid = Pid;
    Feed(Parser, Bytes, {Piece, 0x20000, false});
    return Parser.Section_Was_Read();
}

// Joins the fields as lines of Name=Value in the order of the container, so that one comparison
// shows a missing, an extra and a changed field alike.
std::string Text(const Ts_Infos& Infos)
{
    std::string Result;
    for (const auto& [Name, Value] : Infos)
        Result += Text_String(Name).Utf8_Encode() + "=" + Value.Utf8_Encode() + "\n";
    return Result;
}

// The body of a map section: the PCR PID in the low 13 bits under three set bits, the program's
// descriptors with their length, then the stream entries as they are. With the default PID and no
// descriptors it begins E2 00 F0 00.
std::string Map(const std::string& Program_Descriptors, const std::string& Streams, uint16_t Pcr_Pid = 0x200)
{
    return Bytes_BE(0xE000 | Pcr_Pid, 2) + Loop(Program_Descriptors) + Streams;
}

/// What the descriptors of a PID say in the map of program 1.
Ts_Pid_Record Described(const std::string& Descriptors, Ts_Shared_State* State = nullptr)
{
    Ts_Shared_State Own;
    if (!State)
        State = &Own;
    // Stream type 0x06 without a registration has no format, codec or kind of its own, so what the
    // record says comes from the descriptors.
    Read(*State, 0x100, Section(0x02, 1, Map({}, Stream_Entry(0x06, 0x200, Descriptors))));
    // Moved out because Own ends with this call. A state given by the caller is left with a
    // moved-from record at this PID.
    return std::move(State->Pids[0x200]);
}
}

TEST(File_Mpeg_Psi, Programs_Lead_To_Their_Streams_And_To_The_Service_Tables)
{
    // Pieces of 1 byte split every field and pieces of 7 split some. The sections here have 20 and
    // 32 bytes, so the two larger sizes hold each of them whole.
    for (const size_t Piece : {1, 7, 184, 4096})
    {
        SCOPED_TRACE(Piece);
        Ts_Shared_State State;
        EXPECT_TRUE(Read(State, 0, Section(0x00, 5, Program_Entry(1, 0x100) + Program_Entry(2, 0x101)), Piece));
        ASSERT_TRUE(State.Transport_Stream_Id_Known);
        EXPECT_EQ(State.Transport_Stream_Id, 5);
        ASSERT_TRUE(State.Pids[0x100].Table_Find(0x02));
        EXPECT_TRUE(State.Pids[0x100].Table_Find(0x02)->Extensions.contains(1));
        // The association has named the program on this PID, so maps of other programs aren't
        // picked up there.
        EXPECT_FALSE(State.Pids[0x100].Table_Find(0x02)->Accept_New_Extensions);
        // The service tables are waited for only once a map has been read, as the same check
        // further down shows.
        EXPECT_FALSE(State.Pids[0x11].Searching());

        // The streams come in falling order and the PCR has a PID of its own, which must not end
        // up among the elementary ones.
        const auto Streams = Stream_Entry(0x1B, 0x201) + Stream_Entry(0x04, 0x200);
        const auto Section_Bytes = Section(0x02, 1, Map(Descriptor(5, "HDMV"), Streams, 0x1FF));
        EXPECT_TRUE(Read(State, 0x100, Section_Bytes, Piece));
        const auto* const Program = State.Program_Find(1);
        ASSERT_TRUE(Program);
        EXPECT_EQ(Program->Elementary_Pids, (std::set<uint16_t>{0x200, 0x201}));
        // The four letters HDMV as a big-endian number: 48 44 4D 56.
        EXPECT_EQ(Program->Registration_Format, 0x48444D56);
        EXPECT_EQ(State.Pids[0x201].Stream_Type, 0x1B);
        EXPECT_EQ(State.Pids[0x201].Payload_Kind, Ts_Payload::Pes);
        EXPECT_TRUE(State.Pids[0x1FF].Is_Pcr);
        // The map of program 2 may never come.
        EXPECT_TRUE(State.Pids[0x11].Searching());
        // Table 0x42 describes the services of this transport stream, 0x46 those of others.
        EXPECT_TRUE(State.Pids[0x11].Table_Find(0x42));
        EXPECT_FALSE(State.Pids[0x11].Table_Find(0x46));
    }
}

TEST(File_Mpeg_Psi, A_New_Association_Drops_Only_What_It_No_Longer_Lists)
{
    Ts_Shared_State State;
    const auto Three = Program_Entry(1, 0x100) + Program_Entry(2, 0x101) + Program_Entry(3, 0x102);
    // The association has two sections of version 0: number 0 lists programs 1 to 3, number 1
    // lists program 4.
    Read(State, 0, Section(0x00, 5, Three, 0, 0, 1));
    Read(State, 0, Section(0x00, 5, Program_Entry(4, 0x103), 0, 1, 1));
    for (const uint16_t Program : {1, 2, 3, 4})
    {
        // All four maps come through PID 0x100, though three of the programs have other ones: the
        // number in the section decides which program is filled.
        Read(State, 0x100, Section(0x02, Program, Map({}, Stream_Entry(0x02, 0x200 + Program))));
        // 0xFF + Program is the PID from the association, 0x100 for program 1 up to 0x103 for
        // program 4. The version is set by hand so that a later reset to None can be seen.
        State.Pids[0xFF + Program].Table_Find(0x02)->Extensions[Program].Version = 0;
    }

    // Version 1 of section 0 alone: program 1 is unchanged, 2 is gone and 3 has moved from PID
    // 0x102 to 0x110. Section 1 isn't sent again, so program 4 must stay.
    Read(State, 0, Section(0x00, 5, Program_Entry(1, 0x100) + Program_Entry(3, 0x110), 1, 0, 1));
    // The checks below dereference these three, so the test has to stop here if one is missing.
    ASSERT_TRUE(State.Program_Find(1) && State.Program_Find(3) && State.Program_Find(4));
    EXPECT_TRUE(State.Program_Find(1)->Pmt_Parsed);
    EXPECT_FALSE(State.Program_Find(2));
    EXPECT_FALSE(State.Program_Find(3)->Pmt_Parsed) << "its map is another one";
    EXPECT_TRUE(State.Program_Find(4)->Pmt_Parsed) << "the other section lists it";

    // A program that comes back has its map read again, even an unchanged one.
    Read(State, 0, Section(0x00, 5, Program_Entry(2, 0x101), 2, 0, 0));
    EXPECT_EQ(State.Pids[0x101].Table_Find(0x02)->Extensions[2].Version, Ts_Table_Version::None);
    EXPECT_FALSE(State.Program_Find(4));
}

TEST(File_Mpeg_Psi, Damaged_Sections_Record_What_Is_Whole)
{
    Ts_Shared_State State;
    // The length says 3 bytes, but the rest of a long header and the checksum alone take 9.
    EXPECT_FALSE(Read(State, 0, Bytes_BE(0x00B003, 3) + "abc"));
    EXPECT_FALSE(State.Transport_Stream_Id_Known);

    // A descriptor longer than its section, in the second entry.
    const auto Streams = Stream_Entry(0x02, 0x200) + Bytes_BE(0x03E201F0FF, 5);
    EXPECT_TRUE(Read(State, 0x100, Section(0x02, 1, Map({}, Streams))));
    EXPECT_EQ(State.Pids[0x200].Stream_Type, 0x02);
    // The map names 0x200 as its PCR PID by default, but a map that breaks off in its stream
    // entries doesn't get as far as marking it.
    EXPECT_FALSE(State.Pids[0x200].Is_Pcr);

    // Of three descriptors the second runs past its loop.
    const auto Language = Descriptor(10, "fre\x03");
    // The second descriptor has tag 5 and claims 0xC8 = 200 bytes where 9 are left. Where a next
    // one would begin can't be known then, so the German entry behind it must not show up.
    const auto Damaged = Described(Language + "\x05\xC8" + Descriptor(10, "ger\x01"s + std::string(3, '\0')));
    EXPECT_EQ(Text(Damaged.Infos), "Language=fr\nLanguage_More=Visual impaired commentary\n");
}

TEST(File_Mpeg_Descriptors, Describe_Streams)
{
    // Some values are scaled. The maximum bit rate counts units of 50 bytes per second: 25000 * 50
    // * 8 = 10000000. The AVC level is ten times its name: 0x29 = 41 gives 4.1. In descriptor 129
    // the rate is an index in the upper six bits of the second byte: 0x38 >> 2 = 14 gives 384000,
    // while 0xFC >> 2 = 63 gives no BitRate.
    const struct
    {
        std::string Descriptors;
        const char* Infos;
        // Most cases leave this at None: a descriptor may tell format or profile and still not
        // settle the kind of stream.
        Stream_Kind Kind = Stream_Kind::None;
    } Cases[] = {
        {Descriptor(2, "\x1C"s),
            "Codec_Profile=Main@Low\nColorimetry=4:2:0\nFormat_Profile=Main@Low\nFormat_Version=Version "
            "1\nFrameRate=25.000\n"},
        {Descriptor(2, "\x98\x44\x5F"s), // several frame rates
            "Codec_Profile=Main@High\nColorimetry=4:2:0\nFormat_Profile=Main@High\nFormat_Version=Version 2\n"},
        {Descriptor(3, "\x67"s),
            "BitRate_Mode=CBR\nCodec=MPA1L2\nFormat=MPEG Audio\nFormat_Profile=Layer 2\nFormat_Version=Version 1\n"},
        {Descriptor(14, Bytes_BE(0xC00000 | 25000, 3)), "BitRate_Maximum=10000000\n"},
        {Descriptor(28, "\x5A"s), "Format_Profile=High efficiency AAC@L4\n"},
        {Descriptor(40, "\x64\x00\x29\x3F"s), "Format=AVC\nFormat_Profile=High@L4.1\n"},
        {Descriptor(86, "ger\x09\x00"s + "fre\x10\x88"s), "Codec=Teletext\nFormat=Teletext\nLanguage=de / fr\n",
            Stream_Kind::Text},
        {Descriptor(89, "eng\x10\x00\x01\x00\x01"s), "Codec=DVB Subtitles\nFormat=DVB Subtitles\nLanguage=en\n",
            Stream_Kind::Text},
        {Descriptor(106, "\x00"s), "Codec=AC3+\nFormat=AC-3\n", Stream_Kind::Audio},
        {Descriptor(122, "\x80\xC2"s), "Channel(s)=2\nCodec=AC3+\nFormat=E-AC-3\n", Stream_Kind::Audio},
        {Descriptor(129, "\x08\x38\x0F\x00"s), "BitRate=384000\nChannel(s)=5\nSamplingRate=48000\n"},
        {Descriptor(129, "\x08\xFC\x05\x00"s), "Channel(s)=2\nSamplingRate=48000\n"}, // a bit rate without a meaning
        {Descriptor(163, "\x01"
                         "eng\x01\x00\x00\x04Main"s),
            "Name=en:Main\n"},
        {Descriptor(5, ""), ""},
        {Descriptor(29, "\x02\x01\x02\xFF\xFF\xFF"s), ""},
    };
    for (const auto& Case : Cases)
    {
        const auto Stream = Described(Case.Descriptors);
        EXPECT_EQ(Text(Stream.Infos), Case.Infos);
        // The expected fields are printed with a mismatch, as they tell which case it was.
        EXPECT_EQ(Stream.Kind, Case.Kind) << Case.Infos;
    }

    // The low five bits of 0xC2 count two services of 6 bytes each. The literal is split before
    // "eng" because its e would be read as one more hexadecimal digit.
    const auto Captions = Descriptor(134, "\xC2"
                                          "eng\xC1\x3F\xFF"
                                          "spa\xC2\x3F\xFF"s);
    // A descriptor that is sent twice must not list its languages twice.
    EXPECT_EQ(Described(Captions + Captions).Caption_Languages, (std::vector<Text_String>{u"eng", u"spa"}));
    EXPECT_EQ(Described(Descriptor(5, "KLVA")).Registration_Format, 0x4B4C5641U);
    EXPECT_EQ(Described(Descriptor(31, Bytes_BE(0x000301, 3))).Fmc_Es_Id, 3);
}

TEST(File_Mpeg_Psi, Dvb_Names_Services_Events_And_Times)
{
    Ts_Shared_State State;
    Read(State, 0, Section(0x00, 1, Program_Entry(5, 0x100)));
    // The service name starts with 0x01, which selects the Cyrillic table, while the provider has
    // no such byte. Service type 0x19 is the advanced codec HD one.
    const auto Service = Descriptor(72, "\x19" + Sized("ABC") + Sized("\x01\xBD\xDE\xD2\xDE\xE1\xE2\xD8"));
    const auto Services = Bytes_BE(0x0001FF, 3) + Bytes_BE(5, 2) + "\xFC" + Loop(Service);
    // Nine bytes 0xFF follow the one service. Read as an entry they would claim a loop of 0xFFF
    // bytes, and they must not spoil what came before.
    Read(State, 0x11, Section(0x42, 1, Services + std::string(9, '\xFF')));
    EXPECT_EQ(Text(State.Program_Get(5).Infos),
        "ServiceName=\xD0\x9D\xD0\xBE\xD0\xB2\xD0\xBE\xD1\x81\xD1\x82\xD0\xB8\nServiceProvider=ABC\n"
        "ServiceType=advanced codec HD digital television\n");

    // The tables of this transport stream may give another number for it.
    const auto Times = Bytes_BE(0xC079124500, 5) + Bytes_BE(0x013000, 3);
    // The content descriptor holds two entries of two bytes, 10 00 for movie/drama and 40 00 for
    // sports. The last descriptor is a language of zero bytes, which must not disturb the event.
    const auto Event_Texts = Descriptor(77, "fre" + Sized("Journal") + Sized("Le soir")) +
                             Descriptor(84, Bytes_BE(0x10004000, 4)) + Descriptor(10, Bytes_BE(0, 4));
    // The top three bits of 0x8000 are the running status 4, and the low twelve are the length of
    // the descriptors.
    const auto Event = Bytes_BE(7, 2) + Times + Bytes_BE(0x8000 | Event_Texts.size(), 2) + Event_Texts;
    Read(State, 0x12, Section(0x4E, 5, Bytes_BE(9, 2) + Bytes_BE(0x0001004E, 4) + Event));
    // A second section of the same number brings event 8. It has to join event 7, not replace it.
    Read(State, 0x12, Section(0x4E, 5, Bytes_BE(9, 2) + Bytes_BE(0x0001004E, 4) + Bytes_BE(8, 2) + Times + Loop({})));
    const auto& Events = State.Program_Get(5).Events.at(0x4E);
    ASSERT_EQ(Events.size(), 2U);
    const auto& First = Events.at(7);
    EXPECT_EQ(First.Start_Time, u"UTC 1993-10-13 12:45:00");
    EXPECT_EQ(First.Duration, u"01:30:00");
    EXPECT_EQ(First.Name, u"fr:Journal");
    EXPECT_EQ(First.Text, u"fr:Le soir");
    EXPECT_EQ(First.Content, u"movie/drama, sports");
    EXPECT_EQ(First.Running_Status, u"Running");

    Read(State, 0x14, Short_Section(0x70, Bytes_BE(0xC079124500, 5)));
    const auto Offset = "FRA\x02"s + Bytes_BE(0x0100, 2) + Bytes_BE(0, 7);
    // The letters "CRC." fill the place of the checksum: the section is expected to be read
    // without a matching one.
    Read(State, 0x14, Short_Section(0x73, Bytes_BE(0xC079124510, 5) + Loop(Descriptor(88, Offset)) + "CRC."));
    // The first clock that was read stays as the start, and the later one, ten seconds on, becomes
    // the end.
    EXPECT_EQ(State.Start_Time, u"UTC 1993-10-13 12:45:00");
    EXPECT_EQ(State.End_Time, u"UTC 1993-10-13 12:45:10");
    EXPECT_EQ(State.Time_Zones, (std::map<Text_String, Text_String>{{u"FRA", u"+01:00:00"}}));

    // Decimal digits again: 01175725 in units of 10 kHz is 11757250000 Hz, and 0192 is 19.2
    // degrees, with the top bit of 0x80 for east.
    const auto Delivery = Descriptor(67, Bytes_BE(0x01175725, 4) + Bytes_BE(0x0192, 2) + "\x80" + Bytes_BE(0, 4));
    // The length before the transport streams is 0, yet the entry behind it is expected to be
    // read. It has transport stream 1, the current one, and original network 0x0031.
    const auto Network = Loop(Descriptor(64, "Net")) + Bytes_BE(0, 2) + Bytes_BE(0x00010031, 4) + Loop(Delivery);
    Read(State, 0x10, Section(0x40, 1, Network));
    EXPECT_EQ(State.Network_Name, u"Net");
    EXPECT_EQ(State.Original_Network_Name, u"Hispasat \u2013 VIA DIGITAL");
    EXPECT_EQ(Text(State.Mux_Current().Infos), "Frequency=11757250000\nOrbitalPosition=19.2E\n");
}

TEST(File_Mpeg_Psi, A_Partial_Transport_Stream_Names_Its_Services)
{
    Ts_Shared_State State;
    Read(State, 0, Section(0x00, 1, Program_Entry(5, 0x100)));
    // The low 22 bits of the first three bytes are the peak rate in units of 400 bit/s: 0x1000 =
    // 4096 gives 1638400.
    const auto Rates = Descriptor(99, Bytes_BE(0xC01000, 3) + Bytes_BE(0xC00000C000, 5));
    const auto Service = Descriptor(72, "\x01" + Sized("ABC") + Sized("News"));
    // The extension 0xFFFF is no transport stream number. The fields still go to the current one,
    // which the association set to 1.
    Read(State, 0x1F, Section(0x7F, 0xFFFF, Loop(Rates) + Bytes_BE(5, 2) + Loop(Service)));
    EXPECT_EQ(Text(State.Mux_Current().Infos), "OverallBitRate_Maximum=1638400\n");
    EXPECT_EQ(
        Text(State.Program_Get(5).Infos), "ServiceName=News\nServiceProvider=ABC\nServiceType=digital television\n");
}

TEST(File_Mpeg_Psi, Atsc_Names_Channels_Events_And_Times)
{
    Ts_Shared_State State;
    const auto Guide_Entry = [](uint16_t Type, uint16_t Pid) {
        return Bytes_BE(Type, 2) + Bytes_BE(0xE000 | Pid, 2) + Bytes_BE(0xE0, 5) + Loop({});
    };
    // Of the four table types, 0x0001 is the one that isn't followed, so its PID stays unwatched.
    // The types 0x0100 and 0x0200 also tell to which block the events and texts on their PIDs
    // belong.
    Read(State, 0x1FFB,
        Section(0xC7, 0,
            Bytes_BE(0, 1) + Bytes_BE(4, 2) + Guide_Entry(0x0100, 0x1D00) + Guide_Entry(0x0200, 0x1E00) +
                Guide_Entry(0x0001, 0x1F00) + Guide_Entry(0x0301, 0x1C00) + Loop({})));
    EXPECT_TRUE(State.Pids[0x1D00].Table_Find(0xCB));
    EXPECT_TRUE(State.Pids[0x1C00].Table_Find(0xCA));
    EXPECT_TRUE(State.Pids[0x1E00].Searching());
    EXPECT_FALSE(State.Pids[0x1F00].Searching());

    // The name takes 14 bytes, seven UTF-16 units padded with zeros. Major and minor number have
    // ten bits each below four set bits: 7-1 becomes F0 1C 01.
    const auto Channel = [](char Name, uint32_t Major, uint32_t Minor, uint16_t Program) {
        return Bytes_BE(static_cast<uint8_t>(Name), 2) + std::string(12, '\0') +
               Bytes_BE(0xF00000 | Major << 10 | Minor, 3) + Bytes_BE(4, 5) + Bytes_BE(1, 2) + Bytes_BE(Program, 2) +
               Bytes_BE(0x0DC2, 2) + Bytes_BE(3, 2) + Bytes_BE(0xFC00, 2);
    };
    // Channel B has program number 0xFFFF, so its fields go to the transport stream and not to a
    // program. Its minor number 0 leaves plain "12" as the channel.
    Read(State, 0x1FFB,
        Section(0xC8, 1, Bytes_BE(2, 2) + Channel('A', 7, 1, 3) + Channel('B', 12, 0, 0xFFFF) + Bytes_BE(0xFC00, 2)));
    EXPECT_EQ(
        Text(State.Program_Get(1, 3).Infos), "ServiceChannel=7-1\nServiceName=A\nServiceType=Digital television\n");
    EXPECT_EQ(State.Program_Get(1, 3).Source_Id, 3);
    EXPECT_EQ(Text(State.Mux_Get(1).Infos), "ServiceChannel=12\nServiceName=B\nServiceType=Digital television\n");

    const auto Multiple = [](const std::string& Text) {
        return "\x01"
               "eng\x01"s +
               Bytes_BE(0, 2) + Sized(Text);
    };
    // The extension 3 is the source that channel A names. The event number is in the low 14 bits
    // of 0xC005, and 5400 seconds make 01:30:00.
    Read(State, 0x1D00,
        Section(0xCB, 3,
            Bytes_BE(1, 2) + Bytes_BE(0xC005, 2) + Bytes_BE(1000, 4) + Bytes_BE(0xF00000 | 5400, 3) +
                Sized(Multiple("News")) + Loop({})));
    // The event number sits above two flag bits: 5 << 2 | 2 = 22. The extension 9 becomes the key
    // of the text.
    Read(State, 0x1E00, Section(0xCC, 9, Bytes_BE(0, 1) + Bytes_BE(3, 2) + Bytes_BE(5 << 2 | 2, 2) + Multiple("All")));
    // The text came on the PID of type 0x0200 but lands in block 0x0100, beside the event that it
    // describes.
    const auto& Event = State.Atsc_Sources[3].Blocks[0x0100][5];
    EXPECT_EQ(Event.Start_Time, 1000U);
    EXPECT_EQ(Event.Duration, u"01:30:00");
    EXPECT_EQ(Event.Title, u"en:News");
    EXPECT_EQ(Event.Texts.at(9), u"en:All");

    // Seconds since 1980-01-06 without leap seconds: 1000000000 lead to 01:46:40, and the offset
    // of 15 is taken off.
    Read(State, 0x1FFB, Section(0xCD, 0, Bytes_BE(0, 1) + Bytes_BE(1000000000, 4) + Bytes_BE(15, 1) + "\x60" + "\0"s));
    EXPECT_EQ(State.Start_Time, u"UTC 2011-09-14 01:46:25");
    EXPECT_EQ(State.Gps_Utc_Offset, 15);
}
