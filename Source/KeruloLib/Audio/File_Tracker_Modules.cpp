/*
 * Describes four kinds of music modules from the fixed part of their headers. Buffer_Parse calls
 * the Header_Read of the kind and finishes only if it succeeds. The readers that need values take
 * them into locals and check the span before Module_Accept, so a header cut short sets nothing.
 * The Audio streams are created after that.
 */
#include "KeruloLib/Audio/File_Tracker_Modules.h"

#include <algorithm>

namespace
{
constexpr size_t Mod_Header_Size = 1084;

/// "3.20": the minor version is two digits in binary-coded decimal.
Text_String Version_Text(uint8_t Major, uint8_t Minor)
{
    auto Text = Text_String::Number_Make(Major);
    Text += u'.';
    // Both digits are written even when the first is 0: a minor byte of 0x04 gives "04", not "4".
    Text += Text_String::Number_Make(Minor >> 4);
    Text += Text_String::Number_Make(Minor & 0xF);
    return Text;
}

Text_String Blanks_Strip(Text_String Text)
{
    Text.Left_Strip(u' ');
    Text.Right_Strip(u' ');
    return Text;
}
}

void File__Tracker_Module::Buffer_Parse()
{
    if (Header_Read())
        Parse_Finish();
}

void File__Tracker_Module::Module_Accept(std::u16string_view Format)
{
    Parse_Accept();
    Stream_Field_Set(General_Format, Format);
}

// ---- MOD

bool File_Module::File_Header_Probe()
{
    // The signature is the last four bytes of the header, at offset 1084 - 4 = 1080, so a module
    // can't be known from its first bytes.
    return Signature_Probe(
        {"M.K.", "M!K!", "4CHN", "6CHN", "8CHN", "FLT4", "FLT8", "6chN", "8chN", "fLT4", "fLT8"}, Mod_Header_Size - 4);
}

bool File_Module::Header_Read()
{
    Module_Accept(u"Module");
    Stream_Create(Stream_Kind::Audio);
    return true;
}

// ---- S3M

bool File_ScreamTracker3::Header_Read()
{
    const auto Name = Buffer_Read_Text_Local(28);
    Buffer_Skip_Bytes(12);
    const auto Minor = Buffer_Read_Int8();
    const auto Tracker_And_Major = Buffer_Read_Int8();
    Buffer_Skip_Bytes(8);
    const auto Tempo = Buffer_Read_Int8();
    Buffer_Skip_Bytes(13);
    if (!Span_Is_Healthy())
        return false;

    Module_Accept(u"Scream Tracker 3");
    Stream_Field_Set(General_Track, Name);
    // The high four bits tell the tracker, the low four the major version: 0x13 with a minor byte
    // of 0x20 gives "Scream Tracker 3.20". Other trackers leave the field unset.
    if (Tracker_And_Major >> 4 == 1)
        Stream_Field_Set(
            General_Encoded_Application, u"Scream Tracker " + Version_Text(Tracker_And_Major & 0xF, Minor));
    Stream_Field_Set_Named({Stream_Kind::General, 0}, u"BPM", Tempo);
    Stream_Create(Stream_Kind::Audio);
    return true;
}

// ---- IT

bool File_ImpulseTracker::Header_Read()
{
    Buffer_Skip_Bytes(4);
    const auto Name = Buffer_Read_Text_Local(26);
    Buffer_Skip_Bytes(10);
    const auto Created_Minor = Buffer_Read_Int8();
    const auto Created_Major = Buffer_Read_Int8();
    const auto Compatible_Minor = Buffer_Read_Int8();
    const auto Compatible_Major = Buffer_Read_Int8();
    const auto Is_Stereo = (Buffer_Read_Int16LE() & 1) != 0;
    Buffer_Skip_Bytes(5);
    const auto Tempo = Buffer_Read_Int8();
    Buffer_Skip_Bytes(13);
    if (!Span_Is_Healthy())
        return false;

    Module_Accept(u"Impulse Tracker");
    // The file has two versions: the one it is compatible with goes to the format, the one it was
    // created with to the application. The minor byte comes first, so 0x14 and 0x02 give "2.14".
    Stream_Field_Set(General_Format_Version, u"Version " + Version_Text(Compatible_Major, Compatible_Minor));
    Stream_Field_Set(General_Track, Name);
    Stream_Field_Set(General_Encoded_Application, u"Impulse Tracker " + Version_Text(Created_Major, Created_Minor));
    Stream_Field_Set_Named({Stream_Kind::General, 0}, u"BPM", Tempo);
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Channel_s_, Is_Stereo ? 2 : 1);
    return true;
}

// ---- XM

bool File_ExtendedModule::Header_Read()
{
    constexpr uint16_t Channels_Limit = 256; // well above the 32 of the format

    Buffer_Skip_Bytes(17);
    const auto Name = Blanks_Strip(Buffer_Read_Text_Local(20));
    Buffer_Skip_Bytes(1);
    const auto Tracker = Blanks_Strip(Buffer_Read_Text_Local(20));
    const auto Minor = Buffer_Read_Int8();
    const auto Major = Buffer_Read_Int8();
    Buffer_Skip_Bytes(8);
    const auto Channels = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(6);
    const auto Tempo = Buffer_Read_Int16LE();
    const auto Beats = Buffer_Read_Int16LE();
    if (!Span_Is_Healthy())
        return false;

    Module_Accept(u"Extended Module");
    auto Version = u"Version" + Text_String::Number_Make(Major);
    // The minor version is a plain number here, not binary-coded decimal, so Version_Text doesn't
    // fit: 4 has to be padded to "04", and 10 stays as it is.
    Version += Minor < 10 ? u".0" : u".";
    Version += Text_String::Number_Make(Minor);
    Stream_Field_Set(General_Format_Version, Version);
    Stream_Field_Set(General_Track, Name);
    Stream_Field_Set(General_Encoded_Application, Tracker);
    Stream_Field_Set_Named({Stream_Kind::General, 0}, u"Tempo", Tempo);
    Stream_Field_Set_Named({Stream_Kind::General, 0}, u"BPM", Beats);
    // One stream for each channel. The file can say up to 65535, and the limit keeps a damaged
    // count from creating so many.
    for (uint16_t Channel = 0; Channel < std::min(Channels, Channels_Limit); Channel++)
        Stream_Create(Stream_Kind::Audio);
    return true;
}
