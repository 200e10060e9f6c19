#include "KeruloLib/Dv/DvDif_Sound_Judge.h"

#include <algorithm>
#include <utility>

void DvDif_Sound_Judge::Frame_Add(DvDif_Frame_Record& Frame)
{
    if (Is_Recording_New(Frame))
        Recording_End(Frame.Recording_Starts);
    bool Has_Promise = false;
    for (size_t Channel = 0; Channel < Channels.size(); Channel++)
        Has_Promise |= Frame.Sound_Told(Channel) == DvDif_Sound::Promised;
    for (size_t Channel = 0; Channel < Channels.size(); Channel++)
    {
        Channel_State& State = Channels[Channel];
        if (std::ranges::any_of(Frame.Audio_Errors(Channel), [](uint32_t Count) { return Count; }))
        {
            Frame.Audio_Unsure |= static_cast<uint8_t>(1u << Channel);
            State.Waiting.push_back(&Frame);
        }
        const DvDif_Sound Told = Frame.Sound_Told(Channel);
        if (Told != DvDif_Sound::Untold)
        {
            State.Is_Announced = true;
            State.Answered = State.Waiting.size();
            if (Has_Promise || State.Told == DvDif_Sound::Untold)
            {
                State.Told = Told;
                State.Is_Sounding = Told == DvDif_Sound::Promised && !Frame.Recording_Ends;
            }
        }
        if (State.Told == DvDif_Sound::Promised || (Has_Promise && Told == DvDif_Sound::None))
            Settle(Channel, State.Told == DvDif_Sound::Promised, State.Waiting.size());
    }
}

/// A channel that no source pack announces isn't there, unless all of them are lost.
void DvDif_Sound_Judge::All_Settle()
{
    const bool Is_Any_Announced = std::ranges::any_of(Channels, &Channel_State::Is_Announced);
    for (size_t Channel = 0; Channel < Channels.size(); Channel++)
    {
        const Channel_State& State = Channels[Channel];
        const bool Is_There = State.Is_Announced || !Is_Any_Announced;
        Settle(Channel, State.Told == DvDif_Sound::Untold && Is_There, State.Waiting.size());
    }
}

/// What its source packs say holds. The last frames may lack them because they belong to the next one, unless a mark
/// tells where that starts.
void DvDif_Sound_Judge::Recording_End(bool Is_Marked)
{
    for (size_t Channel = 0; Channel < Channels.size(); Channel++)
    {
        Channel_State& State = Channels[Channel];
        if (std::exchange(State.Told, DvDif_Sound::Untold) == DvDif_Sound::None)
            Settle(Channel, false, State.Answered);
        if (Is_Marked && State.Is_Sounding)
            Settle(Channel, true, State.Waiting.size());
    }
}

/// Whether another recording begins with the frame. Where nothing was recorded there is neither a timecode nor a
/// recording time. Beside a timecode wear may have taken that one.
bool DvDif_Sound_Judge::Is_Recording_New(const DvDif_Frame_Record& Frame)
{
    const auto Last =
        std::exchange(Recording, {.System = Frame.System,
                                     .Timecode = Frame.Timecode,
                                     .Rec_Time = Frame.Rec_Time.Valid ? Frame.Rec_Time : Recording.Rec_Time,
                                     .Sound_Form = Frame.Sound_Form.value_or(Recording.Sound_Form),
                                     .Is_Ended = Frame.Recording_Ends});
    const auto Jumps = [](const DvDif_Time_Record& From, const DvDif_Time_Record& To) {
        return From.Valid && To.Valid && To.Seconds_Of_Day() - From.Seconds_Of_Day() > 1;
    };
    const bool Is_Clock_Other = Frame.Timecode.Valid != Last.Timecode.Valid ||
                                (!Frame.Timecode.Valid && Recording.Rec_Time.Valid != Last.Rec_Time.Valid) ||
                                Jumps(Last.Timecode, Frame.Timecode) || Jumps(Last.Rec_Time, Frame.Rec_Time);
    return Last.Is_Ended || Frame.Recording_Starts || Is_Clock_Other || Last.System != Recording.System ||
           Last.Sound_Form != Recording.Sound_Form;
}

/// The first ones that wait for an answer.
void DvDif_Sound_Judge::Settle(size_t Channel, bool Is_Lost, size_t Count)
{
    Channel_State& State = Channels[Channel];
    const auto Bit = static_cast<uint8_t>(1u << Channel);
    const auto End = State.Waiting.begin() + static_cast<ptrdiff_t>(Count);
    for (auto Frame = State.Waiting.begin(); Frame != End; ++Frame)
    {
        (*Frame)->Audio_Unsure &= static_cast<uint8_t>(~Bit);
        (*Frame)->Audio_Lost |= Is_Lost ? Bit : 0;
    }
    State.Waiting.erase(State.Waiting.begin(), End);
    State.Answered = 0;
}
