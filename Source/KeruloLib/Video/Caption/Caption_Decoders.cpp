/*
 * Sorts pairs of caption bytes to up to three decoders and later merges what these found into the
 * owner's Text streams. File__Captions adds the parser side: it reads pairs, offers them to the
 * host if Pairs_Sent is set, passes them on, and accepts the stream once a decoder has found
 * captions.
 */
#include "KeruloLib/Video/Caption/Caption_Decoders.h"

#include "KeruloLib/Video/Caption/File_Eia608.h"
#include "KeruloLib/Video/Caption/File_Eia708.h"

#include <algorithm>

void Caption_Decoders::Pair_Feed(File__Analyze& Owner, uint8_t Type, const uint8_t* Pair, float Display_Aspect)
{
    // Both digital types share slot 2, so a packet's start and its further bytes reach the same
    // decoder; types 0 and 1 are slots themselves.
    const bool Digital = Type >= Digital_Data;
    auto& Decoder = Decoders[Digital ? 2 : Type];
    if (!Decoder)
    {
        if (Digital)
            Decoder = std::make_unique<File_Eia708>();
        else
            Decoder = std::make_unique<File_Eia608>();
        Owner.Subparser_Open(Decoder.get());
    }
    if (Digital)
    {
        auto& Digital_Decoder = static_cast<File_Eia708&>(*Decoder);
        Digital_Decoder.Packet_Start = Type == Digital_Start;
        Digital_Decoder.Display_Aspect = Display_Aspect;
    }
    // Must precede the feed, so that the decoder has the times of this pair.
    if (Decoder->Timing_Wanted)
    {
        Decoder->Timing_Reference = Owner.Timing_Reference;
        Decoder->Timing_Presentation = Owner.Timing_Presentation;
        Decoder->Timing_Decoding = Owner.Timing_Decoding;
    }
    Owner.Subparser_Feed_Buffer(Decoder.get(), Pair, 2);
}

void Caption_Decoders::Input_Reset()
{
    for (const auto& Decoder : Decoders)
        if (Decoder)
            Decoder->Input_Reset();
}

bool Caption_Decoders::Captions_Found() const
{
    return std::ranges::any_of(Decoders, [](const auto& Decoder) { return Decoder && Decoder->Is_Filled(); });
}

void Caption_Decoders::Streams_Merge(
    File__Analyze& Owner, std::u16string_view Id_Prefix, std::u16string_view Muxing_Mode, size_t First_Number)
{
    for (size_t Slot = 0; Slot < Decoders.size(); Slot++)
    {
        if (!Decoders[Slot] || !Decoders[Slot]->Is_Filled())
            continue;
        const auto Place = Owner.Subparser_Streams_Merge(Decoders[Slot].get());
        if (!Place)
            continue;
        // The digital decoder's streams keep whatever ID the merge gave them; with First_Number 1,
        // slot 1 gets the prefix and 2.
        if (Slot < 2)
            Owner.Stream_Field_Set(Place.Pos, Text_ID,
                Text_String(Id_Prefix) + Text_String::Number_Make(First_Number + Slot), Field_Write::Replace);
        Owner.Stream_Field_Set(Place.Pos, Text_MuxingMode, Muxing_Mode);
    }
}

File__Captions::File__Captions()
{
    Timing_Wanted = true;
    Payload_Whole = true;
    Error_Factor = 64; // a damaged payload doesn't undo the captions that others had
}

void File__Captions::Pair_Feed(uint8_t Type, const uint8_t* Pair)
{
    if (Pairs_Sent)
    {
        Span_Code = std::min<uint8_t>(Type, Caption_Decoders::Digital_Data); // which decoder they are for
        Demux_Send(Pair, 2);
    }
    Decoders.Pair_Feed(*this, Type, Pair, Display_Aspect);
    if (!Is_Accepted() && Decoders.Captions_Found())
        Parse_Accept();
}

void File__Captions::Pair_Read(uint8_t Type, bool Valid)
{
    // Read even when not valid, so that the cursor moves past the pair.
    const auto Pair = Buffer_Read_Span(2);
    if (Valid && Pair.size() == 2)
        Pair_Feed(Type, Pair.data());
}
