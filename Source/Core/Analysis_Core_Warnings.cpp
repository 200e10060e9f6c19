/*
 * Works out what to tell the user when the frames of a file are missing, incomplete or in doubt.
 * Frames_Unread_Text finds one reason why there are no frames; Frames_Lacking_Text adds the case
 * of a file without a DV track, and File_Warnings puts the reason ahead of its other warnings,
 * each with a code. The text reports take them through Warning_Texts, the XML report takes them
 * with their codes.
 */
#include "Core/Analysis_Core.h"

#include "KeruloLib/Framework/File_Completeness.h"
#include "KeruloLib/Framework/Findings.h"

bool Analysis_Core::Has_Dv_Track(size_t File) const
{
    if (General_Field(File, u"Format") == "DV" || Video_Field(File, u"Format") == "DV")
        return true;
    // Where neither the container nor the video is called DV, an audio track muxed in DV still
    // proves it; the first five are asked.
    for (size_t Pos = 0; Pos < 5; Pos++)
        if (Field(File, Stream_Kind::Audio, Pos, u"MuxingMode") == "DV")
            return true;
    return false;
}

bool Analysis_Core::Is_Unread(size_t File, std::u16string_view Extent) const
{
    return List_Handle->Field_By_Name(File, Stream_Kind::General, 0, Finding.Read_Failure) == Extent;
}

/// Empty when there are frames, and when the file is known to have none.
std::string Analysis_Core::Frames_Unread_Text(size_t File) const
{
    const std::string Name = General_Field(File, u"CompleteName");
    if (Video_Field(File, Finding.Source_Info) == "Missing")
        return "The video of this file lies in another one, which could not be read: " + Video_Field(File, u"Source");
    if (Is_Unread(File, File_Completeness::All))
        return "This file could not be read: " + Name;
    // Without a DV track the result stays empty, and Frames_Lacking_Text tells of that instead.
    if (Has_Dv_Track(File) && Video_Field(File, Finding.FrameCount_Speed).empty())
        return "No frame of this file could be read: " + Name;
    return {};
}

std::string Analysis_Core::Frames_Lacking_Text(size_t File) const
{
    const std::string Unread = Frames_Unread_Text(File);
    return Unread.empty() && !Has_Dv_Track(File) ? "This file does not appear to include a DV track." : Unread;
}

/// Why the rows of a file may not be all there is to say of its tape.
std::vector<Analysis_Core::File_Warning> Analysis_Core::File_Warnings(size_t File, Report_Form Form) const
{
    std::vector<File_Warning> Warnings;
    if (const std::string Unread = Frames_Unread_Text(File); !Unread.empty())
        Warnings.push_back({"2", Unread});
    if (Is_Unread(File, File_Completeness::Parts))
        Warnings.push_back({"2", "Warning, parts of this file could not be read"});

    // The texts doubt the count that the file promises, the XML report the one that it has just told.
    const size_t Tracks = Dv_Videos(File).size();
    const std::string Promised = Video_Field(File, u"FrameCount");
    // The counts are compared as strings. A text report is silent without a promised count, while
    // in the Xml form an empty promise differs from a count of 98 and gives the warning.
    // Xml_Without_Count turns the check off.
    const bool Has_Count = Form == Report_Form::Text ? !Promised.empty() : Form == Report_Form::Xml;
    if (Tracks && Has_Count && Promised != Video_Field(File, Finding.FrameCount_Speed))
        Warnings.push_back({"1", "Warning, frame count is maybe incoherant (reported by Kerulo: " + Promised + ")"});
    if (Tracks > 1 || !Video_Field(File, Finding.Source_DvTracks).empty())
        Warnings.push_back({"3", "Warning, only the first DV track of this file was analysed"});
    return Warnings;
}

std::vector<std::string> Analysis_Core::Warning_Texts(size_t File, std::string_view Said) const
{
    std::vector<std::string> Texts;
    for (const File_Warning& Warning : File_Warnings(File, Report_Form::Text))
        if (Warning.Text != Said)
            Texts.push_back(Warning.Text);
    return Texts;
}
