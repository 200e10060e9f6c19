#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"

#include <cmath>
#include <ranges>
#include <utility>

namespace
{
using Value_Run = Mpeg4_Sample_Table::Value_Run;

constexpr uint32_t Samples_Enough = 300; ///< to describe a track

/// The samples of another duration than the usual one. It may be rounded to a unit of the time scale, and before to
/// 1/600 s and to a millisecond, since many movies are copies; and a piece begins and ends wherever its source was cut.
std::vector<Stts_Range> Durations_Uneven(const Mpeg4_Sample_Table::Value_Runs& Durations, uint32_t TimeScale)
{
    const double Usual = Mpeg4_Sample_Table::Value_Usual(Durations);
    const bool Is_Coarse = Usual <= 2; // a unit is a frame, or half of one
    const double Rounding = Is_Coarse ? UINT32_MAX : 1 + TimeScale * (1 / 600.0 + 1 / 1000.0);
    std::vector<Stts_Range> Ranges;
    uint64_t First = 0;
    for (const auto& [Count, Duration] : Durations)
    {
        const auto End = First + Count;
        const double Difference = std::abs(Duration - Usual);
        const bool Is_Last = Count == 1 && &Duration == &Durations.back().Value;
        if (Difference > 0 && !First)
            Ranges.push_back({First++, 1, true});
        if (Difference > 0 && First < End)
            Ranges.push_back({First, End, Difference <= Rounding || (Is_Last && Difference < Usual)});
        First = End;
    }
    return Ranges;
}
}

// ---- Media data

/// While the headers aren't complete the media data is passed over; see Saved_Position_Wanted.
void File_Mpeg4::Media_Data_Start()
{
    Format_Accept(u"QuickTime");
    Media_Met |= !Samples_From_Begin;
    if (Dv_Sought)
        return;
    if (!Samples_Known())
    {
        Span_Stack_Save();
        Span_Skip();
        return;
    }

    Samples_Map();
    if (!Sample_Map.Next())
        Span_Skip();
    else if (Sample_Map.Lowest_Offset() < Span_Position())
        Parse_Jump(Sample_Map.Lowest_Offset());
}

/// At the end of the file: whether to go through it again, because samples were passed over, or because the size of the
/// media data led past the movie header.
bool File_Mpeg4::Saved_Position_Wanted()
{
    bool Is_Wanted = Tracks.empty() && !std::exchange(Movie_Sought, true);
    if (Is_Wanted)
        Span_Stack_Save(); // to come back for the samples
    else
    {
        Dv_Guess();
        Dv_Sought |= !Samples_Mapped && Dv_Is_Untold();
        if (std::exchange(Fragments_Awaited, false))
            Fragments_Describe();
        Fragments_Read = true;
        Is_Wanted = !Samples_Mapped && (Dv_Sought || std::ranges::any_of(Tracks, [](const auto& Track) {
            return Track.second.Parser && Track.second.File_Name.empty();
        }));
        Samples_From_Begin = Is_Wanted && (Dv_Sought || Header_Damaged || !Media_Met);
    }
    if (Is_Wanted)
        Parse_Jump(0);
    return Is_Wanted;
}

/// Videos of a codec that has no parser, but frames as large as those of DV, get its parser until their first sample
/// was seen.
void File_Mpeg4::Dv_Guess()
{
    for (auto& [Id, Track] : Tracks)
    {
        const auto& Sizes = Track.Samples.Sizes;
        const auto First = std::ranges::find_if(Sizes, [](const Value_Run& Run) { return Run.Value; });
        if (Track.Parser || Track.Stream.Kind != Stream_Kind::Video || First == Sizes.end() ||
            !Is_Dv_Frame_Size(First->Value))
            continue;
        Track_Id = Id;
        Track_Parser_Set(std::make_unique<File_DvDif>());
        Track.Is_Dv_Guessed = true;
    }
}

/// True for the first track of DV.
bool File_Mpeg4::Track_Data_Begin(const Track_Record& Track, bool Is_Listed)
{
    const auto Place = [](const Track_Record& Other) { return Other.Is_Dv_Guessed ? Stream_None : Other.Stream.Pos; };
    return Dv_Track_Begin(Track.Parser.get(), std::views::values(Tracks), Place, Is_Listed);
}

