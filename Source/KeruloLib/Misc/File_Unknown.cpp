/*
 * Accepts as soon as the input is open, then finishes at once.
 */
#include "KeruloLib/Misc/File_Unknown.h"

void File_Unknown::Input_Opened()
{
    Parse_Accept();
    Parse_Finish();
}
