#pragma once

#include "KeruloLib/Framework/Duplicate_Output.h"

#include <vector>

/// Copies an AVC stream to a target of the host, in blocks: first one with the parameter sets as a decoder
/// configuration record, then one for each picture, with the length of each unit before it. A block begins with a
/// header of 32 bytes: the times of presentation and of decoding, the size of what follows, and 1 for the
/// configuration.
class Avc_Duplicate
{
public:
    struct Times
    {
        uint64_t Presentation = 0;
        uint64_t Decoding = 0;
    };

    /// Begins again if the request is for this parser ("parser=Avc").
    void Request_Apply(const Text_String& Request);
    bool Is_Wanted() const { return Output.Has_Target(); }
    uint64_t Take() { return Output.Take(); }

    // Units without start code or length, with their escape bytes.
    void Sequence_Set_Write(std::span<const uint8_t> Unit);
    void Picture_Set_Write(std::span<const uint8_t> Unit, const Times& Now);
    /// Slices of one picture have the same number.
    void Slice_Write(std::span<const uint8_t> Unit, uint32_t Number, bool Is_First, const Times& Now);
    void Picture_End();

private:
    void Header_Write(const Times& Block_Times, size_t Size, bool Is_Configuration);

    Duplicate_Output Output;
    bool Is_Flv = false; ///< the record begins with its version, as in Flash Video
    bool Is_Started = false;
    std::vector<uint8_t> Sequence_Set;
    std::vector<uint8_t> Picture;
    uint32_t Picture_Number = 0;
    Times Picture_Times;
};
