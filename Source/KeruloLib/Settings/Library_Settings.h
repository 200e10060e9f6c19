#pragma once

#include "KeruloLib/Settings/Stream_Field.h"
#include "TobalLib/Text_Dictionary.h"
#include "TobalLib/Text_Keyed_Table.h"
#include "TobalLib/Text_Table.h"
#include "TobalLib/Thread.h"

#include <array>
#include <atomic>
#include <map>
#include <unordered_map>

/// Containers that name codecs each in their own way.
enum class CodecID_Family : uint8_t
{
    Matroska,
    Mpeg4,
    Real,
    Riff,
};
inline constexpr size_t CodecID_Family_Count = 4;

/// Tables that tell an encoder's release from what it writes into the stream.
enum class Version_Table : uint8_t
{
    DivX,
    XviD,
    Avc,
    Vorbis,
};

/// The one configuration of the library, shared by every analysis of the process. Its lock is the innermost one:
/// nothing else is locked while it is held.
class Library_Settings
{
public:
    static Library_Settings& Get();

    /// Sets an option or answers a "_get" or "info_" key. Keys are compared in lower case; an unknown one answers
    /// "Option not known". A value "file://..." stands for the text of that file.
    Text_String Setting_Apply(const Text_String& Key, const Text_String& Value);
    /// Applies the defaults unless that was done; setting an empty line separator asks for them again.
    void Defaults_Set();

    // Typed readers, each a copy.
    float ParseSpeed_Read() const { return ParseSpeed.load(std::memory_order_relaxed); }
    bool Demux_Read() const { return Demux.load(std::memory_order_relaxed); }
    bool ReadByHuman_Read() const { return ReadByHuman.load(std::memory_order_relaxed); }
    uint64_t FormatDetection_MaximumOffset_Read() const
    {
        return FormatDetection_MaximumOffset.load(std::memory_order_relaxed);
    }
    float Verbosity_Read() const { return Value_Read(&Option_Values::Verbosity); }
    bool Complete_Read() const { return Value_Read(&Option_Values::Complete); }
    uint64_t MpegTs_MaximumOffset_Read() const { return Value_Read(&Option_Values::MpegTs_MaximumOffset); }
    Text_String LineSeparator_Read() const { return Value_Read(&Option_Values::LineSeparator); }
    Text_String TagSeparator_Read() const { return Value_Read(&Option_Values::TagSeparator); }
    Text_String Inform_Template_Read() const;
    Text_String Inform_Template_Section(std::u16string_view Name) const;
    Text_Table Inform_Replace_Read() const;
    static Text_String Version_Text();

    // Language and labels.
    void Language_Load(const Text_Table& Language);
    Text_String Term_Translate(const Text_String& Term);

    // Values are made when a file is analysed. Raw field names leave them as they are.
    Text_String Value_Translate(const Text_String& Value);
    Text_String Number_With_Unit(const Text_String& Number, const Text_String& Unit, bool Plural_Off = false);

    // Lookups in the built-in tables. A missing key, row or column is the shared empty text.
    const Text_String& Format_Table_Lookup(std::u16string_view Name, size_t Column);
    const Text_String& Codec_Table_Lookup(std::u16string_view Codec, size_t Column);
    const Text_String& Codec_Table_Lookup_By_Kind(std::u16string_view Codec, size_t Column, Stream_Kind Kind);
    const Text_String& CodecID_Table_Lookup(
        Stream_Kind Kind, CodecID_Family Family, std::u16string_view Id, size_t Column);
    const Text_String& Version_Table_Lookup(Version_Table Table, std::u16string_view Key, size_t Column);
    const Text_String& Language_Code_Short(const Text_String& Code); ///< "fre" gives "fr"
    const Text_String& Language_Code_Long(const Text_String& Code);  ///< "fr" gives "fra"
    Text_String Language_Code_From_Name(const Text_String& Name);
    /// A whole table that is loaded and never changes again; the format table is walked for file extensions.
    const Text_Keyed_Table& Format_Table();

