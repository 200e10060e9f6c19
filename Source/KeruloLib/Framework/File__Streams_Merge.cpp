/*
 * Brings streams found by another analysis into this one. A subparser's stream is merged field by
 * field into a place here and emptied on the way, after which the container's picture values are
 * put back over the stream's. The results of a nested analysis are imported instead, either whole,
 * position by position, or one stream into a chosen place. In both ways a field of the library
 * goes by its index and an additional one by its name, together with its flags.
 */
#include "KeruloLib/Framework/File__Streams.h"
#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>
#include <cmath>

namespace
{
/// The fields before this one number and name the stream: each analysis has its own.
constexpr auto Described_First = static_cast<size_t>(General_Inform);

// A container's 1.778 and a stream's 1.777 differ by 0.001, so the stream's value stays; 1.778 and
// 1.760 differ by 0.018, so both are kept. Rows without a rounding hold 0, which no difference is
// below.
constexpr double Ratio_Rounding = 0.0025;

/// What the container says of the picture wins; what the stream says is kept beside it. Ratios that only rounding tells
/// apart are the stream's.
constexpr struct
{
    Field_Ref Field;
    Field_Ref Original;
    double Rounding = 0;
} Container_Fields[] = {
    {Video_Width, Video_Width_Original},
    {Video_Height, Video_Height_Original},
    {Video_PixelAspectRatio, Video_PixelAspectRatio_Original, Ratio_Rounding},
    {Video_DisplayAspectRatio, Video_DisplayAspectRatio_Original, Ratio_Rounding},
    {Video_FrameRate, Video_FrameRate_Original},
    {Video_FrameRate_Mode, Video_FrameRate_Mode_Original},
};
using Container_Values = std::array<Text_String, std::size(Container_Fields)>;
}

/// Fields of the General stream that belong to this file, whatever another one says: its name, format, size and
/// dates, and the counts and lists of its streams.
bool File__Streams::File_Owns(Field_Ref Field)
{
    // Both ends belong to a range. The ranges rest on the order of General_Field: a field inserted
    // between two ends becomes the file's own and is no longer imported by Stream_Import_All.
    constexpr std::pair<General_Field, General_Field> Ranges[] = {
        {General_GeneralCount, General_Menu_Language_List},
        {General_CompleteName, General_Format_Info},
        {General_Format_Extensions, General_Format_Extensions},
        {General_Codec, General_Codec_String},
        {General_Codec_Extensions, General_Codec_Extensions},
        {General_FileSize, General_FileSize_String4},
        {General_File_Created_Date, General_File_Modified_Date_Local},
    };
    return Field.Kind == Stream_Kind::General &&
           std::any_of(std::begin(Ranges), std::end(Ranges), [Field](const auto& Range) {
               return Field.Index >= static_cast<size_t>(Range.first) &&
                      Field.Index <= static_cast<size_t>(Range.second);
           });
}

bool File__Streams::Subparser_Stream_Merge(
    File__Streams* Child, Stream_Place Place, size_t Child_Pos, Field_Write Write)
{
    const auto [Kind, Pos] = Place;
    if (!Accepted || !Child || !Child->Stream_Exists({Kind, Child_Pos}) || !Place)
        return false;
    Completeness.Track_Join(Child->Completeness);
    // A place further on than the last stream is reached by creating the streams before it too.
    while (!Stream_Exists(Place))
        if (!Stream_Create(Kind))
            return false;

    if (Kind == Stream_Kind::Video)
        for (const Field_Ref Size : {Field_Ref(Video_Width), Field_Ref(Video_Height)})
            if (Stream_Field_Get(Pos, Size) == u"0") // the container doesn't know
                Stream_Field_Erase(Pos, Size);

    const auto Values_Read = [&] {
        Container_Values Values;
        if (Kind == Stream_Kind::Video)
            for (size_t Index = 0; Index < Values.size(); ++Index)
                Values[Index] = Stream_Field_Get(Pos, Container_Fields[Index].Field);
        return Values;
    };
    // Copies, taken before the merge overwrites these fields. For other kinds than video they stay
    // empty, and the comparison below then passes over them.
    const auto Known = Values_Read();
    const auto Count = Child->Stream_Count_Query(Kind, Child_Pos);
    for (size_t Index = Described_First; Index < Count; ++Index)
        Subparser_Field_Merge(*Child, Child_Pos, {Kind, Index}, Pos, Write);
    // The child's stream gives its values away, so a later merge from it finds only what was set
    // since. Going backwards, an erase that closed the gap would move only fields already visited.
    for (size_t Index = Count; Index-- > Described_First;)
        if (!Child->Stream_Field_Query(Kind, Child_Pos, Index, Field_Info::Value).empty())
            Child->Stream_Field_Erase(Child_Pos, {Kind, Index});

    // Read in full before the first value is put back, so that whatever those sets change in other
    // fields doesn't enter the comparison.
    const auto Merged = Values_Read();
    for (size_t Index = 0; Index < Known.size(); ++Index)
    {
        const auto& Row = Container_Fields[Index];
        const double Difference = std::abs(Known[Index].Float64_Parse() - Merged[Index].Float64_Parse());
        if (Known[Index].empty() || Known[Index] == Merged[Index] || Difference < Row.Rounding)
            continue;
        // A container width of 1920 over a stream width of 1440 ends as 1920 in the field and 1440
        // in its original.
        Stream_Field_Set(Pos, Row.Original, Merged[Index], Field_Write::Replace);
        Stream_Field_Set(Pos, Row.Field, Known[Index], Field_Write::Replace);
    }
    Field_Count_Update(Place);
    return true;
}

