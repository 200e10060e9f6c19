/*
 * Turns what the parsers of the PIDs and the tables found into the streams of the file, in two
 * passes. Streams_Populate gives each PES PID a stream, from its accepted parser or else from the
 * stream type, notes its place in the PID record, and then writes the general fields, the menus
 * and the durations. Streams_Conclude finishes the parsers, merges them once more into the noted
 * places, and adds the captions found in video, which take their ID, programs and times from it.
 * PIDs that are a second view get no stream of their own.
 */
#include "KeruloLib/Mpeg/File_MpegTs.h"

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Framework/Number_Format.h"
#include "KeruloLib/Mpeg/File_MpegPs.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"

#include <algorithm>

namespace
{
constexpr uint64_t Scrambled_Limit = 16;

template<class Map, class Function>
Text_String Values_Join(const Map& Entries, std::u16string_view Separator, Function&& Value)
{
    // The separator depends on the text so far, so empty values at the front leave no trace: an
    // empty one, A, an empty one and B give "A /  / B".
    Text_String Result;
    for (const auto& Entry : Entries)
    {
        if (!Result.empty())
            Result += Separator;
        Result += Value(Entry);
    }
    return Result;
}
}

/// The format_identifier of the program that a PID belongs to; 0 without.
uint32_t File_MpegTs::Program_Registration(const Ts_Pid_Record& Record)
{
    // When a PID belongs to several programs, the first one decides.
    const auto* const Program =
        Record.Program_Numbers.empty() ? nullptr : State->Program_Find(Record.Program_Numbers.front());
    return Program ? Program->Registration_Format : 0;
}

void File_MpegTs::Streams_Populate()
{
    if (!State)
        return;
    // Streams are created in ascending order of PID, which sets their positions within a kind.
    for (size_t Index = 0; Index < Ts_Pid_Count; Index++)
        if (State->Pids[Index].Payload_Kind == Ts_Payload::Pes)
            Stream_Populate(static_cast<uint16_t>(Index));

    Stream_Field_Set(0, General_Format,
        Prefix_Size   ? u"BDAV"
        : Suffix_Size ? u"MPEG-TS 188+16"
                      : u"MPEG-TS",
        Field_Write::Replace);
    if (State->Transport_Stream_Id_Known)
    {
        const auto Id = Text_String::Number_Make(State->Transport_Stream_Id, 16);
        Stream_Field_Set(0, General_ID, Id);
        Stream_Field_Set(0, General_ID_String, Id, Field_Write::Replace);
    }
    Stream_Field_Set(0, General_NetworkName, State->Network_Name);
    Stream_Field_Set(0, General_OriginalNetworkName, State->Original_Network_Name);
    // Country and time zone come from the same map in the same order, so their entries match by
    // place.
    Stream_Field_Set(
        0, General_Country, Values_Join(State->Time_Zones, u" / ", [](const auto& Zone) { return Zone.first; }));
    Stream_Field_Set(
        0, General_TimeZone, Values_Join(State->Time_Zones, u" / ", [](const auto& Zone) { return Zone.second; }));
    Stream_Field_Set(0, General_Duration_Start, State->Start_Time);

    if (const auto* const Mux = State->Mux_Current_Find())
    {
        // Values of the tables only fill general fields that are still empty.
        for (const auto& [Name, Value] : Mux->Infos)
            if (Stream_Field_Get_Named({Stream_Kind::General, 0}, Name).empty())
                Stream_Field_Set_Named({Stream_Kind::General, 0}, Name, Value);
        if (const auto Source = State->Atsc_Sources.find(Mux->Source_Id); Source != State->Atsc_Sources.end())
            Stream_Field_Set(0, General_ServiceProvider,
                Values_Join(Source->second.Channel_Texts, u" - ", [](const auto& Text) { return Text.second; }));
        // This has to follow Stream_Populate, which sets the kinds and positions that the menu
        // lists refer to. The durations come last, as they are written only to menus that exist.
        Menus_Populate();
    }
    Menus_Update();
    if (State->Times_Changed)
        Time_Update();
    for (auto& Record : State->Pids)
        if (Record.Is_Pcr || Without_Programs)
            Duration_Update(Record);
}

// ---- Streams