    // Field definitions: labels are copies, since loading a language rewrites them.
    Text_String Field_Definition_Cell(Stream_Kind Kind, size_t Row, Field_Info Column);
    /// Cells that never change: the name and the measure of a field.
    const Text_String& Field_Name(Field_Ref Field);
    const Text_String& Field_Measure(Field_Ref Field);
    /// The row of the field with that name, or Text_None.
    size_t Field_Find(Stream_Kind Kind, std::u16string_view Name);
    static constexpr size_t Field_Count(Stream_Kind Kind)
    {
        constexpr size_t Counts[] = {General_Field_Count, Video_Field_Count, Audio_Field_Count, Text_Field_Count,
            Chapters_Field_Count, Image_Field_Count, Menu_Field_Count, 0};
        return Counts[Index_Of(Kind)];
    }

private:
    /// What Defaults_Set restores.
    struct Option_Values
    {
        float Verbosity = 0.5F;
        float DetailsLevel = 0;
        bool Details_As_Csv = false;
        bool Complete = false;
        bool BlockMethod = false;
        bool Internet = false;
        bool MultipleValues = false;
        bool ParseUnknownExtensions = true;
        uint64_t MpegTs_MaximumOffset = 0x1000000;
        Text_String LineSeparator = u"\r\n";
        Text_String ColumnSeparator = u";";
        Text_String TagSeparator = u" / ";
        Text_String Quote = u"\"";
        Text_String DecimalPoint = u".";
        Text_String ThousandsPoint;
    };
    template<class Type>
    Type Value_Read(Type Option_Values::* Member) const
    {
        const Section_Lock_Scope Scope(Lock);
        return Values.*Member;
    }

    /// An option of the dispatcher. With both functions it has a "_get" twin; one that is only read answers itself.
    struct Option
    {
        std::u16string_view Key;
        void (*Set)(Library_Settings& Settings, const Text_String& Value);
        Text_String (*Get)(Library_Settings& Settings, const Text_String& Value);
    };
    /// The option that is no more than a value kept.
    template<auto Member>
    static constexpr Option Kept(std::u16string_view Key);
    static const Option Options[];
    static const Option* Option_Find(std::u16string_view Key);

    /// A built-in table, made at its first use; from then on it is read without the lock.
    template<class Table_Type>
    struct Lazy_Table
    {
        std::atomic<bool> Loaded = false;
        Table_Type Content;
    };
    struct Field_Table
    {
        Text_Table Rows; ///< a language load rewrites the two label columns, under the lock
        std::unordered_map<std::u16string_view, size_t> Rows_By_Name;
    };

    Library_Settings();

    void Defaults_Apply();
    void DetailsModificator_Set(const Text_List& Modificator);
    Text_String DetailsModificator_Read(Text_String Name) const;
    void Inform_Template_Set(const Text_Table& Template);
    void Inform_Replace_Set(const Text_Table& Pairs);
    Text_Table Info_Parameters();
    Text_String Info_Parameters_Text();
    Text_String Info_Codecs_Text();

    void Field_Labels_Build(Text_Table& Rows) const;

    template<class Table_Type, class Load_Type>
    const Table_Type& Table_Get(Lazy_Table<Table_Type>& Table, Load_Type Load);
    static void Rows_Load(Text_Table& Rows, std::string_view Literal);
    const Text_Keyed_Table& Keyed_Table_Get(Lazy_Table<Text_Keyed_Table>& Table, std::string_view Literal);
    const Text_Keyed_Table& Codec_Table();
    const Text_Dictionary& English_Get();
    const Field_Table& Fields_Get(Stream_Kind Kind);
    const Text_String& Field_Cell(Field_Ref Field, Field_Info Column);

    mutable Section_Lock Lock;

    // Read on every element of every parser, so without the lock.
    std::atomic<float> ParseSpeed = 0;
    std::atomic<bool> Demux = false;
    std::atomic<bool> ReadByHuman = true;
    std::atomic<uint64_t> FormatDetection_MaximumOffset = 0;

    Option_Values Values;
    Text_String Version; ///< the option "version": what the host calls itself
    Text_Table Inform_Template;
    Text_Table Inform_Replace;
    std::map<Text_String, bool> DetailsModificators;
    Text_Dictionary Language;
    Text_Dictionary Value_Language;
    bool Raw_Field_Names = false;

    Lazy_Table<Text_Dictionary> English;
    Lazy_Table<Text_Keyed_Table> Formats;
    Lazy_Table<Text_Keyed_Table> Codecs;
    std::array<std::array<Lazy_Table<Text_Keyed_Table>, CodecID_Family_Count>, Stream_Kind_Count> Codec_Ids;
    std::array<Lazy_Table<Text_Keyed_Table>, 4> Versions;
    Lazy_Table<Text_Keyed_Table> Language_Codes_Short;
    Lazy_Table<Text_Keyed_Table> Language_Codes_Long;
    std::array<Lazy_Table<Field_Table>, Stream_Kind_Count> Fields;
};
