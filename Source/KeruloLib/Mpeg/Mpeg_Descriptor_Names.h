#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

#include <optional>
#include <span>

// The texts of what the tables of transport streams code (ISO/IEC 13818-1, ETSI EN 300 468, ATSC A/65); empty for a
// value without a meaning.

std::u16string_view Mpeg_Audio_Type_Name(uint8_t Type);
std::u16string_view Mpeg_Registration_Format(uint32_t Format_Identifier);
/// None when the registration alone doesn't tell it.
Stream_Kind Mpeg_Registration_Kind(uint32_t Format_Identifier);
Text_String Mpeg4_Audio_Profile_Level_Name(uint8_t Indication);
Text_String Mpeg_Language_Text(uint32_t Code); ///< of an ISO 639-2 code: "fr" for "fre"

std::u16string_view Dvb_Content_Genre(uint8_t Level_1, uint8_t Level_2);
std::u16string_view Dvb_Service_Type_Name(uint8_t Type);
std::u16string_view Dvb_Running_Status_Name(uint8_t Status);
std::u16string_view Dvb_Original_Network_Name(uint16_t Id);
std::u16string_view Dvb_Ac3_Channel_Text(uint8_t Number_Of_Channels);
Text_String Dvb_Date_Text(uint16_t Modified_Julian_Date); ///< "1993-10-13"
Text_String Dvb_Text_Decode(std::string_view Bytes);      ///< with or without a character table before it

std::u16string_view Atsc_Service_Type_Name(uint8_t Type);
/// A multiple_string_structure: "en:Hello - fr:Bonjour". Nothing when it ends too early.
std::optional<Text_String> Atsc_Text_Decode(std::span<const uint8_t> Bytes);

// Digits of four bits each.
Text_String Bcd_Time_Text(uint32_t Time);                 ///< "12:34:56"
Text_String Bcd_Frequency_Text(uint32_t Frequency);       ///< in Hz, from 10 kHz
Text_String Bcd_Orbital_Position_Text(uint16_t Position); ///< "19.2"
