#pragma once

#include "KeruloLib/Framework/File_Completeness.h"
#include "KeruloLib/Framework/File__Base.h"

class Nested_Analysis;

/// Keeps the streams that a parser finds, and their fields. Setting a field completes those that follow from it: the
/// texts for people, the lists of the General stream, names and descriptions from the tables.
class File__Streams : public File__Base
{
public:
    bool Is_Accepted() const { return Accepted; }

    bool Is_Subparser = false; ///< fed by another parser, which completes what is found; Subparser_Open sets it

    File_Completeness Completeness; ///< told when the parser closes

    // ---- Streams and fields. Nothing is stored before the parser has accepted.

    /// Without a position when it is refused.
    Stream_Place Stream_Create(Stream_Kind Kind);

    static constexpr size_t Appended_Limit = 4096; ///< nothing is appended to a value with more characters
    /// Sets a field of the last stream of its kind: for parsers with a single one, and for one just created. A field of
    /// a stream that doesn't exist yet waits for the next stream created, whatever its kind.
    void Stream_Field_Set(Field_Ref Field, const Field_Value& Value, Field_Write Write = Field_Write::Append);
    void Stream_Field_Set(
        size_t Pos, Field_Ref Field, const Field_Value& Value, Field_Write Write = Field_Write::Append);
    void Stream_Field_Set(
        Stream_Place Place, Generic_Field Field, const Field_Value& Value, Field_Write Write = Field_Write::Append);
    /// By name: a standard field, or else an extra field of the stream.
    void Stream_Field_Set_Named(Stream_Place Place, std::u16string_view Name, const Field_Value& Value,
        Field_Write Write = Field_Write::Append);
    /// By a name that the file itself gives. Only a stream that exists takes it, and no field that tells what the
    /// library found out: a tag can't speak for the file.
    void Stream_Tag_Set(Stream_Place Place, std::u16string_view Name, const Field_Value& Value,
        Field_Write Write = Field_Write::Append);
    /// The flags of an extra field: u"N NT" hides it from the default report. Set them after the value.
    void Stream_Field_Flags_Set(Stream_Place Place, std::u16string_view Name, std::u16string_view Flags);

    const Text_String& Stream_Field_Get(Field_Ref Field) const; ///< of the last stream of its kind
    const Text_String& Stream_Field_Get(size_t Pos, Field_Ref Field) const;
    const Text_String& Stream_Field_Get(Stream_Place Place, Generic_Field Field) const;
    const Text_String& Stream_Field_Get_Named(Stream_Place Place, std::u16string_view Name) const;

    void Stream_Field_Erase(size_t Pos, Field_Ref Field); ///< with the texts derived from it
    void Stream_Field_Erase_Named(Stream_Place Place, std::u16string_view Name);

    /// The kind's field for a generic one; kind None when it has no such field, which every operation ignores.
    static Field_Ref Generic_Field_Index(Stream_Kind Kind, Generic_Field Field);
    /// Fills a stream's codec fields from what its container calls the codec.
    void Codec_Id_Fill(const Text_String& Id, Stream_Place Place, CodecID_Family Family);

    /// Copies every stream and field of another analysis.
    size_t Stream_Import_All(Nested_Analysis& Other);
    void Stream_Import_One(Nested_Analysis& Other, Stream_Place Place, size_t Other_Pos = 0);

    // ---- Streams of the parsers of tracks

    /// Moves every stream of a child into new streams of this parser. The last one of these, or none.
    Stream_Place Subparser_Streams_Merge(File__Streams* Child);
    /// Moves one stream of a child into one of this parser. The duration, frame size, aspect ratio and frame rate that
    /// the container knew stay, and the child's go to the "_Original" fields where there are any.
    bool Subparser_Stream_Merge(
        File__Streams* Child, Stream_Place Place, size_t Child_Pos = 0, Field_Write Write = Field_Write::Replace);

protected:
    /// Derives what the streams lack from what they have. Runs at the end; a container whose conclusions need it runs
    /// it before.
    void Streams_Complete_Pass();
    void General_Complete_Pass(); ///< the same for the General stream

