/*
 * Turns what the units have told into the fields of one Video stream, and closes the captions at
 * the end. Streams_Populate creates the stream first, then lets the other methods fill it from the
 * last sequence set, the picture counters and the encoder's texts. Their order matters:
 * Buffer_Populate gives a bit rate only where Encoder_Populate has not set one. Streams_Conclude
 * shows the pictures that still wait, so that their captions get out before the caption streams
 * are merged.
 */
#include "KeruloLib/Video/File_Avc.h"

#include "KeruloLib/Framework/Video_Scan.h"
#include "KeruloLib/Video/Avc_Names.h"
#include "KeruloLib/Video/Picture_Groups.h"

#include <algorithm>

namespace
{
constexpr auto Replace = Field_Write::Replace;

/// Width of a pixel by its height (H.264, table E-1).
constexpr double Pixel_Ratios[] = {1, 1, 12.0 / 11, 10.0 / 11, 16.0 / 11, 40.0 / 33, 24.0 / 11, 20.0 / 11, 32.0 / 11,
    80.0 / 33, 18.0 / 11, 15.0 / 11, 64.0 / 33, 160.0 / 99, 4.0 / 3, 3.0 / 2, 2};
// Indexed by Video_Format, which has to stay below 8. The empty name at 5, the default, leaves the
// field out.
constexpr std::u16string_view Video_Formats[] = {
    u"Component", u"PAL", u"NTSC", u"SECAM", u"MAC", u"", u"Reserved", u"Reserved"};
// Indexed by Chroma_Format, which has to stay within 0 to 3.
constexpr std::u16string_view Chroma_Formats[] = {u"monochrome", u"4:2:0", u"4:2:2", u"4:4:4"};
constexpr double Frame_Rate_Maximum = 120; ///< more is the clock of a container
}

void File_Avc::Streams_Populate()
{
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"AVC");
    Stream_Field_Set(Video_Codec, u"AVC");
    // Takes the set with the lowest number, as the map is sorted by it. The map must not be empty,
    // which both callers check.
    const auto Profile_Name = [](const auto& Profiles) {
        const auto& [Profile, Level] = Profiles.begin()->second;
        return Text_String(Avc_Profile_Name(Profile)) + u"@L" + Avc_Level_Name(Level);
    };
    if (!Subset_Profiles.empty())
    {
        Stream_Field_Set(Video_Format_Profile, Profile_Name(Subset_Profiles));
        Stream_Field_Set(Video_MultiView_Count, View_Count);
    }
    if (!Sequence_Profiles.empty())
    {
        Stream_Field_Set(Video_Format_Profile, Profile_Name(Sequence_Profiles));
        Stream_Field_Set(Video_Codec_Profile, Profile_Name(Sequence_Profiles));
    }
    Size_Populate();
    Frame_Rate_Populate();
    Stream_Field_Set(Video_Colorimetry, Chroma_Formats[Sequence.Chroma_Format]);
    Scan_Populate();
    Encoder_Populate();
    Settings_Populate();
    // A value without a name leaves its field out.
    for (const auto& [Field, Name] :
        {std::pair(u"colour_primaries", Avc_Name_Find(Avc_Colour_Primaries, Sequence.Colour_Primaries)),
            {u"transfer_characteristics", Avc_Name_Find(Avc_Transfers, Sequence.Transfer)},
            {u"matrix_coefficients", Avc_Name_Find(Avc_Matrices, Sequence.Matrix)}})
        if (!Name.empty())
            Stream_Field_Set_Named({Stream_Kind::Video, 0}, Field, Name);
    // With a configuration record, the buffer and the rates of the reference decoder are not
    // given.
    if (!Config_Done)
        Buffer_Populate();
    // True only if the input goes on beyond the buffer. When the buffer already reaches the end of
    // the input, it is false.
    Units_Unwanted = Buffer_Origin + Buffer_Length < Input_Size;
}