void File_MpegTs::Stream_Populate(uint16_t Stream_Pid)
{
    auto& Record = State->Pids[Stream_Pid];
    if (Record.Is_Second_View())
        return;
    auto* const Parser = Record.Pes_Parser.get();
    Stream_Place Place;
    if (Parser && Parser->Is_Accepted())
    {
        // At an origin of 900 with 100 bytes in the buffer, an input of 1000 bytes is at its end.
        // Before that the parser isn't finished here, since more payload may come; Stream_Conclude
        // does it.
        const bool Is_End = Buffer_Origin + Buffer_Length >= Input_Size;
        if (Is_End)
            Parser->Payloads_End();
        Subparser_Populate(Parser);
        if (Is_End)
        {
            // Merging moves the fields, and it needs them to tell how long its stream is.
            Parser->Finish_Held = false;
            Parser->Parse_Finish();
        }
        if (Parser->Stream_Count_Query(Stream_Kind::Video) && Parser->Stream_Count_Query(Stream_Kind::Text))
        {
            // The captions follow when all of them are known.
            Place = Stream_Create(Stream_Kind::Video);
            Subparser_Stream_Merge(Parser, Place);
        }
        else
            Place = Subparser_Streams_Merge(Parser);
        // For MPEG-4 streams a parser that was set up from the initial object descriptor may know
        // more. It is found by the ES_ID that Flex_Mux_Read noted, and its fields go to the same
        // stream. An entry can be there without a parser.
        if (auto* const Mux = State->Mux_Current_Find(); Mux && Record.Fmc_Es_Id_Known && Place)
            if (const auto Es = Mux->Iod_Es.find(Record.Fmc_Es_Id); Es != Mux->Iod_Es.end() && Es->second)
            {
                Es->second->Parse_Finish();
                Subparser_Stream_Merge(Es->second.get(), Place);
            }
    }
    // Only a PID that got no place from a parser comes here, and only once the transport stream id
    // is known; otherwise it stays without a stream.
    if (!Place && State->Transport_Stream_Id_Known)
        Place = Stream_Create_By_Type(Record);
    if (Place)
        Stream_Identify(Stream_Pid, Place);
    Payload_Stop(Record);
}

/// A stream that no parser could describe is named by what the tables say.
Stream_Place File_MpegTs::Stream_Create_By_Type(Ts_Pid_Record& Record)
{
    // Three sources are asked in turn: the registration of the program, then the stream type
    // together with that registration, and last the kind already in the record.
    const auto Registration = Program_Registration(Record);
    const auto Create = [&](Stream_Kind Kind, std::u16string_view Format, std::u16string_view Codec) {
        const auto Place = Stream_Create(Kind);
        Stream_Field_Set(Place, Generic_Field::Format, Format);
        Stream_Field_Set(Place, Generic_Field::Codec, Codec);
        return Place;
    };
    if (Record.Pes_Handled)
        if (const auto Kind = Mpeg_Registration_Kind(Registration); Kind != Stream_Kind::None)
        {
            const auto Format = Mpeg_Registration_Format(Registration);
            return Create(Kind, Format, Format);
        }
    if (Record.Pes_Handled || Registration == Element_Code("HDMV").Value)
    {
        const auto Kind = Ts_StreamType_Kind(Record.Stream_Type, Registration);
        // Such a type describes the file as a whole: its fields go to the general stream, and the
        // empty place keeps the caller from giving that stream the ID of a PID.
        if (Kind == Stream_Kind::General)
        {
            Subparser_Stream_Merge(Record.Pes_Parser.get(), {Kind, 0});
            return {};
        }
        if (Kind != Stream_Kind::None)
        {
            return Create(Kind, Ts_StreamType_Format(Record.Stream_Type, Registration),
                Ts_StreamType_Codec(Record.Stream_Type, Registration));
        }
    }
    // A PID that isn't handled and has no known type gets no stream.
    return Record.Pes_Handled ? Stream_Create(Record.Kind) : Stream_Place();
}

