#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

namespace tinyxml2
{
class XMLDocument;
class XMLElement;
}

/// The description of a clip that a camera leaves beside the files with the picture and the sound. Those are analysed
/// too, and the clip is described as one file.
class File__Clip : public File__Analyze
{
public:
    /// False when the file isn't such a description, or a damaged one.
    static bool Document_Read(const Text_String& Name, const char* Root_Name, tinyxml2::XMLDocument& Document);

protected:
    /// The folder and the names of a clip's files follow from the name of the description: the folder it stands in,
    /// then the clip's name, then the end, here in lower case.
    File__Clip(const char* Root_Name, std::u16string_view Folder_Name, std::u16string_view Name_End);

    bool File_Header_Probe() override;
    virtual void Clip_Read(const tinyxml2::XMLElement& Root) = 0;

    /// The text of the element that a path of names leads to; empty when one of them is missing.
    static Text_String Text_Of(const tinyxml2::XMLElement& Parent, std::initializer_list<const char*> Path);
    static Text_String Attribute_Of(const tinyxml2::XMLElement& Parent, const char* Child, const char* Name);
    void General_Set(General_Field Field, const Text_String& Value);

    /// Analyses a file in a folder beside the description's, or in the same one; null when it has no such stream.
    std::unique_ptr<Nested_Analysis> Media_Analyse(
        Stream_Kind Kind, std::u16string_view Folder, std::u16string_view Name_End);
    void Media_Missing_Set(Stream_Place Place);
    Text_String Media_Name; ///< of the file analysed last
    uint64_t Total_Size = 0;

private:
    const char* const Document_Name;
    const std::u16string_view Clip_Folder;
    const std::u16string_view Description_End;
};

/// XDCAM discs.
class File_Xdcam_Clip final : public File__Clip
{
public:
    static constexpr const char* Root_Name = "NonRealTimeMeta";

    File_Xdcam_Clip();

protected:
    void Clip_Read(const tinyxml2::XMLElement& Root) override;
};

/// P2 cards, which have a file for the picture and one for each channel of sound.
class File_P2_Clip final : public File__Clip
{
public:
    static constexpr const char* Root_Name = "P2Main";

    File_P2_Clip();

protected:
    void Clip_Read(const tinyxml2::XMLElement& Root) override;

private:
    void Video_Read(const tinyxml2::XMLElement& Essence);
    void Audio_Read();
};