void File__Streams::Subparser_Field_Merge(
    const File__Streams& Child, size_t Child_Pos, Field_Ref Field, size_t Pos, Field_Write Write)
{
    const auto Value = Child.Stream_Field_Query(Field.Kind, Child_Pos, Field.Index, Field_Info::Value);
    if (Value.empty())
        return;
    if (Field.Index < Library_Settings::Field_Count(Field.Kind))
    {
        // The stream itself goes by its timecodes, or by what its parser was given of it.
        const bool Is_Duration =
            Field.Kind != Stream_Kind::General && Field == Generic_Field_Index(Field.Kind, Generic_Field::Duration);
        // A duration already known here stays even when replacing, except in the General stream.
        // Other fields are overwritten when replacing, and otherwise filled only if empty.
        if ((Write == Field_Write::Replace && !Is_Duration) || Stream_Field_Get(Pos, Field).empty())
            Stream_Field_Set(Pos, Field, Value, Field_Write::Replace);
        return;
    }

    // Additional fields stand in the order in which they were added, so the same index may mean
    // another field here; the name finds the right one.
    const auto Name = Child.Stream_Field_Query(Field.Kind, Child_Pos, Field.Index, Field_Info::Name);
    if (Write == Field_Write::Append && !Stream_Field_Get_Named({Field.Kind, Pos}, Name).empty())
        return;
    Stream_Field_Set_Named({Field.Kind, Pos}, Name, Value, Field_Write::Replace);
    Stream_Field_Flags_Set(
        {Field.Kind, Pos}, Name, Child.Stream_Field_Query(Field.Kind, Child_Pos, Field.Index, Field_Info::Flags));
}

Stream_Place File__Streams::Subparser_Streams_Merge(File__Streams* Child)
{
    Stream_Place Last;
    if (!Child)
        return Last;
    // Begins after General: the child's general fields aren't merged here. Each child stream gets
    // a new stream, and if that can't be created, the merge refuses the empty place and Last stays
    // as it was.
    for (auto Kind = Index_Of(Stream_Kind::Video); Kind < Stream_Kind_Count; ++Kind)
    {
        const auto Count = Child->Stream_Count_Query(Stream_Kind(Kind));
        for (size_t Child_Pos = 0; Child_Pos < Count; ++Child_Pos)
            if (const auto Place = Stream_Create(Stream_Kind(Kind)); Subparser_Stream_Merge(Child, Place, Child_Pos))
                Last = Place;
    }
    return Last;
}

size_t File__Streams::Stream_Import_All(Nested_Analysis& Other)
{
    size_t Result = 0;
    for (size_t Index = 0; Index < Stream_Kind_Count; ++Index)
    {
        const auto Kind = Stream_Kind(Index);
        const auto Count = Other.Field_Count(Kind);
        for (size_t Pos = 0; Pos < Count; ++Pos)
        {
            // Positions rise from 0, so at most one stream is missing at a time. On failure the
            // result is 0, though streams imported before that stay.
            if (!Stream_Exists({Kind, Pos}) && !Stream_Create(Kind))
                return 0;
            const auto Fields = Other.Field_Count(Kind, Pos);
            for (size_t Field = Described_First; Field < Fields; ++Field)
                if (!File_Owns({Kind, Field}))
                    Stream_Field_Import(Other, Pos, {Kind, Field}, Pos);
        }
        Result += Count;
    }
    return Result;
}

void File__Streams::Stream_Import_One(Nested_Analysis& Other, Stream_Place Place, size_t Other_Pos)
{
    const auto [Kind, Pos] = Place;
    const auto Fields = Other.Field_Count(Kind, Other_Pos);
    // Unlike in Stream_Import_All, empty values are skipped, so what is known here survives where
    // the other file says nothing.
    for (size_t Field = Described_First; Field < Fields; ++Field)
        if (!Other.Field_By_Index(Kind, Other_Pos, Field).empty())
            Stream_Field_Import(Other, Other_Pos, {Kind, Field}, Pos);
    // What couldn't be read of the other file is missing here.
    if (!Other.Field_By_Name(Stream_Kind::General, 0, Finding.Read_Failure).empty())
        Completeness.Part_Lose();
}

void File__Streams::Stream_Field_Import(Nested_Analysis& Other, size_t Other_Pos, Field_Ref Field, size_t Pos)
{
    const auto Value = Other.Field_By_Index(Field.Kind, Other_Pos, Field.Index);
    if (Field.Index >= Library_Settings::Field_Count(Field.Kind))
    {
        const auto Name = Other.Field_By_Index(Field.Kind, Other_Pos, Field.Index, Field_Info::Name);
        Stream_Field_Set_Named({Field.Kind, Pos}, Name, Value, Field_Write::Replace);
        Stream_Field_Flags_Set(
            {Field.Kind, Pos}, Name, Other.Field_By_Index(Field.Kind, Other_Pos, Field.Index, Field_Info::Flags));
    }
    else if (!Value.empty() || !Stream_Field_Get(Pos, Field).empty())
        Stream_Field_Set(Pos, Field, Value, Field_Write::Replace);
}
