#pragma once

#include "KeruloLib/Framework/File__Streams.h"

/// What follows from setting a field: each rule completes or tidies other fields. Only the field store runs them.
class File__Streams::Field_Rules
{
public:
    Field_Rules(File__Streams& Owner, size_t Stream_Pos, Field_Ref Set_Field, const Text_String& Set_Value)
        : Parser(Owner)
        , Pos(Stream_Pos)
        , Field(Set_Field)
        , Value(Set_Value)
    {}
    void Run();

private:
    enum class Stage : uint8_t
    {
        Always,
        Human,     ///< not in the parser of a track, and only when texts for people are wanted
        Top_Level, ///< not in the parser of a track
    };
    struct Rule
    {
        Stage When;
        void (Field_Rules::*Apply)();
    };
    struct Named_Rule
    {
        std::u16string_view Name;
        uint8_t Kinds; ///< a bit for each
        Rule Action;
    };
    using Rules_By_Field = std::array<std::vector<std::vector<Rule>>, Stream_Kind_Count>;

    static const Named_Rule First_Rules[];
    static const Named_Rule Rules[];
    static Rules_By_Field Rules_By_Field_Make();

    static Text_String Translate(const Text_String& Term);
    /// Of a prefixed term; without a translation the term itself, unprefixed.
    static Text_String Translate(const Text_String& Prefix, const Text_String& Term);
    /// Both hold one value, the second within that part of the first.
    static bool Nearly_Equal(const Text_String& First, const Text_String& Second, float Tolerance);

    Field_Ref Generic(Generic_Field Which) const { return Generic_Field_Index(Field.Kind, Which); }
    const Text_String& Get(Field_Ref Which) const { return Parser.Stream_Field_Get(Pos, Which); }
    void Set(Field_Ref Which, const Field_Value& New)
    {
        Parser.Stream_Field_Set(Pos, Which, New, Field_Write::Replace);
    }
    void Erase(Field_Ref Which) { Parser.Stream_Field_Erase(Pos, Which); }

    void Pixel_Ratio_Derive();
    void Display_Ratio_Derive();
    void Display_Ratio_Name();
    void Commercial_Name_Follow();
    void Measure_Texts_Derive();
    void General_Lists_Follow() { Parser.General_Lists_Update(Pos, Field); }
    void Bit_Rate_Mode_Translate();
    void Encoder_Describe();
    void Matrix_Translate() { Set(Field + 1, Translate(u"Format_Settings_Matrix_", Value)); }
    void Frame_Rate_Mode_Translate() { Set(Field + 1, Translate(u"FrameRate_Mode_", Value)); }
    void Scan_Translate() { Set(Field + 1, Translate(u"Interlaced_", Value)); }
    void Interlacement_Translate();
    void General_Format_Follow();
    void Id_Describe() { Set(Field + 1, Value); }
    void Format_Describe();
    void Codec_Copy_Follow();
    void Codec_Describe();
    void Description_Tidy();
    void Bit_Rate_Tidy();
    void Video_Delay_Follow();
    void Delay_To_Video_Derive();
    void Delay_To_Video_Set(Stream_Kind Kind, size_t Track, const Text_String& Delay, const Text_String& Reference);
    void Size_Proportions_Follow();
    void Language_Describe();
    void Language_Texts_Set(const std::vector<Text_List>& Tags);
    void Service_Prefix_Remove();
    void Frame_Rate_Tidy();
    void Bits_Per_Pixel_Derive();
    void Channels_Assume();
    void Audio_Bit_Rate_Tidy() { Parser.Audio_Bit_Rate_Snap(Pos, Field); }

    File__Streams& Parser;
    const size_t Pos;
    const Field_Ref Field;
    const Text_String& Value; ///< as given; the field may hold earlier ones before it
};
