#pragma once

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "TobalLib/Thread.h"

class Disk_File;
class Kerulo_Internal;

/// Shared by an analysis and those within it: its file can refer to others, and these to more.
struct Analysis_Context
{
    /// What was found in a file that another one refers to. Movies may name it many times, and one another.
    struct Result
    {
        UInt128 Identity;
        Analysis_Options Options;
        Stream_Tables Streams;
    };

    const Kerulo_Internal& First; ///< the analysis that the host started
    std::vector<UInt128> Open;    ///< the files under analysis, each referred to by the one before
    std::vector<Result> Results;
};

/// The analysis of one source: a file, a folder, or what a parser takes out of its own input. It owns the parser at
/// work and the streams that the parser fills; the streams outlive the parser, and can be asked for at any time from
/// any thread.
class Kerulo_Internal : public Fed_Analysis
{
public:
    /// Within another analysis when it is given the context of that one.
    explicit Kerulo_Internal(const Analysis_Options& Options = {}, const Event_Receiver& Events = {},
        std::shared_ptr<Analysis_Context> Outer = {});

    Text_String Setting_Apply(const Text_String& Key, const Text_String& Value);
    size_t Analysis_Start(const Text_String& Name) override;

    size_t Field_Count(Stream_Kind Kind, size_t Pos = Stream_None) override;
    Text_String Field_By_Index(
        Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info = Field_Info::Value) override;
    Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name) override;
    Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name, Field_Info Info);

    /// The thread whose stop request ends the analysis.
    void Runner_Set(const Thread& New_Runner) { Runner = &New_Runner; }
    float Progress_Read() const { return Settings.Progress_Read(); }
    void File_Index_Set(uint32_t Index) { Settings.File_Index_Set(Index); }

    // ---- Buffers, as the file reader and parsers feed them

    /// Opens the input for the parser; without one, for that of the option "file_forceparser".
    Parse_State Buffer_Begin(uint64_t Size, const Text_String& Name);
    void Buffer_Begin_At(uint64_t Size, uint64_t Offset) override;
    Parse_State Buffer_Feed(const uint8_t* Data, size_t Size) override;
    bool Buffer_End() override;

private:
    void Inform_Refresh(Stream_Kind Kind, size_t Pos);

    bool Parser_Create(std::u16string_view Name);
    Parse_State Parser_Feed(const uint8_t* Data, size_t Size, bool May_Jump);
    Parse_State Buffer_End_Early(uint64_t Size);
    Parse_State Parse_State_Read() const;
    void Parser_Move(uint64_t Offset);
    void Trials_Winner_Take();

    bool Stop_Is_Wanted() const;
    void File_Open_Send(const Text_String& Name) const;
    bool Source_Analyse(const Text_String& Name);
    bool File_Analyse(const Text_String& Name);
    bool Folder_Analyse(const Text_String& Name);
    bool File_Analyse_Once(const Text_String& Name, const UInt128& Identity);
    void File_Start_Send(uint64_t Size) const;
    bool File_Feed(Disk_File& File, const Text_String& Name);
    bool Parser_Detect(Disk_File& File, const Text_String& Name);
    void Unreadable_Describe(const Text_String& Name);
    void Analysis_Abandon(const Text_String& Name);

    const Thread* Runner = nullptr;
    Analysis_Settings Settings; ///< has a lock of its own, taken after the one below

    mutable Section_Lock Instance_Lock; ///< guards the members below
    Stream_Tables Streams;
    File__Base Fields; ///< answers questions about the streams when no parser is left
    std::unique_ptr<File__Analyze> Parser;
};
