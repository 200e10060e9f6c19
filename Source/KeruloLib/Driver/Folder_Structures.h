#pragma once

#include "TobalLib/Text_List.h"

/// Discs and cards that keep one recording in many files. In a listing the names of such files are replaced by the
/// few that stand for the recording.
namespace Folder_Structures
{
/// Folds what the library has a parser for; of other structures every file stays in the list.
void Names_Fold(Text_List& Names);

void Names_Fold_Bdmv(Text_List& Names);  ///< a Blu-ray disc becomes its folder "BDMV"
void Names_Fold_P2(Text_List& Names);    ///< a card keeps the descriptions of its clips
void Names_Fold_Xdcam(Text_List& Names); ///< a disc keeps the descriptions of its clips
}