/// Of the atom. The tables tell better than a size that may never have been written.
uint64_t File_Mpeg4::Media_Length(uint64_t Begin, uint64_t Length)
{
    Samples_Map(Length > Unknown - Begin ? Unknown : Begin + Length);
    // GStreamer can bring the movie header up to date from time to time, and write that size last: one that was killed
    // had gone on behind the samples listed. Half a frame shows it, since the sound is counted too long.
    const auto Known_End = std::max(Listed_End, Headers_End);
    if (Length == Unknown && Listed_End && Input_Size - std::min(Input_Size, Known_End) > DvDif_Frame_Smallest / 2)
        Completeness.Part_Lose();
    const auto End = Sample_Map.Highest_End();
    return Dv_Sought || !End || End <= Begin || End - Begin > Length ? Unknown : Length;
}

/// Once all headers were read: the tables of the tracks become the map of the samples to read. Media_End is where the
/// media data ends by its own size.
void File_Mpeg4::Samples_Map(uint64_t Media_End)
{
    if (std::exchange(Samples_Mapped, true))
        return;
    Dv_Guess();
    if (Dv_Sought |= Dv_Is_Untold(); Dv_Sought)
        return;
    for (auto& [Id, Track] : Tracks)
    {
        if (!Track.File_Name.empty())
            continue;
        auto Table = std::exchange(Track.Samples, {});
        Track_Id = Id;
        const auto Sizes = Mpeg4_Sample_Table::Range_Of(Table.Sizes);
        if (Sizes.Largest && std::ranges::count(Table.Chunk_Offsets, 0))
            Completeness.Part_Lose(); // zeros took the places of some samples
        const bool Are_Bytes = Sizes.Largest > 1 || Pcm_Factor_Find(Sizes.Total) == 1;
        Listed_End = std::max(Listed_End, Mpeg4_Sample_Map::Last_End(Table, Are_Bytes, Media_End));
        if (!Are_Bytes && Sizes.Largest)
            Listed_End = std::max(Listed_End, Input_Size); // the media data may end there
        if (!Track.Parser)
            continue;
        auto* Dv = dynamic_cast<File_DvDif*>(Track.Parser.get());
        if (Dv)
        {
            Dv->Stts_Ranges = Durations_Uneven(Table.Durations, Track.TimeScale);
            if (Track.TimeScale)
                Dv->Sample_Steps_Set(Sample_Steps_Of(Table.Durations, 1.0 / Track.TimeScale));
            Track.Times = {std::exchange(Table.Durations, {}), Track.TimeScale};
            for (const auto& [Count, Size] : Table.Sizes)
            {
                Track.Samples_Count += Count;
                Track.Samples_Empty = Size < DvDif_System::Block_Size ? Track.Samples_Empty + Count : 0;
            }
        }
        if (Library_Settings::Get().ParseSpeed_Read() < 1 && !Track.Parser->Is_All_Wanted())
            Table.Samples_Limit(Samples_Enough);
        Sample_Map.Track_Add(Id, std::move(Table), Dv ? DvDif_System::Block_Size : 1);
    }
    Sample_Map.Begin(Input_Size);
    Listed_End = std::max(Listed_End, Sample_Map.Highest_End());
    Completeness.Reach_Tell(Listed_End);
}

/// Samples without data at the end of a track are frames that were dropped, unless the file ends before them.
void File_Mpeg4::Tape_Conclude(Track_Record& Track)
{
    const bool Is_Timed = Track.Times.Are_Known() && Track.Samples_Count;
    const double Last_Begin = Is_Timed ? Track.Times.Seconds_At(Track.Samples_Count - 1) : 0;
    if (Is_Timed && Track.Samples_Empty && Track.Samples_Passed + Track.Samples_Empty >= Track.Samples_Count)
        Track.Parser->Samples_End(Track.Times.Seconds_At(Track.Samples_Count), Track.Parser->Frame_Seconds());
    Track.Parser->Parse_Finish();
    Dv_Length_Set(*this, Track.Stream.Pos, Track.Parser.get(), Last_Begin);
}

/// Within the media data an element is a sample, or what lies between two of them.
void File_Mpeg4::Sample_Header_Read()
{
    const auto Position = Span_Position();
    while (Sample_Map.Next() && Sample_Map.Next()->Offset < Position)
        Sample_Map.Advance(); // too large to be kept, or out of reach
    const auto* Next = Sample_Map.Next();
    const bool Is_Sample = Next && Next->Offset == Position;
    Span_Code_Set(Is_Sample ? Next->Track : Sample_Gap);
    Span_Length_Set(Is_Sample ? Next->Size : Next ? Next->Offset - Position : Unknown);
}

