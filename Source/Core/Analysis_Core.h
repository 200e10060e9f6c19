#pragma once

#include "Core/File_Frames.h"
#include "KeruloLib/Driver/KeruloList_Handle.h"

#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class Frame_Row;
class Xml_Writer;

/// The maker and the maker's web address.
std::string Maker_Text();
/// The line that heads the reports: program, version and maker.
std::string Header_Line();

/// What a part of a report tells of.
struct Report_Part
{
    size_t File;
    int64_t Frame = -1; ///< -1: the file itself

    auto operator<=>(const Report_Part&) const = default;
};

struct Report_Mark
{
    Report_Part Part;
    size_t Begin; ///< in the text
};

/// The one object between the window and the library: it owns the list of analyses, receives their frames and writes
/// every report.
class Analysis_Core
{
public:
    Analysis_Core();
    ~Analysis_Core();
    Analysis_Core(const Analysis_Core&) = delete;
    Analysis_Core& operator=(const Analysis_Core&) = delete;

    /// Releases the files of the last opening; new names are then queued through List.
    void Session_Start();
    KeruloList_Handle& List() { return *List_Handle; }

    /// Every file and folder that was read since then: those that were opened, and those that hold their media.
    std::vector<Text_String> Files_Read();

    std::string File_Names_Text(); ///< a line each
    std::string Summary_Text();
    std::string ByFrame_Text();
    std::string ByFrame_Table_Text(size_t File);        ///< rows of TAB-separated cells
    std::string Frames_Lacking_Text(size_t File) const; ///< why a file has no frames; empty when it has some
    /// The file's warnings, but for what was said of it already.
    std::vector<std::string> Warning_Texts(size_t File, std::string_view Said = {}) const;
    std::string Xml_Report_Text();
    std::string Xmeml_Text(int Version); ///< 3, 4 or 5
    std::string Technical_Text();
    std::string Technical_Html(); ///< a page for the window: the others tell of every file in full
    std::string Technical_Xml();

    bool Show_Header = false;
    bool Show_Closing_Stats = false;
    bool Threaded = false;
    float Verbosity = 0.5F; ///< frames are listed whose level is at most ten times this
    /// When set, each report of all files tells there where its parts begin.
    std::deque<Report_Mark>* Marks = nullptr;

    /// The library's event callback; the handler is the core.
    static void Event_Receive(const void* Record, uint64_t Size, uint64_t User_Handler);

private:
    void File_Record_New(size_t File);
    void Frame_Add(const Event_DvDif_Frame& Event);
    void Totals_Set(const DvDif_Totals& Totals);
    void Records_Clear();

    std::string Field(size_t File, Stream_Kind Kind, size_t Pos, const Text_String& Name) const;
    std::string General_Field(size_t File, const char16_t* Name) const;
    std::vector<size_t> Dv_Videos(size_t File) const; ///< the positions of the Video streams that are DV
    size_t Video_Reported(size_t File) const;
    std::string Video_Field(size_t File, const char16_t* Name) const; ///< of that stream

    // Warnings
    bool Is_Unread(size_t File, std::u16string_view Extent) const;
    struct File_Warning
    {
        std::string_view Code;
        std::string Text;
    };
    enum class Report_Form : uint8_t
    {
        Text,
        Xml,
        Xml_Without_Count, ///< of frames
    };
    std::vector<File_Warning> File_Warnings(size_t File, Report_Form Form) const;
    std::string Frames_Unread_Text(size_t File) const;
    bool Has_Dv_Track(size_t File) const;

    // Rows and plain texts
    /// Calls Use(const Frame_Row&) for each listed frame of a file, under the records lock.
    template<class Function>
    void Frame_Rows_Use(size_t File, Function Use);
    /// Makes room for the rows of every file, since a text of all frames grows slowly by itself.
    void Frame_Rows_Reserve(std::string& Target, size_t Row_Size);
    void Frame_Rows_Append(std::string& Target, size_t File);
    void Mark_Add(Report_Part Part, size_t Begin) const;
    float Field_Number(size_t File, const char16_t* Name) const;
    double Frame_Rate(size_t File); ///< of the clip
    double Tape_Rate(size_t File) const;
    int Level_Listed() const;
    std::string Verbosity_Text() const;
    std::string Closing_Stats(size_t File);
    void File_Header_Append(std::string& Target, size_t File);
    void File_End_Append(std::string& Target, size_t File, size_t File_Count, std::string_view Said = {});

    // XML documents
    void Xml_File_Write(Xml_Writer& Xml, size_t File);
    void Xml_Totals_Write(Xml_Writer& Xml, size_t File);
    void Xmeml_Clip_Write(Xml_Writer& Xml, size_t File, int Version);

    std::string Technical_Report(const char16_t* Form, std::string_view Cut_From, std::string_view Cut_To);

    std::unique_ptr<KeruloList_Handle> List_Handle;

    std::mutex Records_Lock; ///< the innermost lock: nothing that takes another one is called under it
    std::vector<std::unique_ptr<File_Frames>> File_Frames_List;
    std::vector<Text_String> Names_Read;
    size_t File_Current = 0; ///< the file whose frames are arriving
};
