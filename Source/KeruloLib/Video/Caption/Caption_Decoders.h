#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The decoders of a video's closed captions: one for each field of line 21 (CEA-608), and one for the digital channel
/// (CEA-708). Each is made when the first pair of bytes for it comes. The parser that owns them is given to every
/// operation.
class Caption_Decoders
{
public:
    /// What cc_type says of a pair.
    enum Pair_Type : uint8_t
    {
        Field_1,
        Field_2,
        Digital_Data,
        Digital_Start, ///< the pair begins a packet
    };

    /// Gives two bytes to their decoder.
    void Pair_Feed(File__Analyze& Owner, uint8_t Type, const uint8_t* Pair, float Display_Aspect = 0);
    void Input_Reset(); ///< after a jump
    bool Captions_Found() const;
    /// Makes a Text stream of each decoder that met a character; the two of line 21 are numbered behind the prefix.
    void Streams_Merge(
        File__Analyze& Owner, std::u16string_view Id_Prefix, std::u16string_view Muxing_Mode, size_t First_Number = 1);

private:
    std::array<std::unique_ptr<File__Analyze>, 3> Decoders;
};

/// The base of the parsers that find captions in what a video carries beside its pictures: each buffer is one payload.
class File__Captions : public File__Analyze
{
public:
    File__Captions();

    float Display_Aspect = 0; ///< of the pictures; 0 when unknown
    bool Pairs_Sent = false;  ///< to a host that wants the data of each stream

protected:
    void Input_Jumped() override { Decoders.Input_Reset(); }

    void Pair_Feed(uint8_t Type, const uint8_t* Pair);
    /// Reads the two bytes of a pair.
    void Pair_Read(uint8_t Type, bool Valid = true);

    Caption_Decoders Decoders;
};