// Sizes are counted in macroblocks of 16 pixels, and in rows of one field unless Frames_Only is
// set. Cropping is counted in chroma samples: 4:2:0 halves them both ways, 4:2:2 only across. For
// 1080 lines in frames, 68 units make 1088 and a crop of 4 takes away 4 * 2 = 8. With fields, 34 *
// 16 * 2 is 1088 too, and a crop of 2 takes away 2 * 2 * 2 = 8.
void File_Avc::Size_Populate()
{
    const bool Is_Subsampled = Sequence.Chroma_Format == 1 || Sequence.Chroma_Format == 2;
    const uint64_t Rows = Sequence.Frames_Only ? 1 : 2;
    const uint64_t Cropped_Width = Sequence.Crop_Horizontal * (Is_Subsampled ? 2 : 1);
    const uint64_t Cropped_Height = Sequence.Crop_Vertical * (Sequence.Chroma_Format == 1 ? 2 : 1) * Rows;
    const uint64_t Width = Sequence.Width_Units * 16;
    const uint64_t Height = Sequence.Height_Units * 16 * Rows;
    // The numbers are unsigned, so a crop larger than the picture would wrap around, and an equal
    // one would divide by zero below. This also catches a size of 0. The ratios and the standard
    // are then left out as well.
    if (Cropped_Width >= Width || Cropped_Height >= Height)
        return;
    Stream_Field_Set(Video_Width, Width - Cropped_Width);
    Stream_Field_Set(Video_Height, Height - Cropped_Height);

    double Ratio = 1;
    // Values beyond the table use the explicit width and height; if one of these is 0, the pixels
    // count as square.
    if (Sequence.Aspect_Ratio < std::size(Pixel_Ratios))
        Ratio = Pixel_Ratios[Sequence.Aspect_Ratio];
    else if (Sequence.Aspect_Width && Sequence.Aspect_Height)
        Ratio = static_cast<double>(Sequence.Aspect_Width) / Sequence.Aspect_Height;
    Stream_Field_Set(Video_PixelAspectRatio, Ratio, Replace);
    // For 720 x 576 with Aspect_Ratio 2, this is 720 * 12 / 11 / 576, about 1.364.
    Stream_Field_Set(Video_DisplayAspectRatio,
        static_cast<double>(Width - Cropped_Width) * Ratio / static_cast<double>(Height - Cropped_Height), Replace);
    if (const auto Standard = Video_Formats[Sequence.Video_Format]; !Standard.empty())
        Stream_Field_Set(Video_Standard, Standard);
}

void File_Avc::Frame_Rate_Populate()
{
    // If either is 0, no rate is given, which also avoids a division by zero. A Time_Scale of
    // 120000 with Tick_Units of 1001 gives about 59.94, and about 29.97 with a Frame_Repeat of 2.
    if (Sequence.Tick_Units && Sequence.Time_Scale)
    {
        // A tick is a field's time.
        const double Rate = Sequence.Time_Scale / 2.0 / Sequence.Tick_Units / Frame_Repeat;
        // A Time_Scale of 90000 with Tick_Units of 1 would give 45000 and is dropped.
        if (Rate <= Frame_Rate_Maximum)
            Stream_Field_Set(Video_FrameRate, Rate);
    }
    if (Frame_Repeat > 1)
        for (const Field_Ref Field : {Field_Ref(Video_Format_Settings_FrameMode), Field_Ref(Video_Format_Settings)})
            Stream_Field_Set(Field, Frame_Repeat == 2 ? u"Frame doubling" : u"Frame tripling");
}

void File_Avc::Scan_Populate()
{
    // Only fields coded apart count here. Top_Shown_Count and Bottom_Shown_Count do not make a
    // video interlaced, but they help to decide the field order once it is.
    const bool Has_Fields = Top_First_Count || Bottom_First_Count;
    // The sequence set only permits the mixing of fields and frames within a picture, so at least
    // one frame picture must have been seen too.
    const bool Is_Adaptive = Sequence.Is_Adaptive && Frame_Picture_Count;
    if (Is_Adaptive || Has_Fields)
        Video_Scan_Set(*this, Is_Adaptive ? u"MBAFF" : u"Interlaced",
            Field_Order_Name(Top_First_Count + Top_Shown_Count, Bottom_First_Count + Bottom_Shown_Count));
    else
        Video_Scan_Set(*this, u"Progressive"); // film shown as video has fields too
    if (const auto Name = Picture_Groups_Name(Picture_Types(), Frame_Count, Frame_Count >= 10 * Frame_Count_Limit);
        !Name.empty())
        Stream_Field_Set(Video_Format_Settings_GOP, Name);
}