void File_Mpeg4::Sample_Read()
{
    const auto [Offset, Size, Id, Number] = *Sample_Map.Next();
    Sample_Map.Advance();
    Demux_Send(Buffer_Data + Buffer_Cursor, Span_Left());
    auto& Track = Tracks[Id];
    if (std::exchange(Track.Is_Dv_Guessed, false) &&
        !Is_Dv_Frame({Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left()}, Size))
        Track.Parser.reset();
    Track_Data_Begin(Track);
    if (Track.Parser)
        Track.Parser->Sample_Begin(
            Number, Track.Times.Are_Known() ? std::optional(Track.Times.Seconds_At(Number)) : std::nullopt);
    Track.Samples_Passed = Number + 1;
    Subparser_Feed_Rest(Track.Parser.get());
    if (!Track.Parser || Track.Parser->Is_Finished())
        Sample_Map.Track_Drop(Id);

    const auto* Next = Sample_Map.Next();
    if (Next && Next->Offset < Span_Position())
        Parse_Jump(Next->Offset);
}

// ---- Movie fragments, which add samples to the tables of the tracks

void File_Mpeg4::Track_Extends_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    const auto Id = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4); // sample description
    const auto Duration = Buffer_Read_Int32BE();
    const auto Size = Buffer_Read_Int32BE();
    if (Span_Is_Healthy())
        Track_Defaults[Id] = {Duration, Size};
}

void File_Mpeg4::Fragment_Start()
{
    if (Fragments_Read)
        return Span_Skip();   // the second time
    Fragments_Awaited = true; // also where the movie header doesn't announce them
    Fragment_Offset = Fragment_Data_End = Span_Position() - Span_Header_Size;
}

void File_Mpeg4::Fragment_Track_Read()
{
    Buffer_Skip_Bytes(1); // version
    const auto Flags = Buffer_Read_Int24BE();
    const auto Id = Buffer_Read_Int32BE();
    auto Defaults = Track_Defaults[Id];
    auto Base = Flags & 0x020000 ? Fragment_Offset : Fragment_Data_End;
    if (Flags & 0x01)
        Base = Buffer_Read_Int64BE();
    if (Flags & 0x02)
        Buffer_Skip_Bytes(4); // sample description
    if (Flags & 0x08)
        Defaults.Duration = Buffer_Read_Int32BE();
    if (Flags & 0x10)
        Defaults.Size = Buffer_Read_Int32BE();

    const auto Track = Tracks.find(Id);
    Fragment_Track = Span_Is_Healthy() && Track != Tracks.end() ? &Track->second : nullptr;
    Fragment_Base = Fragment_Data_End = Base;
    Fragment_Defaults = Defaults;
}

/// When the first sample of the fragment is due.
void File_Mpeg4::Fragment_Time_Read()
{
    const bool Is_Long = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3); // flags
    const uint64_t Time = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
    if (Span_Is_Healthy() && Fragment_Track)
        Fragment_Track->Samples.Duration_Check(Time);
}

void File_Mpeg4::Fragment_Run_Read()
{
    Buffer_Skip_Bytes(1); // version
    const auto Flags = Buffer_Read_Int24BE();
    auto Count = Buffer_Read_Int32BE();
    auto Offset = Fragment_Data_End;
    if (Flags & 0x01)
        Offset = Fragment_Base + static_cast<uint64_t>(static_cast<int32_t>(Buffer_Read_Int32BE()));
    if (Flags & 0x04)
        Buffer_Skip_Bytes(4); // flags of the first sample
    if (!Span_Is_Healthy() || !Fragment_Track || !Count || !Table_Entries_Take(1))
        return;

    const bool Has_Durations = Flags & 0x100;
    const bool Has_Sizes = Flags & 0x200;
    const size_t Rest_Size = (Flags & 0x400 ? 4 : 0) + (Flags & 0x800 ? 4 : 0); // flags, composition time
    const size_t Entry_Size = 4 * Has_Durations + 4 * Has_Sizes + Rest_Size;
    auto& Table = Fragment_Track->Samples;
    uint64_t Size = 0;
    const auto Samples_Add = [&](uint32_t Samples, uint32_t Sample_Duration, uint32_t Sample_Size) {
        Mpeg4_Sample_Table::Value_Add(Table.Durations, Samples, Sample_Duration);
        Mpeg4_Sample_Table::Value_Add(Table.Sizes, Samples, Sample_Size);
        Size += uint64_t{Samples} * Sample_Size;
    };
    if (Entry_Size)
        Count = Table_Entries_Take(std::min<uint64_t>(Count, Span_Left() / Entry_Size));
    else
        Samples_Add(Count, Fragment_Defaults.Duration, Fragment_Defaults.Size);
    for (uint32_t Index = 0; Entry_Size && Index < Count; Index++)
    {
        const auto Duration = Has_Durations ? Buffer_Read_Int32BE() : Fragment_Defaults.Duration;
        Samples_Add(1, Duration, Has_Sizes ? Buffer_Read_Int32BE() : Fragment_Defaults.Size);
        Buffer_Skip_Bytes(Rest_Size);
    }

    Table.Chunk_Offsets.push_back(Offset);
    if (Table.Chunk_Runs.empty() || Table.Chunk_Runs.back().Samples != Count)
        Table.Chunk_Runs.push_back({static_cast<uint32_t>(Table.Chunk_Offsets.size()), Count});
    Fragment_Data_End = Offset + Size;
}