    /// What is set of a stream that doesn't exist waits for the next one from now on; what waited before is dropped.
    void Stream_Await();

    bool Accepted = false; ///< Parse_Accept sets it

private:
    bool Stream_Exists(Stream_Place Place) const;
    size_t Pos_Last(Stream_Kind Kind) const;
    /// The stored value, for writes from which nothing follows.
    Text_String& Field_Cell(size_t Pos, Field_Ref Field);
    static bool File_Owns(Field_Ref Field);
    static bool Tag_Name_Is_Free(Stream_Kind Kind, std::u16string_view Name);
    void Extra_Field_Set(Stream_Place Place, const Text_String& Name, const Text_String& Value, Field_Write Write);
    void Field_Count_Update(Stream_Place Place);
    void Stream_Identity_Fill(Stream_Kind Kind, size_t Pos);
    void General_Input_Describe(size_t Pos);

    void Subparser_Field_Merge(
        const File__Streams& Child, size_t Child_Pos, Field_Ref Field, size_t Pos, Field_Write Write);
    void Stream_Field_Import(Nested_Analysis& Other, size_t Other_Pos, Field_Ref Field, size_t Pos);

    /// What follows from setting a field.
    class Field_Rules;
    void Field_Rules_Run(size_t Pos, Field_Ref Field, const Text_String& Value);

    /// The General stream lists the formats, codecs and languages of each kind, an item a stream. Knowing where the
    /// items end, one of them is changed without joining all of them again.
    struct General_List
    {
        Field_Ref Source;
        std::vector<size_t> Ends;
    };
    static constexpr size_t General_List_Count = 4;
    void General_Lists_Extend(Stream_Kind Kind);            ///< for a new stream
    void General_Lists_Update(size_t Pos, Field_Ref Field); ///< after a field was set or erased
    void General_List_Update(size_t List, size_t Pos, Field_Ref Source);
    Text_String General_List_Item(size_t List, size_t Pos, Field_Ref Source) const;

    /// Values appended to one another, each for itself.
    static Text_List Values_Split(const Text_String& Text);
    // The texts that follow a field, by its measure.
    void Size_Texts_Derive(size_t Pos, Field_Ref Field);
    void Rate_Texts_Derive(size_t Pos, Field_Ref Field);
    void Duration_Texts_Derive(size_t Pos, Field_Ref Field);
    void Translated_Text_Derive(size_t Pos, Field_Ref Field);
    void Unit_Texts_Derive(size_t Pos, Field_Ref Field);
    // Measured values that are meant to be a standard one.
    void Frame_Rate_Snap(size_t Pos, Field_Ref Field);
    void Audio_Bit_Rate_Snap(size_t Pos, Field_Ref Field);

    // The steps of the finishing passes
    void Stream_Complete_Common(Stream_Kind Kind, size_t Pos);
    void Video_Complete(size_t Pos);
    void Video_Standard_Complete(size_t Pos);
    void Audio_Complete(size_t Pos);
    void General_Duration_Complete();
    void General_Size_Complete(bool Text_May_Lack); ///< of what the streams leave of the file
    void General_Bit_Rate_Complete();
    void Video_Bit_Rate_Complete();
    void General_Title_Tidy();

    /// A field set before its stream exists.
    struct Field_Pending
    {
        Field_Ref Field; ///< kind None: set by name
        Text_String Name;
        Text_String Value;
    };
    void Field_Hold(Field_Pending Field);
    std::vector<Field_Pending> Fields_Pending;
    Stream_Kind Kind_Refused = Stream_Kind::None; ///< of the stream asked for last, when there were too many
    std::array<std::array<General_List, General_List_Count>, Stream_Kind_Count> General_Lists;
};
