#pragma once

#include "KeruloLib/Settings/Field_Constants.h"
#include "TobalLib/Text_String.h"

/// What a stream is. Every file has at most one General stream and any number of the others.
enum class Stream_Kind : uint8_t
{
    General,
    Video,
    Audio,
    Text,
    Chapters,
    Image,
    Menu,
    None,
};
inline constexpr size_t Stream_Kind_Count = 7;

constexpr size_t Index_Of(Stream_Kind Kind)
{
    return static_cast<size_t>(Kind);
}

/// Position of a stream within its kind, counted from 0; -1 stands for none, and as a position to count for "all".
inline constexpr size_t Stream_None = Text_None;

/// A stream of a parser, or none.
struct Stream_Place
{
    Stream_Kind Kind = Stream_Kind::None;
    size_t Pos = Stream_None;

    explicit constexpr operator bool() const { return Pos != Stream_None; }
};

/// The texts of a field: 1 is the stream's value, the others come from the field's definition.
enum class Field_Info : uint8_t
{
    Name,
    Value,
    Measure,
    Flags,
    Label,
    Label_Measure,
    Description,
    Description_Rest,
    Group,
};

/// Fields that most kinds have, each at a row of its own; a kind that lacks one simply has no such field.
enum class Generic_Field : uint8_t
{
    Format,
    Format_Info,
    Format_Url,
    Format_Commercial,
    Format_Commercial_IfAny,
    Format_Version,
    Format_Profile,
    Format_Settings,
    InternetMediaType,
    CodecID,
    CodecID_Info,
    CodecID_Hint,
    CodecID_Url,
    CodecID_Description,
    Codec,
    Codec_String,
    Codec_Info,
    Codec_Url,
    Codec_CC,
    Duration,
    Duration_String,
    Duration_String1,
    Duration_String2,
    Duration_String3,
    BitRate_Mode,
    BitRate_Mode_String,
    BitRate,
    BitRate_String,
    BitRate_Minimum,
    BitRate_Minimum_String,
    BitRate_Nominal,
    BitRate_Nominal_String,
    BitRate_Maximum,
    BitRate_Maximum_String,
    StreamSize,
    StreamSize_String,
    StreamSize_String1,
    StreamSize_String2,
    StreamSize_String3,
    StreamSize_String4,
    StreamSize_String5,
    StreamSize_Proportion,
};

/// A standard field: its kind and its row there. The constants (Video_Width, Audio_Channel_s_ ...) convert to it.
struct Field_Ref
{
    Stream_Kind Kind = Stream_Kind::None;
    size_t Index = 0;

    constexpr Field_Ref() = default;
    constexpr Field_Ref(Stream_Kind Field_Kind, size_t Field_Index)
        : Kind(Field_Kind)
        , Index(Field_Index)
    {}
    constexpr Field_Ref(General_Field Field)
        : Field_Ref(Stream_Kind::General, static_cast<size_t>(Field))
    {}
    constexpr Field_Ref(Video_Field Field)
        : Field_Ref(Stream_Kind::Video, static_cast<size_t>(Field))
    {}
    constexpr Field_Ref(Audio_Field Field)
        : Field_Ref(Stream_Kind::Audio, static_cast<size_t>(Field))
    {}
    constexpr Field_Ref(Text_Field Field)
        : Field_Ref(Stream_Kind::Text, static_cast<size_t>(Field))
    {}
    constexpr Field_Ref(Chapters_Field Field)
        : Field_Ref(Stream_Kind::Chapters, static_cast<size_t>(Field))
    {}
    constexpr Field_Ref(Image_Field Field)
        : Field_Ref(Stream_Kind::Image, static_cast<size_t>(Field))
    {}
    constexpr Field_Ref(Menu_Field Field)
        : Field_Ref(Stream_Kind::Menu, static_cast<size_t>(Field))
    {}

    constexpr bool operator==(const Field_Ref&) const = default;
    /// The field that many rows further on: the derived texts follow their value.
    constexpr Field_Ref operator+(size_t Rows) const { return {Kind, Index + Rows}; }
};

/// What a field can be set to: a text, or a number written in decimal (floats with 3 decimals).
/// Other radixes and precisions: Text_String::Number_Make.
class Field_Value
{
public:
    Field_Value(const Text_String& Value)
        : Text(Value)
    {}
    Field_Value(Text_String&& Value)
        : Text(std::move(Value))
    {}
    Field_Value(const std::u16string& Value)
        : Text(Value)
    {}
    Field_Value(std::u16string_view Value)
        : Text(Value)
    {}
    Field_Value(const char16_t* Value)
        : Text(Value)
    {}
    template<std::integral T>
    Field_Value(T Value)
        : Text(Text_String::Number_Make(Value))
    {}
    template<std::floating_point T>
    Field_Value(T Value)
        : Text(Text_String::Number_Make(Value, 3))
    {}

    Text_String Text;
};

/// Stands between the values of a field that holds several.
inline constexpr std::u16string_view Value_Separator = u" / ";

enum class Field_Write : uint8_t
{
    Append, ///< a value already there stays, the new one follows after the tag separator
    Replace,
};