void File_MpegTs::Stream_Identify(uint16_t Stream_Pid, Stream_Place Place)
{
    auto& Record = State->Pids[Stream_Pid];
    // Stream_Conclude, the menu lists and the merging of captions find the stream again by this
    // place.
    Record.Kind = Place.Kind;
    Record.Stream_Pos = Place.Pos;
    const auto Field_Set = [&](std::u16string_view Name, const Text_String& Value, Field_Write Write) {
        Stream_Field_Set_Named(Place, Name, Value, Write);
    };

    // A few scrambled packets don't make a stream encrypted: a count of 16 leaves it unmarked, 17
    // marks it.
    if (Record.Scrambled_Count > Scrambled_Limit)
        Field_Set(u"Encryption", u"Encrypted", Field_Write::Append);
    // What the parser read in the stream itself goes before what the descriptors say, so only
    // empty fields are filled.
    for (const auto& [Name, Value] : Record.Infos)
        if (Stream_Field_Get_Named(Place, Name).empty())
            Field_Set(Name, Value, Field_Write::Append);
    Record.Infos.clear();
    Field_Set(u"ID", Text_String::Number_Make(Stream_Pid), Field_Write::Replace);
    Field_Set(u"ID/String", Number_Format_DecHex(Stream_Pid), Field_Write::Replace);
    // A Linked_Pid of 0 means that there is none. The linked one stands first: 4113 linked to 4114
    // gives "4113 / 4114", in the same order as the profiles in Views_Join.
    if (Record.Linked_Pid)
    {
        const Text_String Separator = u" / ";
        Field_Set(u"ID", Text_String::Number_Make(Record.Linked_Pid) + Separator + Text_String::Number_Make(Stream_Pid),
            Field_Write::Replace);
        Field_Set(u"ID/String", Number_Format_DecHex(Record.Linked_Pid) + Separator + Number_Format_DecHex(Stream_Pid),
            Field_Write::Replace);
        Views_Join(Record);
    }
    // The first program replaces whatever was there and the others are appended, so a second call
    // doesn't make the list longer.
    auto Write = Field_Write::Replace;
    for (const auto Number : Record.Program_Numbers)
    {
        Field_Set(u"MenuID", Text_String::Number_Make(Number), Write);
        Field_Set(u"MenuID/String", Number_Format_DecHex(Number), Write);
        Write = Field_Write::Append;
    }
}

void File_MpegTs::Streams_Conclude()
{
    if (!State)
        return;
    for (size_t Index = 0; Index < Ts_Pid_Count; Index++)
        if (State->Pids[Index].Payload_Kind == Ts_Payload::Pes)
            Stream_Conclude(static_cast<uint16_t>(Index));
    // Events that came in after Streams_Populate are written now; Menus_Update clears both flags
    // when there is a mux.
    if (State->Atsc_Events_Changed || State->Dvb_Events_Changed)
        Menus_Update();
}

void File_MpegTs::Stream_Conclude(uint16_t Stream_Pid)
{
    auto& Record = State->Pids[Stream_Pid];
    if (Record.Is_Second_View())
        return;
    auto* const Parser = Record.Pes_Parser.get();
    // A PID that has neither stream nor parser can still be named by its stream type. It then
    // leaves at the next test, as there is no parser to finish.
    if (Record.Stream_Pos == Stream_None && !Parser)
        Stream_Populate(Stream_Pid);
    if (Record.Stream_Pos == Stream_None || !Parser || !Parser->Is_Accepted())
        return;
    // The order matters: the hold is lifted, the parser finishes, and only then are its final
    // fields merged into the stream made before.
    Parser->Finish_Held = false;
    Parser->Parse_Finish();
    Subparser_Stream_Merge(Parser, {Record.Kind, Record.Stream_Pos});
    if (Record.Linked_Pid)
        Views_Join(Record);
    if (Record.Kind == Stream_Kind::Video)
        Captions_Merge(Record);
}

/// Both views have a profile.
void File_MpegTs::Views_Join(const Ts_Pid_Record& Record)
{
    // Both passes come here, so a profile that already contains the separator counts as joined and
    // isn't joined twice.
    auto* const Other = State->Pids[Record.Linked_Pid].Pes_Parser.get();
    const auto Profile = Stream_Field_Get(Record.Stream_Pos, Video_Format_Profile);
    if (Record.Kind != Stream_Kind::Video || !Other || Profile.empty() || Profile.find(u" / ") != Text_None)
        return;
    // Stream_Populate passes over second views, so the fields of the other parser may not be
    // filled yet.
    Subparser_Populate(Other);
    const auto Other_Profile = Other->Stream_Field_Get(0, Video_Format_Profile);
    if (!Other_Profile.empty())
        Stream_Field_Set(
            Record.Stream_Pos, Video_Format_Profile, Other_Profile + u" / " + Profile, Field_Write::Replace);
}

