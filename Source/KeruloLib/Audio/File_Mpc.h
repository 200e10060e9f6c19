#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Tag/File__Tags_Helper.h"

/// What both versions of Musepack streams have in common.
class File__Musepack : public File__Tags_Helper
{
protected:
    void Stream_Accept(std::u16string_view Format, std::u16string_view Codec);
    /// A sampling rate of 0 is unknown.
    void Samples_Set(uint64_t Samples, uint32_t Sampling_Rate);
    void Audio_Conclude() override;

    static uint32_t Sampling_Rate_Of(uint8_t Index);

    uint64_t Overhead = 0; ///< bytes around the audio data, besides the tags

private:
    uint64_t Sample_Count = 0;
    uint32_t Sample_Rate = 0;
};

/// Musepack, stream version 7.
class File_Mpc final : public File__Musepack
{
protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
};

/// Musepack, stream version 8. Reads the packets up to the first one of audio.
class File_MpcSv8 final : public File__Musepack
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"MPCK"}); }
    void File_Header_Read() override;
    bool Span_Header_Ready() override { return Tag_Parser_Feed(); }
    void Span_Header_Read() override;
    void Span_Data_Read() override { Packets.Read(*this); }

private:
    static const Element_Table<File_MpcSv8> Packets;

    void Stream_Header_Read();
};
