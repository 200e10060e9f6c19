#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The base of parsers whose elements begin with the start code prefix 00 00 01 and a byte that says what they are: the
/// code of the element. An element reaches up to the next prefix; with Payload_Whole, or where the input ends, the last
/// one reaches up to the buffer's end.
class File__Start_Codes : public File__Analyze
{
public:
    File__Start_Codes() { Sync_Required = true; }

protected:
    bool File_Header_Probe() override { return Foreign_Signature_Check(); }
    bool Sync_Seek() override { return Start_Code_Seek(); }
    bool Sync_Verify() override;
    void Span_Header_Read() override;

    /// Start codes that aren't wanted are passed over with what follows them: after damage, or before the headers that
    /// they depend on.
    virtual bool Code_Wanted(uint8_t /*Code*/) const { return true; }
    /// Headers are padded with zeros up to the next start code.
    void Zeros_Expect();

    /// Sets the element's length; false when the next prefix isn't in the buffer yet.
    bool Start_Code_Span_Size();

private:
    bool Code_Count();

    size_t Unaccepted_Codes = 0; ///< met before the parser has accepted
};
