#include "KeruloLib/Driver/Kerulo_Internal.h"

#include "KeruloLib/Driver/File__MultipleParsing.h"
#include "KeruloLib/Driver/Parser_Registry.h"
#include "KeruloLib/Framework/Known_Signatures.h"
#include "KeruloLib/Settings/Event.h"
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Path_Text.h"

#include <algorithm>
#include <array>
#include <span>

namespace
{
constexpr auto Unknown = File__Base::Unknown;

/// The parser that the table of formats names for the file's extension; empty when there is none.
Text_String Parser_By_Extension(const Text_String& Name)
{
    constexpr size_t Parser_Column = 4;
    constexpr size_t Extensions_Column = 6;

    const auto Extension = Path_Extension_Copy(Name).Case_Lower();
    for (const auto& [Format, Cells] : Library_Settings::Get().Format_Table())
    {
        const auto& Extensions = Cells.Item_Read(Extensions_Column);
        if (Extensions == Extension || Extensions.find(Extension + u' ') != Extensions.npos ||
            Extensions.find(u' ' + Extension) != Extensions.npos)
            return Cells.Item_Read(Parser_Column);
    }
    return {};
}

/// Lost sectors of flash memory read as 0xFF, others as zeros. The parsers know how a file goes on behind zeros.
void Beginning_Clear(std::span<uint8_t> Bytes)
{
    const auto End = std::ranges::find_if(Bytes, [](uint8_t Byte) { return Byte != 0xFF; });
    const auto Blank = static_cast<size_t>(End - Bytes.begin());
    std::ranges::fill(Bytes.first(Blank / Lost_Sector_Size * Lost_Sector_Size), 0);
}

/// Whether nothing is left of the sector where a file of that name says what it is.
bool Beginning_Is_Lost(Disk_File& File, const Text_String& Name)
{
    std::array<uint8_t, Lost_Sector_Size> Sector;
    if (Parser_By_Extension(Name).empty() || !File.Position_Move(0) ||
        File.Bytes_Read_On(Sector.data(), Sector.size()) != Sector.size())
        return false;
    Beginning_Clear(Sector);
    return Zeros_Count(Sector) == Sector.size();
}
}

/// False when the file could not be read; it then has a General stream with its name only.
bool Kerulo_Internal::File_Analyse(const Text_String& Name)
{
    if (Disk_Directory::Path_Is_Directory(Name) && Folder_Analyse(Name))
        return true;
    Disk_File File(Name);
    File_Start_Send(File.Byte_Size());
    File_Open_Send(Name);
    if (!File.Is_Open())
    {
        Unreadable_Describe(Name);
        return false;
    }
    return (Parser_Create(Parser_By_Extension(Name)) && File_Feed(File, Name)) || Parser_Detect(File, Name);
}

void Kerulo_Internal::Unreadable_Describe(const Text_String& Name)
{
    Parser_Create(u"Unknown");
    Buffer_Begin(Unknown, Name);
    Parser->Completeness.Part_Lose();
    Buffer_End();
}

/// Of a file whose analysis failed in its middle nothing is kept, and the host hears of it anew.
void Kerulo_Internal::Analysis_Abandon(const Text_String& Name)
{
    {
        const Section_Lock_Scope Scope(Instance_Lock);
        Parser.reset();
        Streams.Clear();
    }
    File_Start_Send(0);
    Unreadable_Describe(Name);
}

/// A folder that stands for a disc: the parser reads its files.
bool Kerulo_Internal::Folder_Analyse(const Text_String& Name)
{
    if (!Name.ends_with(u"/BDMV") || !Parser_Create(u"Bdmv"))
        return false;
    File_Start_Send(0);
    File_Open_Send(Name);
    Buffer_Begin(0, Name);
    Buffer_Feed(nullptr, 0);
    return Buffer_End();
}

void Kerulo_Internal::File_Start_Send(uint64_t Size) const
{
    Event_File_Start Event;
    Event.File_Index = Settings.File_Index_Read();
    Event.File_Size = Size;
    Settings.Event_Send(&Event, sizeof(Event));
}

/// Tries every format in turn.
bool Kerulo_Internal::Parser_Detect(Disk_File& File, const Text_String& Name)
{
    for (const auto& Row : Parser_Rows_Tried())
    {
        if (Stop_Is_Wanted())
            return false;
        {
            const Section_Lock_Scope Scope(Instance_Lock);
            Parser = Row.Make();
        }
        if (File_Feed(File, Name))
            return true;
    }
    return false;
}

