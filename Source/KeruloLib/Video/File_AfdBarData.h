#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <optional>

/// The active format description and the bar data of a picture: each buffer is one payload. They tell which part of the
/// picture is in use. The values are kept for who asks; nothing of them is reported.
class File_AfdBarData : public File__Analyze
{
public:
    enum class Carrier : uint8_t
    {
        Afd,       ///< afd_data: the bytes behind "DTG1"
        Bars,      ///< bar_data: the bytes behind "GA94" and its type 6
        Ancillary, ///< both, in an ancillary data packet (SMPTE 2016-3)
    };

    explicit File_AfdBarData(Carrier Kind)
        : Carrier_Kind(Kind)
    {
        Payload_Whole = true;
    }

    struct Description
    {
        std::optional<uint8_t> Active_Format;
        std::optional<bool> Wide; ///< the coded frame is 16:9
        std::optional<uint16_t> Top_Bar_End;
        std::optional<uint16_t> Bottom_Bar_Start;
        std::optional<uint16_t> Left_Bar_End;
        std::optional<uint16_t> Right_Bar_Start;
    };
    const Description& Description_Read() const { return Last; } ///< of the last sound payload

protected:
    void Buffer_Parse() override;

private:
    void Afd_Read(Description& Read);
    void Bars_Read(Description& Read);

    const Carrier Carrier_Kind;
    Description Last;
};
