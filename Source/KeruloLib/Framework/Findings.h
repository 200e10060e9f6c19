#pragma once

/// The fields beside those of the tables by which the library tells the program what it found out. What stands here may
/// be filled by no tag.
struct Finding_Fields
{
    const char16_t* Errors_Stats = u"Errors_Stats"; ///< no tag's name may even begin with it
    const char16_t* Errors_Stats_Begin = u"Errors_Stats_Begin";
    const char16_t* Errors_Stats_03 = u"Errors_Stats_03";
    const char16_t* Errors_Stats_05 = u"Errors_Stats_05";
    const char16_t* Errors_Stats_09 = u"Errors_Stats_09";
    const char16_t* Errors_Stats_10 = u"Errors_Stats_10";
    const char16_t* Errors_Stats_End = u"Errors_Stats_End";
    const char16_t* Errors_Stats_End_03 = u"Errors_Stats_End_03";
    const char16_t* Errors_Stats_End_05 = u"Errors_Stats_End_05";
    const char16_t* FrameCount_Speed = u"FrameCount_Speed"; ///< how many frames were analysed
    const char16_t* Read_Failure = u"Read_Failure";         ///< how much of the file is missing
    const char16_t* Source_DvTracks = u"Source_DvTracks";   ///< how many there are in the file that holds the media
    const char16_t* Source_Info = u"Source_Info";           ///< whether that file is missing
};
inline constexpr Finding_Fields Finding;
