/*
 * Recognises archives by signature, or Tar by a check of its header, then sets the format and
 * finishes without unpacking.
 */
#include "KeruloLib/Misc/File_Archives.h"

#include "KeruloLib/Framework/Known_Signatures.h"

bool File_Archive::File_Header_Probe()
{
    constexpr size_t Size_Least = 8; ///< of every one of them
    return Signature_Probe({Signature}, Offset) && Span_Left() >= Size_Least;
}

void File_Archive::Buffer_Parse()
{
    Parse_Accept();
    Stream_Field_Set(General_Format, Format);
    Parse_Finish();
}

void File_Tar::Buffer_Parse()
{
    // Waits only while more input can come; at the end of the input the check decides on what
    // there is.
    if (Span_Left() < Tar_Header_Size && Buffer_Origin + Buffer_Length < Input_Size)
    {
        Span_Wait_More();
        return;
    }
    if (!Tar_Header_Check({Buffer_Data, Buffer_Length}))
    {
        Parse_Reject();
        return;
    }
    Parse_Accept();
    Stream_Field_Set(General_Format, u"Tar");
    Parse_Finish();
}