/// The size of the atoms that have another purpose than to hold samples, and of the headers of the others.
void File_Mpeg4::Headers_Count(uint64_t Code, uint64_t Length)
{
    constexpr Element_Code Of_Fragments[] = {"mdat", "moof"};
    constexpr Element_Code Known[] = {"emsg", "free", "ftyp", "meta", "mfra", "moof", "moov", "pdin", "pnot", "prft",
        "sidx", "skip", "ssix", "styp", "udta", "uuid", "wide"};
    const auto Begin = Span_Position() - Span_Offset;
    const bool Is_Cut = Length > Input_Size - std::min(Input_Size, Begin);
    const bool Is_Known = std::ranges::count(Known, Code, &Element_Code::Value);
    if (Begin >= Atoms_Told && (Is_Known || (Code == Element_Code("mdat").Value && !Samples_Known())))
    {
        Completeness.Element_Begin(1, Begin, Length);
        Atoms_Told = Begin + 1;
    }
    if (Is_Cut && Length != Unknown && Fragment_Offset && std::ranges::count(Of_Fragments, Code, &Element_Code::Value))
        Header_Damaged = true; // or else it is the end of the file that is missing
    if (Begin < Headers_End || Is_Cut)
        return;
    if (Is_Known)
        Headers_Size += Length;
    else if (Code == Element_Code("mdat").Value)
        Headers_Size += Span_Offset;
    Headers_End = Begin + Length;
}

/// Bytes of the file that no track knows. In a movie that was written fragment by fragment they are those of fragments
/// whose header is damaged.
uint64_t File_Mpeg4::Media_Unlisted() const
{
    auto Unlisted = Input_Size - std::min(Input_Size, Headers_Size);
    for (const auto& [Id, Track] : Tracks)
        if (const auto Size = Mpeg4_Sample_Table::Range_Of(Track.Samples.Sizes).Total; Size <= Input_Size)
            Unlisted -= std::min(Unlisted, Size);
    return Unlisted;
}

/// The header of a fragmented movie knows neither how long it is nor how large.
void File_Mpeg4::Fragments_Describe()
{
    const auto Unlisted = Media_Unlisted();
    for (const auto& [Id, Track] : Tracks)
    {
        Track_Id = Id;
        if (!Dv_Sought && dynamic_cast<const File_DvDif*>(Track.Parser.get()))
        {
            const auto Sizes = Mpeg4_Sample_Table::Range_Of(Track.Samples.Sizes);
            // Damage takes a little of a frame for a header, or the other way round.
            const auto Frame_Size = std::max<uint64_t>(Sizes.Largest, DvDif_Frame_Smallest);
            Frame_Count_Raise(Stream_Current().Pos, Sizes.Count + (Unlisted + Frame_Size / 4) / Frame_Size);
        }
        if (Track.Samples.Durations.empty() || Track.Stream.Kind == Stream_Kind::None)
            continue;
        Media_TimeScale = Track.TimeScale;
        Media_Duration_Set(Track.Samples.Duration_Total());
        if (Track.Stream.Kind == Stream_Kind::Video)
            Sample_Durations_Describe(Track.Samples.Durations);
        Sample_Sizes_Describe(Track.Samples.Sizes);
    }
}
