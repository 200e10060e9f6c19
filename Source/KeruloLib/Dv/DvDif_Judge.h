#pragma once

#include "KeruloLib/Dv/DvDif_Event.h"
#include "KeruloLib/Dv/DvDif_Totals.h"
#include "TobalLib/Text_String.h"

#include <optional>

/// What is said of a frame.
struct DvDif_Verdict
{
    Event_DvDif_Frame Event;                             ///< without the comment
    std::array<Text_String, DvDif_Error_Count> Comments; ///< a frame has an error when its comment isn't empty
};

/// Judges the frames of a DV stream, one after the other, by what their blocks say and by the frames before them.
class DvDif_Judge
{
public:
    DvDif_Verdict Frame_Judge(const DvDif_Frame_Record& Frame, bool Is_Last);
    const DvDif_Totals& Totals_Read() const { return Totals; }

private:
    /// What the marks of a frame mean beside the event.
    struct Frame_Marks
    {
        bool Is_Error = false;
        bool Is_Arb_Event = false;
        bool Is_Range_Begun = false;
    };

    // Whether the frame follows those before it.
    void Timecode_Check(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event, Frame_Marks& Marks);
    void Rec_Date_Tell(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event);
    void Rec_Time_Check(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event, Frame_Marks& Marks);
    void Arb_Check(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event, Frame_Marks& Marks);
    void Timecode_Expect(const DvDif_Frame_Record& Frame);
    void Arb_Expect();
    void Range_Begin(const DvDif_Frame_Record& Frame, uint64_t Number);
    void Range_Continue(const DvDif_Frame_Record& Frame, bool Is_Begun, bool Is_Last);

    // The errors, each with its comment.
    Text_String Video_Concealment_Check(const DvDif_Frame_Record& Frame);
    Text_String Audio_Errors_Check(const DvDif_Frame_Record& Frame);
    Text_String Timecode_Incoherency_Check(const DvDif_Frame_Record& Frame);
    Text_String Blocks_Lost_Check(const DvDif_Frame_Record& Frame);
    Text_String Arb_Inconsistency_Check(const DvDif_Frame_Record& Frame);
    Text_String Stts_Fluctuation_Check(const DvDif_Frame_Record& Frame);
    void Errors_Check(const DvDif_Frame_Record& Frame, DvDif_Verdict& Verdict, Frame_Marks& Marks);

    static constexpr uint8_t Arb_None = 15; ///< blocks without information

    DvDif_Totals Totals;

    DvDif_Time_Record Timecode_Previous;
    DvDif_Time_Record Timecode_Expected;
    bool Timecode_Nonzero_Seen = false;
    bool Timecode_Second_Due = false; ///< with 720 lines two pictures share a timecode
    bool Timecode_Pair_Unsure = false;

    DvDif_Time_Record Rec_Time_Last; ///< of the last frame that had one
    uint64_t Rec_Time_Frame = 0;     ///< and its number
    bool Recording_Started = false;  ///< since then

    uint64_t Untold_Frames = 0; ///< without timecode, date and clock, since the last one that has any
    uint64_t Blank_Frames = 0;  ///< of them
    uint64_t Worn_Frames = 0;   ///< of them, that still promise sound

    std::optional<uint8_t> Arb_Current; ///< that most video blocks of the frame have
    std::optional<uint8_t> Arb_Previous;
    std::optional<uint8_t> Arb_Expected;
    bool Arb_Nonzero_Seen = false;
    bool Arb_Shared = false;
};
