#pragma once

#include <string_view>

/// The built-in tables as they stand in the folder Tables: a line a row, cells cut at ";".
namespace Tables
{
extern const std::string_view Formats;
extern const std::string_view Codecs;
extern const std::string_view English_Terms;
extern const std::string_view Summary_Templates;

// The fields of each stream kind. Field_Constants.h names their rows.
extern const std::string_view Fields_General;
extern const std::string_view Fields_Video;
extern const std::string_view Fields_Audio;
extern const std::string_view Fields_Text;
extern const std::string_view Fields_Chapters;
extern const std::string_view Fields_Image;
extern const std::string_view Fields_Menu;

// Codec identifiers of the containers.
extern const std::string_view Matroska_Video;
extern const std::string_view Matroska_Audio;
extern const std::string_view Matroska_Text;
extern const std::string_view Mpeg4_Brands;
extern const std::string_view Mpeg4_Video;
extern const std::string_view Mpeg4_Audio;
extern const std::string_view Mpeg4_Text;
extern const std::string_view Real_Video;
extern const std::string_view Real_Audio;
extern const std::string_view Riff_Video;
extern const std::string_view Riff_Audio;
extern const std::string_view Riff_Text;

extern const std::string_view Iso639_Long_To_Short;
extern const std::string_view Iso639_Short_To_Long; ///< the same rows, their two cells swapped

// Releases of encoders.
extern const std::string_view DivX_Versions;
extern const std::string_view XviD_Versions;
extern const std::string_view Avc_Encoder_Versions;
extern const std::string_view Vorbis_Versions;
} // namespace Tables