/// Reads the file from its start for the current parser, which decides where to go on and when it knows enough.
bool Kerulo_Internal::File_Feed(Disk_File& File, const Text_String& Name)
{
    constexpr size_t Block_Size = 0x1E000;     ///< a multiple of a DIF block and of a page: nothing of raw DV is copied
    constexpr uint64_t Read_Through = 0x20000; ///< a shorter way ahead is read, which is faster than seeking

    if (!File.Position_Move(0))
        return false;
    uint64_t Position = 0;
    const uint64_t Size = File.Byte_Size();
    const bool Filled_Is_Enough = Settings.StopAfterFilled_Read();
    // A file that is copied is still repositioned: the samples of a movie may lie before its header.
    const bool Is_Copied = Settings.Duplicate_Count() > 0;
    const auto Block = std::make_unique_for_overwrite<uint8_t[]>(Block_Size);

    auto Parsed = Buffer_Begin(Size, Name);
    while (!Parsed.Finished && !(Filled_Is_Enough && Parsed.Filled) && !Stop_Is_Wanted())
    {
        const uint64_t Target = Parsed.Jump_Target;
        if (Target != Unknown)
        {
            if (Target >= Size)
                break;
            if (Target <= Position || Target - Position >= Read_Through)
            {
                if (!File.Position_Move(Target))
                    break;
                Position = Target;
                Parser_Move(Position);
            }
        }

        const size_t Count = File.Bytes_Read_On(Block.get(), Block_Size);
        if (!Count)
        {
            if (Position < Size)
                Parsed = Buffer_End_Early(Size);
            if (Position >= Size || Parsed.Jump_Target == Unknown)
                break;
            continue;
        }
        if (!Position)
            Beginning_Clear({Block.get(), Count});
        Position += Count;
        Parsed = Parser_Feed(Block.get(), Count, Is_Copied || Settings.IsSeekable_Read());
    }
    if (!Size)
        Parsed = Buffer_Feed(nullptr, 0);

    if (!Parsed.Accepted)
        return false;
    if (Filled_Is_Enough && Parsed.Filled && !Parsed.Finished)
        Parser->Completeness.Rest_Ignore();
    const bool Is_Known = Position > 0; // only the parser of unknown files takes none of their bytes
    if (File.Is_Damaged() || (!Is_Known && Beginning_Is_Lost(File, Name)))
        Parser->Completeness.Part_Lose();
    return Buffer_End();
}

/// Nothing more can be read, but the parser may have left something before this place.
Kerulo_Internal::Parse_State Kerulo_Internal::Buffer_End_Early(uint64_t Size)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    Parser->Input_Reset();
    Parser->Parse_Jump(Size);
    return Parse_State_Read();
}

bool Kerulo_Internal::Parser_Create(std::u16string_view Name)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    Parser = Parser_Make(Name);
    return Parser != nullptr;
}

Kerulo_Internal::Parse_State Kerulo_Internal::Parse_State_Read() const
{
    if (!Parser)
        return {};
    return {Parser->Is_Accepted(), Parser->Is_Filled(), Parser->Is_Finished(), Parser->Jump_Target};
}

/// The next buffer comes from that offset.
void Kerulo_Internal::Parser_Move(uint64_t Offset)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    Parser->Buffer_Origin = Offset;
    if (Parser->Jump_Target < Offset)
        Parser->Jump_Target = Unknown;
    if (!Parser->Is_Accepted())
        return;
    Event_File_Jump Event;
    Event.Offset = Offset;
    Settings.Event_Send(&Event, sizeof(Event));
}

Kerulo_Internal::Parse_State Kerulo_Internal::Buffer_Begin(uint64_t Size, const Text_String& Name)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    if (Parser || Parser_Create(Settings.ForceParser_Read()))
    {
        Parser->Stream_Tables_Attach(&Settings, &Streams);
        if (!Name.empty())
            Parser->Input_Name = Name;
        Parser->Input_Open(Size);
    }
    return Parse_State_Read();
}

void Kerulo_Internal::Buffer_Begin_At(uint64_t Size, uint64_t Offset)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    if (!Parser)
    {
        if (const auto Forced = Settings.ForceParser_Read(); Forced.empty())
            Parser = std::make_unique<File__MultipleParsing>();
        else if (!Parser_Create(Forced))
            return;
        File_Start_Send(Size);
        Buffer_Begin(Size, {});
    }
    if (Offset != Unknown)
        Parser_Move(Offset);
}

Kerulo_Internal::Parse_State Kerulo_Internal::Buffer_Feed(const uint8_t* Data, size_t Size)
{
    return Parser_Feed(Data, Size, Settings.IsSeekable_Read());
}

Kerulo_Internal::Parse_State Kerulo_Internal::Parser_Feed(const uint8_t* Data, size_t Size, bool May_Jump)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    if (!Parser)
        return {};
    Parser->Input_Feed(Data, Size);
    Trials_Winner_Take();

    const bool Jump_Refused = Parser->Jump_Target != Unknown && !May_Jump;
    if (Jump_Refused)
    {
        // A source that can't be repositioned is described as far as the parser came. It passes over the bytes up to a
        // place ahead, and would take those in between for elements if it didn't.
        if (Parser->Is_Accepted())
            Parser->Streams_Fill();
        if (Parser->Jump_Target < Parser->Buffer_Origin)
            Parser->Jump_Target = Unknown;
    }
    auto State = Parse_State_Read();
    if (Jump_Refused)
        State.Jump_Target = Unknown;
    return State;
}

/// When the format is found, its parser goes on alone.
void Kerulo_Internal::Trials_Winner_Take()
{
    if (auto* const Trials = dynamic_cast<File__MultipleParsing*>(Parser.get()))
        if (auto Winner = Trials->Winner_Take())
            Parser = std::move(Winner);
}

bool Kerulo_Internal::Buffer_End()
{
    const Section_Lock_Scope Scope(Instance_Lock);
    if (!Parser)
        return false;
    if (auto* const Trials = dynamic_cast<File__MultipleParsing*>(Parser.get()))
    {
        Trials->Candidates_Drop();
        Trials_Winner_Take();
    }
    Parser->Input_Close();
    if (!Settings.IsSub_Read() && !Settings.KeepInfo_Read())
        Parser.reset();
    return true;
}