void File_Avc::Encoder_Populate()
{
    // Pointers keep the texts from being copied into the list. Empty ones set no field, so that
    // Buffer_Populate can still give the nominal bit rate.
    for (const auto& [Field, Text] : {std::pair(Field_Ref(Video_Encoded_Library), &Library_Text),
             {Video_Encoded_Library_Name, &Library_Name}, {Video_Encoded_Library_Version, &Library_Version},
             {Video_Encoded_Library_Date, &Library_Date}, {Video_Encoded_Library_Settings, &Library_Settings_Text},
             {Video_BitRate_Nominal, &Nominal_Bit_Rate}, {Video_MuxingMode, &Container_Profile}})
        if (!Text->empty())
            Stream_Field_Set(Field, *Text);
}

void File_Avc::Settings_Populate()
{
    const auto* const Arithmetic = Is_Arithmetic ? u"Yes" : u"No";
    const Text_String References = Text_String::Number_Make(Sequence.Reference_Frames);
    // The summaries mention CABAC only when it is used, while the fields of its own below say "No"
    // as well.
    for (const Field_Ref Settings_Field : {Field_Ref(Video_Format_Settings), Field_Ref(Video_Codec_Settings)})
    {
        if (Is_Arithmetic)
            Stream_Field_Set(Settings_Field, u"CABAC");
        if (Sequence.Reference_Frames)
            Stream_Field_Set(Settings_Field, References + u" Ref Frames");
    }
    Stream_Field_Set(Video_Format_Settings_CABAC, Arithmetic);
    Stream_Field_Set(Video_Codec_Settings_CABAC, Arithmetic);
    if (Sequence.Reference_Frames)
    {
        Stream_Field_Set(Video_Format_Settings_RefFrames, References);
        Stream_Field_Set(Video_Codec_Settings_RefFrames, References);
    }
    // There is one field for both depths, so 10 bits for luma with 8 for chroma give none.
    if (Sequence.Luma_Bits == Sequence.Chroma_Bits)
        Stream_Field_Set(Video_Resolution, Sequence.Luma_Bits);
}

void File_Avc::Buffer_Populate()
{
    const auto& Hrd = Sequence.Hrd;
    if (Hrd.empty())
        return;
    // Compares one member of all entries with that of the first, so the list must not be empty
    // here.
    const auto Is_Equal = [&Hrd](auto Member) {
        return std::ranges::all_of(Hrd, [&](const auto& Entry) { return Entry.*Member == Hrd.front().*Member; });
    };
    // Given in bytes: 8000000 bits become 1000000. Equal sizes are set once, differing ones entry
    // by entry.
    for (const auto& Entry : Hrd)
    {
        Stream_Field_Set(Video_BufferSize, Entry.Buffer_Size / 8);
        if (Is_Equal(&Hrd_Entry::Buffer_Size))
            break;
    }
    // Schedules of both kinds have no common mode, so neither a mode nor a rate is given. The
    // buffer sizes stay.
    if (!Is_Equal(&Hrd_Entry::Is_Constant))
        return;
    const bool Is_Constant = Hrd.front().Is_Constant;
    Stream_Field_Set(Video_BitRate_Mode, Is_Constant ? u"CBR" : u"VBR");
    const Field_Ref Field = Is_Constant ? Field_Ref(Video_BitRate_Nominal) : Field_Ref(Video_BitRate_Maximum);
    // A rate that the encoder named itself goes before this one. Differing rates give none.
    if (Is_Equal(&Hrd_Entry::Bit_Rate) && Stream_Field_Get(0, Field).empty())
        Stream_Field_Set(Field, Hrd.front().Bit_Rate);
}

void File_Avc::Streams_Conclude()
{
    // Has to come before the return below, since the last picture must be ended whether there are
    // captions or not.
    Duplicate.Picture_End();
    if (!Captions)
        return;
    // The last picture is still in Current, as no other came after it. Without a frame, Current is
    // only a default picture and must not be shown.
    if (Frame_Count)
        Picture_Insert(Waiting, std::move(Current));
    // No later picture can come before these any more, so all of them are shown, however many
    // normally wait.
    Pictures_Show(Waiting.size());
    // Must follow the last captions fed and precede the merge, so that the streams taken over are
    // complete.
    Captions->Parse_Finish();
    Subparser_Streams_Merge(Captions.get());
}
