/*
 * Parses one table section, or one program stream map, into the shared state. The header step
 * finds the table ID and length; the data step cuts off the CRC, reads the long header and calls
 * the reader that Tables_Read has for the table ID. The tables steer what is read next: the
 * association opens the PIDs of the program maps, and a map opens its elementary streams, its PCR
 * PID and the service tables. Descriptor loops go to a File_Mpeg_Descriptors, which learns from
 * Context what they describe, so Context must be filled before each loop.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"

#include "KeruloLib/Framework/Nested_Analysis.h"
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Text_List.h"

#include <algorithm>

namespace
{
constexpr size_t Crc_Size = 4;
// A PID is the low 13 bits of its two bytes; the bits above are reserved: 0xE100 is PID 0x0100.
constexpr uint16_t Pid_Mask = 0x1FFF;
constexpr uint16_t Length_Mask = 0x0FFF;
constexpr size_t Damaged_Limit = 100000;     ///< sections; after so many the source knows no better
constexpr size_t Associations_Limit = 20000; ///< sections that tell something new: a transponder has a few a day

/// The PIDs on which every DVB and ATSC stream has these tables.
struct Service_Table_Row
{
    uint16_t Pid;
    uint8_t First;
    uint8_t Last;
};
// Rows of one PID must stand together: Service_Tables_Open remembers only the PID it opened last,
// and would take a later separate row for a PID already in use.
constexpr Service_Table_Row Service_Tables[] = {
    {0x0010, 0x40, 0x40},                       // network information
    {0x0011, 0x42, 0x42},                       // service description
    {0x0012, 0x4E, 0x4E},                       // event information
    {0x0012, 0x50, 0x5F}, {0x0014, 0x70, 0x70}, // time and date
    {0x0014, 0x73, 0x73},                       // time offset
    {0x1FFB, 0xC7, 0xC7},                       // master guide
    {0x1FFB, 0xCD, 0xCD},                       // system time
};
}

// The first row whose range, both ends included, holds the table ID is used. The ranges don't
// overlap, so their order is free. The contents of a table without a row are skipped.
const File_Mpeg_Psi::Table_Row File_Mpeg_Psi::Tables_Read[] = {
    {0x00, 0x00, &File_Mpeg_Psi::Pat_Read},
    {0x01, 0x01, &File_Mpeg_Psi::Descriptors_Only_Read}, // conditional access
    {0x02, 0x02, &File_Mpeg_Psi::Pmt_Read},
    {0x03, 0x03, &File_Mpeg_Psi::Descriptors_Only_Read}, // transport stream description
    {0x40, 0x40, &File_Mpeg_Psi::Nit_Read},
    {0x42, 0x42, &File_Mpeg_Psi::Sdt_Read},
    {0x46, 0x46, &File_Mpeg_Psi::Sdt_Read},
    {0x4E, 0x6F, &File_Mpeg_Psi::Eit_Read},
    {0x70, 0x70, &File_Mpeg_Psi::Tdt_Read},
    {0x73, 0x73, &File_Mpeg_Psi::Tot_Read},
    {0x7F, 0x7F, &File_Mpeg_Psi::Sit_Read},
    {0xC7, 0xC7, &File_Mpeg_Psi::Mgt_Read},
    {0xC8, 0xC9, &File_Mpeg_Psi::Vct_Read},
    {0xCA, 0xCA, &File_Mpeg_Psi::Rrt_Read},
    {0xCB, 0xCB, &File_Mpeg_Psi::Atsc_Eit_Read},
    {0xCC, 0xCC, &File_Mpeg_Psi::Ett_Read},
    {0xCD, 0xCD, &File_Mpeg_Psi::Stt_Read},
    {0xD6, 0xD6, &File_Mpeg_Psi::Aeit_Read},
    {0xDA, 0xDA, &File_Mpeg_Psi::Vct_Read},
};

File_Mpeg_Psi::File_Mpeg_Psi() = default;
File_Mpeg_Psi::~File_Mpeg_Psi() = default;

void File_Mpeg_Psi::Span_Header_Read()
{
    if (!From_Transport_Stream)
    {
        Span_Length_Set(Span_Size);
        return;
    }

    Context.Table_Id = Buffer_Read_Int8();
    const auto Syntax_And_Length = Buffer_Read_Int16BE();
    if (!Span_Is_Healthy())
        return;
    // With 0xB00D the top bit says long form and the low 12 bits give a length of 13. That length
    // starts after these three bytes, so the span has 16.
    Long_Form = (Syntax_And_Length & 0x8000) != 0;
    const size_t section_length = Syntax_And_Length & Length_Mask;
    if (section_length < (Long_Form ? 8 : 4))
    {
        Parse_Reject();
        return;
    }
    Span_Length_Set(3 + section_length);
}

void File_Mpeg_Psi::Span_Data_Read()
{
    // Set before the contents are parsed: a section with broken contents still counts as read, and
    // only one refused in the header step doesn't.
    Section_Read = true;
    uint16_t Extension = 0;
    if (Shared_State)
    {
        const bool Has_Crc = Long_Form || !From_Transport_Stream;
        // Keeps the CRC out of the loops that read until nothing is left. The minimum stops the
        // subtraction from wrapping when fewer than 4 bytes remain.
        const Span_Narrow Body(*this, Span_Left() - std::min(Has_Crc ? Crc_Size : 0, Span_Left()));
        if (Long_Form)
        {
            Context.Table_Id_Extension = Extension = Buffer_Read_Int16BE();
            // The version is in the middle five bits: 0xC3 gives 1.
            Version_Number = Buffer_Read_Int8() >> 1 & 0x1F;
            Section_Number = Buffer_Read_Int8();
            Last_Section_Number = Buffer_Read_Int8();
        }
        Context.Shared_State = Shared_State;
        Context.Section_Pid = Section_Pid;
        if (!From_Transport_Stream)
            Program_Stream_Map_Read();
        else if (const auto* const Table = std::ranges::find_if(Tables_Read,
                     [&](const Table_Row& Row) {
                         return Context.Table_Id >= Row.First && Context.Table_Id <= Row.Last;
                     });
            Table != std::end(Tables_Read))
            (this->*Table->Read)();
    }
    // A table with a wrong bit is worth more than none, but it is read again when it comes again.
    const std::span Section(Buffer_Data + Buffer_Cursor - Span_Header_Size, Span_Header_Size + Span_Size);
    // A CRC of zero means an intact section, which is marked as read under its extension, version
    // and number. A damaged one is counted and left unmarked. Once the count reaches the limit,
    // sections are marked without computing the CRC, so a source whose CRCs are always wrong isn't
    // parsed over and over.
    if (auto* const Pid = Shared_State && Long_Form &&
                                  (Shared_State->Damaged_Sections == Damaged_Limit || !Ts_Section_Crc(Section) ||
                                      ++Shared_State->Damaged_Sections == Damaged_Limit)
                              ? Shared_State->Pid_Find(Section_Pid)
                              : nullptr)
        if (auto* const Table = Pid->Table_Find(Context.Table_Id))
            Table->Read_Mark(Extension, Version_Number, Section_Number);
    Parse_Finish();
}

// ---- Descriptors

void File_Mpeg_Psi::Descriptors_Read(unsigned Length_Bits)
{
    // With 12 bits, 0xF006 is a loop of 6 bytes.
    Descriptors_Feed(Buffer_Read_Int16BE() & ((1U << Length_Bits) - 1));
}

// The parser keeps its own copy of Context, so Context must be complete before this call. The
// three optional IDs are cleared even for an empty loop; otherwise the next loop would be credited
// to the previous stream, program or event.
void File_Mpeg_Psi::Descriptors_Feed(size_t Size)
{
    if (Size)
    {
        File_Mpeg_Descriptors Parser(Context);
        Subparser_Open(&Parser);
        Subparser_Feed_Bytes(&Parser, Size);
    }
    Context.Elementary_Pid.reset();
    Context.Program_Number.reset();
    Context.Event_Id.reset();
}

void File_Mpeg_Psi::Descriptors_Only_Read()
{
    Descriptors_Feed(Span_Left());
}

// ---- Programs

void File_Mpeg_Psi::Pat_Read()
{
    const uint16_t transport_stream_id = Context.Table_Id_Extension;
    Shared_State->Transport_Stream_Id = transport_stream_id;
    Shared_State->Transport_Stream_Id_Known = true;
    auto* const Own = Shared_State->Pid_Find(Section_Pid);
    // The equality holds once, when the counter arrives at the limit.
    if (Own && ++Shared_State->Associations_Read == Associations_Limit)
        Own->Search_Stop(Ts_Search::Payload_Start);
    // When another transport stream comes back, its association is read again.
    if (Own)
        if (auto* const Table = Own->Table_Find(Context.Table_Id))
            std::erase_if(Table->Extensions, [&](const auto& Entry) { return Entry.first != transport_stream_id; });

    std::set<uint16_t> Listed;
    while (Span_Left())
    {
        const auto program_number = Buffer_Read_Int16BE();
        const uint16_t Pid = Buffer_Read_Int16BE() & Pid_Mask;
        // Refused programs don't get into Listed either.
        if (!Span_Is_Healthy() || !Pid || (Settings && !Settings->Filter_Accepts(program_number)))
            continue;
        if (program_number)
        {
            Program_List(program_number, Pid);
            Listed.insert(program_number);
            continue;
        }
        // The network PID: all its tables are of interest.
        auto* const Network = Shared_State->Pid_Find(Pid);
        // Table 0 is among those wanted below, so finding it means that an earlier association has
        // already set this PID up.
        if (!Network || Network->Table_Find(0))
            continue;
        Network->Sections_Open();
        // The counter is wider than a table ID because a uint8_t would wrap from 0xFF to 0 and the
        // loop would never end.
        for (unsigned Table_Id = 0; Table_Id <= 0xFF; Table_Id++)
            Network->Table_Want(static_cast<uint8_t>(Table_Id));
    }

    std::erase_if(Shared_State->Mux_Current().Programs, [&](const auto& Entry) {
        const auto& [Number, Program] = Entry;
        // A program goes when its section no longer exists, such as one from section 1 when the
        // last is now 0, or when its own section came again without it. Programs of other sections
        // stay, and so do those that no association has listed, which have no Pat_Section.
        const bool Is_Gone =
            Program.Pat_Section && (*Program.Pat_Section > Last_Section_Number ||
                                       (*Program.Pat_Section == Section_Number && !Listed.contains(Number)));
        // Must run before the entry is erased, as it needs the program's map PID.
        if (Is_Gone)
            Program_Map_Forget(Number, Program);
        return Is_Gone;
    });
}

/// Tables that change all the time would leave one map wanted after the other.
void File_Mpeg_Psi::Program_Map_Forget(uint16_t Number, const Ts_Program_Record& Program)
{
    // The map table's extensions are program numbers. Indexing without Pid_Find relies on callers
    // passing only programs with a Pat_Section: Program_List sets that together with a PID it has
    // looked up.
    if (auto* const Maps = Shared_State->Pids[Program.Pmt_Pid].Table_Find(0x02))
        Maps->Extensions.erase(Number);
}

void File_Mpeg_Psi::Program_List(uint16_t Number, uint16_t Map_Pid)
{
    auto* const Map = Shared_State->Pid_Find(Map_Pid);
    if (!Map)
        return;
    auto& Program = Shared_State->Program_Get(Number);
    if (Program.Pat_Section && Program.Pmt_Pid != Map_Pid)
    {
        // Has to come before the reset, which loses the old map PID.
        Program_Map_Forget(Number, Program);
        Program = {}; // the number now stands for another program
    }
    Program.Pat_Section = Section_Number;
    Program.Pmt_Pid = Map_Pid;

    if (Map->Payload_Kind != Ts_Payload::Sections)
        Map->Sections_Open();
    auto& Maps = Map->Table_Want(0x02);
    Maps.Accept_New_Extensions = false; // the PID may carry the maps of programs that aren't in the file
    // Creating the entry is what admits this program's map, now that new extensions are refused.
    auto& Versions = Maps.Extensions[Number];
    // Until a map has been parsed, each association clears what was marked, so the map is still
    // wanted.
    if (!Program.Pmt_Parsed)
        Versions = {};
}

void File_Mpeg_Psi::Pmt_Read()
{
    const uint16_t program_number = Context.Table_Id_Extension;
    auto& Program = Shared_State->Program_Get(program_number);
    Program.Pmt_Parsed = true;
    const uint16_t PCR_PID = Buffer_Read_Int16BE() & Pid_Mask;
    // Holds for the program's own loop only; Descriptors_Read clears it before the streams are
    // read.
    Context.Program_Number = program_number;
    Descriptors_Read();
    while (Span_Left())
        Elementary_Stream_Read(Program);
    // Streams listed before the break stay, but the PCR PID and the service tables wait for an
    // undamaged map.
    if (!Span_Is_Healthy())
        return;

    Program.Pcr_Pid = PCR_PID;
    if (auto* const Pcr = Shared_State->Pid_Find(PCR_PID))
    {
        Pcr->Is_Pcr = true;
        Pcr->Search(Ts_Search::Pcr);
    }
    Service_Tables_Open();
}

void File_Mpeg_Psi::Elementary_Stream_Read(Ts_Program_Record& Program)
{
    const auto stream_type = Buffer_Read_Int8();
    uint16_t elementary_PID = Buffer_Read_Int16BE() & Pid_Mask;
    if (Span_Is_Healthy() && elementary_PID && Shared_State->Pid_Find(elementary_PID))
    {
        Elementary_Stream_List(Program, elementary_PID, stream_type);
        const uint16_t First_View =
            stream_type == Ts_Pid_Record::Type_Mvc ? First_View_Find(elementary_PID) : uint16_t{0};
        if (auto* const First = First_View ? Shared_State->Pid_Find(First_View) : nullptr)
        {
            // The link goes both ways, so either view leads to the other. The first view is then
            // listed as AVC, and the descriptors that follow are stored with it instead of the
            // second.
            First->Linked_Pid = elementary_PID;
            Shared_State->Pids[elementary_PID].Linked_Pid = First_View;
            Elementary_Stream_List(Program, First_View, Ts_Pid_Record::Type_Avc);
            elementary_PID = First_View;
        }
    }
    // The loop is read even for a PID that wasn't listed, because the next entry starts after it.
    Context.Elementary_Pid = elementary_PID;
    Descriptors_Read();
}

void File_Mpeg_Psi::Elementary_Stream_List(Ts_Program_Record& Program, uint16_t Pid, uint8_t Stream_Type)
{
    auto& Stream = Shared_State->Pids[Pid];
    Program.Elementary_Pids.insert(Pid);
    // Maps repeat, so the program is added only once. The registration format is taken over at
    // that moment, after Pmt_Read has gone through the program's own loop.
    if (std::ranges::find(Stream.Program_Numbers, Context.Table_Id_Extension) == Stream.Program_Numbers.end())
    {
        Stream.Program_Numbers.push_back(Context.Table_Id_Extension);
        Stream.Registration_Format = Program.Registration_Format;
    }
    if (Stream.Payload_Kind != Ts_Payload::Pes)
    {
        Stream.Payload_Kind = Ts_Payload::Pes;
        Stream.Stream_Type = Stream_Type;
        Stream.Search(Ts_Search::Payload_Start);
        Stream.Search(Ts_Search::Pcr);
    }
    // When several programs share a PID, the first one to list it decides its type.
    if (Stream.Program_Numbers.front() != Context.Table_Id_Extension)
        return;
    if (!Stream.Pes_Handled)
        Stream.Stream_Type = Stream_Type;
    // Before the stream is handled the type follows the map, so this is false. Afterwards the old
    // type stays: a stream handled as 0x02 and now listed as 0x1B is marked as replaced, until a
    // map says 0x02 again.
    Stream.Is_Replaced = Stream.Stream_Type != Stream_Type;
}

/// Of the two views of a stereoscopic video, a Blu-ray disc's program map names only the second. The play list knows
/// the first too: its video has the IDs "4114 / 4113". 0 when there is none.
uint16_t File_Mpeg_Psi::First_View_Find(uint16_t Second_View) const
{
    constexpr std::u16string_view Folder = u"BDMV/STREAM/SSIF/";
    constexpr size_t Name_Size = 10;
    // The size test comes before the subtractions, which would wrap on a short name. The file name
    // must have exactly 10 characters, as 00001.ssif has.
    if (!Settings || !Settings->Bdmv_ParseTargetedFile_Read() || Input_Name.size() < Folder.size() + Name_Size ||
        !Input_Name.substr(0, Input_Name.size() - Name_Size).ends_with(Folder))
        return 0;
    const Text_String Disc = Input_Name.substr(0, Input_Name.size() - Name_Size - Folder.size());
    for (const auto& Name : Disk_Directory::Files_List(Disc + u"BDMV/PLAYLIST/*.mpls"))
    {
        // With the option off, a section parser inside the nested analysis returns 0 above instead
        // of searching the play lists again.
        const auto Playlist = Nested_Analysis::Create(*Settings, {.Bdmv_ParseTargetedFile = false});
        if (!Playlist->Analysis_Start(Name) || Playlist->Field_Count(Stream_Kind::Video) != 1)
            continue;
        Text_List Ids;
        Ids.Delimiter = u" / ";
        Ids.Text_Split(Playlist->Field_By_Name(Stream_Kind::Video, 0, u"ID"));
        // For second view 4114, the IDs "4114 / 4113" match here and give 4113 below. The first
        // play list that matches decides, even if the result is 0.
        if (Ids.Item_Read(0).UInt16_Parse() != Second_View)
            continue;
        const uint16_t First_View = Ids.size() == 2 ? Ids[1].UInt16_Parse() : uint16_t{0};
        return First_View != Second_View && First_View < Ts_Pid_Count ? First_View : uint16_t{0};
    }
    return 0;
}

/// Recordings of one program keep the list of all, so the maps of the others may never come.
void File_Mpeg_Psi::Service_Tables_Open()
{
    uint16_t Opened = 0;
    for (const auto& Table : Service_Tables)
    {
        auto* const Pid = Shared_State->Pid_Find(Table.Pid);
        // A PID that already has a use is left alone, which also makes later program maps pass
        // over what the first one opened. The comparison with Opened lets the second row of a PID
        // through after the first has changed its kind.
        if (!Pid || (Table.Pid != Opened && Pid->Payload_Kind != Ts_Payload::Unknown))
            continue;
        Opened = Table.Pid;
        Pid->Sections_Open();
        for (unsigned Table_Id = Table.First; Table_Id <= Table.Last; Table_Id++)
            Pid->Table_Want(static_cast<uint8_t>(Table_Id));
    }
}

void File_Mpeg_Psi::Program_Stream_Map_Read()
{
    Buffer_Skip_Bytes(1); // current_next_indicator, single_extension_stream_flag, program_stream_map_version
    // The lowest bit is a marker that has to be 1.
    if (!(Buffer_Read_Int8() & 1))
        Span_Mark_Broken();
    const size_t program_stream_info_length = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(program_stream_info_length);
    const size_t elementary_stream_map_length = Buffer_Read_Int16BE();
    // Limits the loop to the stated length, or to what is left if that is less.
    const Span_Narrow Map(*this, std::min(elementary_stream_map_length, Span_Left()));
    while (Span_Left())
    {
        const auto stream_type = Buffer_Read_Int8();
        const auto elementary_stream_id = Buffer_Read_Int8();
        const size_t elementary_stream_info_length = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(elementary_stream_info_length);
        auto* const Stream = Shared_State->Pid_Find(elementary_stream_id);
        // Tested after the entry's descriptors are skipped, so the type is stored only if the
        // whole entry was there.
        if (Span_Is_Healthy() && Stream)
            Stream->Stream_Type = stream_type;
    }
}
