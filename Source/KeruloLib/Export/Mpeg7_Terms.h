#pragma once

#include "KeruloLib/Export/Document_Source.h"

/// Terms of the classification schemes of MPEG-7 (ISO/IEC 15938-5, annex B). A code is level 1 * 10000 + level 2 * 100
/// + level 3; 0 means that no term fits. Codes from 500000 belong to schemes of this library.
namespace Mpeg7_Terms
{
inline constexpr uint32_t First_Own_Code = 500000;

std::string Id(uint32_t Code); ///< "2.1"

std::string_view Content_Type(const Document_Source& Source);
uint32_t Content_Code(const Document_Source& Source);
std::string_view Content_Name(uint32_t Code);

uint32_t FileFormat_Code(const Document_Source& Source);
std::string FileFormat_Name(uint32_t Code, const Document_Source& Source);

uint32_t System_Code(const Document_Source& Source);
std::string_view System_Name(uint32_t Code);

uint32_t VisualCoding_Code(const Document_Source& Source, size_t Pos);
std::string VisualCoding_Name(uint32_t Code, const Document_Source& Source, size_t Pos);
std::string_view ColorDomain(const Document_Source& Source, size_t Pos);

uint32_t AudioCoding_Code(const Document_Source& Source, size_t Pos);
std::string AudioCoding_Name(uint32_t Code, const Document_Source& Source, size_t Pos);
uint32_t AudioPresentation_Code(const Document_Source& Source, size_t Pos);
std::string_view AudioPresentation_Name(uint32_t Code);
std::string_view Emphasis(const Document_Source& Source, size_t Pos);
}
