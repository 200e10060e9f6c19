#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// APE tags, versions 1 and 2: a list of keys and values between an optional header and a footer.
class File_ApeTag final : public File__Analyze
{
public:
    File_ApeTag()
    {
        Whole_Element_Wanted = false; // a picture may be larger than what is kept: it is passed over
    }

protected:
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    static constexpr uint64_t Signature = 0x4150455441474558; // "APETAGEX"

    void Values_Read();
    void Item_Set(const Text_String& Value);
    void Position_Set(Field_Ref Position, Field_Ref Total, const Text_String& Value);

    Text_String Item_Key; ///< in upper case
    bool Item_Is_Text = false;
};