void File_MpegTs::Captions_Merge(const Ts_Pid_Record& Record)
{
    const size_t Video = Record.Stream_Pos;
    auto* const Parser = Record.Pes_Parser.get();
    // Each text stream of the video parser becomes a stream of its own, in the same order.
    for (size_t Pos = 0; Pos < Parser->Stream_Count_Query(Stream_Kind::Text); Pos++)
    {
        const auto Place = Stream_Create(Stream_Kind::Text);
        if (!Subparser_Stream_Merge(Parser, Place, Pos))
            return;
        const size_t Text = Place.Pos;
        if (!Is_Subparser)
            Stream_Field_Set(Text, Text_MuxingMode_MoreInfo, Muxed_Text(Video), Field_Write::Replace);
        Text_String Service = Stream_Field_Get(Text, Text_ID);
        // Cuts up to the first hyphen: "1-608-2" leaves "608-2". Without a hyphen the search gives
        // the largest value, which wraps to 0 with the addition, and nothing is cut.
        Service.erase(0, Service.find(u'-') + 1);
        // A video with ID 256 and the service "608-2" give "256-608-2".
        for (const auto& [Own, Other] : {std::pair{Text_ID, Video_ID}, {Text_ID_String, Video_ID_String}})
            Stream_Field_Set(Text, Own, Stream_Field_Get(Video, Other) + u"-" + Service, Field_Write::Replace);
        // Captions travel inside the video, so its programs, duration and delay hold for them too.
        for (const auto& [Own, Other] : {std::pair{Text_MenuID, Video_MenuID},
                 {Text_MenuID_String, Video_MenuID_String}, {Text_Duration, Video_Duration}, {Text_Delay, Video_Delay}})
            Stream_Field_Set(Text, Own, Stream_Field_Get(Video, Other), Field_Write::Replace);

        // The tables list the languages by field, or by service from 1 on.
        constexpr std::u16string_view Line21 = u"608-";
        const bool Is_Line21 = Service.starts_with(Line21);
        const bool From_1 = !Is_Line21 || Stream_Field_Get(Video, Video_Format) == u"MPEG Video";
        const Text_String Number = Is_Line21 ? Text_String(Service.substr(Line21.size())) : Service;
        // Service "3" reads entry 2, "608-1" reads entry 0 in MPEG Video but entry 1 in other
        // formats. A 0 that is counted from 1 wraps to a huge index, which the comparison with the
        // size turns away.
        const size_t Index = Number.UInt32_Parse() - size_t{From_1};
        if (Number.Digits_Only() && Index < Record.Caption_Languages.size() &&
            Stream_Field_Get(Text, Text_Language).empty())
            Stream_Field_Set(Text, Text_Language, Record.Caption_Languages[Index]);
    }
}

/// The clock of a program tells how long the stream is.
void File_MpegTs::Duration_Update(Ts_Pid_Record& Record)
{
    const auto Elapsed = Record.Pcr.Elapsed();
    if (!Elapsed || !*Elapsed)
        return; // read once, or set back where nobody looked: the streams tell it
    // 27,000 ticks are a millisecond: 270,000,000 elapsed ticks give 10,000.
    const double Duration = static_cast<double>(*Elapsed) / 27'000;
    const auto Text = Text_String::Number_Make(Duration, 6);
    const double Known = Stream_Field_Get(0, General_Duration).Float64_Parse();
    constexpr double Shorter_Much = 700;
    // Of several clocks the longest normally stays, unless the known duration exceeds this one by
    // more than 700 ms. With 10,000 here, a known 9,000 is replaced, 10,500 stays and 10,701 is
    // replaced.
    if (Duration > Known || Known > Duration + Shorter_Much)
        Stream_Field_Set(0, General_Duration, Text, Field_Write::Replace);
    // Each menu takes the clock of its own program, without the comparison made for the file.
    for (const auto Number : Record.Program_Numbers)
        if (const auto* const Program = State->Program_Find(Number); Program && Program->Menu_Stream_Pos != Stream_None)
            Stream_Field_Set(Program->Menu_Stream_Pos, Menu_Duration, Text, Field_Write::Replace);
}
