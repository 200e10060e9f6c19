/*
 * Sorts user data by its first bytes and passes it to a parser for captions, active format or
 * bars, or reads it as the encoder's text. Parsers are opened when their first data comes, and
 * Carrier_Feed hands them timing and aspect ratio before the bytes. ATSC and SCTE 20 captions pass
 * through Caption_Hold, which keeps them in Frames until the frames shown earlier have come;
 * Captions_Next marks how far each carriage was told. The other data is fed at once.
 */
#include "KeruloLib/Video/Encoder_Text.h"
#include "KeruloLib/Video/File_Mpegv.h"

#include <algorithm>
#include <string_view>

using namespace std::string_view_literals;

namespace
{
// Longer payloads are cut, so with two to a frame and carriage the memory held for each frame
// stays bounded.
constexpr size_t Caption_Payload_Limit = 128;
constexpr size_t Captions_Limit = 8; ///< of a picture, where two of each carriage are the most there are
constexpr size_t Frames_Late = 8;    ///< captions wait for those of so many frames
}

std::vector<File__Analyze*> File_Mpegv::Carriers() const
{
    // The pointers are borrowed: the members keep ownership.
    std::vector<File__Analyze*> Found = {Cc_Transport.get(), Dvd_Cc_Transport.get(), Scte20_Parser.get(),
        Afd_Parser.get(), Bar_Parser.get(), Cdp_Parser.get(), Afd_Anc_Parser.get()};
    std::erase(Found, nullptr);
    return Found;
}

template<class Parser, class... Arguments>
void File_Mpegv::Carrier_Open(std::unique_ptr<Parser>& Carrier, Arguments... Kind)
{
    if (Carrier)
        return;
    Carrier = std::make_unique<Parser>(Kind...);
    Subparser_Open(Carrier.get());
}

void File_Mpegv::Carrier_Feed(File__Analyze& Carrier, std::span<const uint8_t> Bytes)
{
    // Caption_Payload keeps no times, so a payload that was held gets those of the moment it is
    // fed.
    if (Carrier.Timing_Wanted)
    {
        Carrier.Timing_Reference = Timing_Reference;
        Carrier.Timing_Presentation = Timing_Presentation;
        Carrier.Timing_Decoding = Timing_Decoding;
    }
    // Only caption parsers have this. It is set for each feed because later headers may change the
    // ratio.
    if (auto* const Captions = dynamic_cast<File__Captions*>(&Carrier))
        Captions->Display_Aspect = static_cast<float>(Display_Aspect_Ratio());
    Subparser_Feed_Buffer(&Carrier, Bytes.data(), Bytes.size());
}

void File_Mpegv::User_Data_Read()
{
    if (Span_Left() < 4)
        return;
    const auto Bytes = Buffer_Read_Span(Span_Left());
    // Goes back to the signature, so that the branches below can skip and read from the start
    // again.
    Span_Offset = 0;
    const std::string_view Signature(reinterpret_cast<const char*>(Bytes.data()), 4);
    if (Signature == "CC\x01\xF8"sv)
    {
        Carrier_Open(Dvd_Cc_Transport, File_DtvccTransport::Carrier::Dvd);
        Carrier_Feed(*Dvd_Cc_Transport, Bytes.subspan(4));
    }
    else if (Signature == "DTG1"sv)
    {
        Carrier_Open(Afd_Parser, File_AfdBarData::Carrier::Afd);
        Carrier_Feed(*Afd_Parser, Bytes.subspan(4));
    }
    else if (Signature == "GA94"sv)
    {
        // Four bytes of signature and one of type come before the data. Bar data is passed as a
        // subspan from byte 5, while Caption_Hold reads on from the current offset.
        Buffer_Skip_Bytes(4);
        const uint8_t Type = Buffer_Read_Int8();
        if (Type == 3)
        {
            Carrier_Open(Cc_Transport, File_DtvccTransport::Carrier::Atsc);
            Caption_Hold(Atsc);
        }
        else if (Type == 6)
        {
            Carrier_Open(Bar_Parser, File_AfdBarData::Carrier::Bars);
            Carrier_Feed(*Bar_Parser, Bytes.subspan(5));
        }
    }
    else if (Bytes.front() == 3)
    {
        Buffer_Skip_Bytes(1);
        Carrier_Open(Scte20_Parser);
        Caption_Hold(Scte_20);
    }
    else
        Encoder_Text_Read();
}

/// Pictures come in the order in which they are decoded, captions are read in the order in which they are shown.
void File_Mpegv::Caption_Hold(Caption_Carriage Carriage)
{
    if (!Picture.Temporal_Reference || ++Picture.Captions > Captions_Limit)
        return; // of no picture, or made to keep the parser busy
    const auto Bytes = Buffer_Read_Span(std::min(Span_Left(), Caption_Payload_Limit));
    Caption_Payload Payload{{Bytes.begin(), Bytes.end()}, Picture.Structure, Picture.Top_Field_First};

    // The picture must already have its entry in Frames. With a base of 12, temporal_reference 3
    // is frame 15.
    const size_t Index = Frames_Base + *Picture.Temporal_Reference;
    size_t& Next = Captions_Next[Carriage];
    if (Index < Next)
    {
        Caption_Feed(Carriage, Payload); // of the second field, for one
        return;
    }
    const auto Is_Ready = [&](const Frame& Shown) { return Shown.Seen && !Shown.Captions[Carriage].empty(); };
    // With Next at 4 and a payload for frame 13, 12 < 13 ends the wait. The loop walks back from
    // 13 over the unbroken run of ready frames: if 11 and 12 are ready and 10 is not, Next becomes
    // 11.
    if (Next + Frames_Late < Index)
    {
        // Some frames have no captions: no longer waits for them.
        size_t First = Index;
        while (First > Next && Is_Ready(Frames[First - 1]))
            First--;
        Next = First;
    }
    auto& Held = Frames[Index].Captions[Carriage];
    if (Held.size() < 2)
        Held.push_back(std::move(Payload));

    // Pictures decoded as 0, 3, 1, 2 show the effect: 0 is told at once, 3 and 1 wait, and 2
    // closes the gap, so that 1, 2 and 3 are told in order.
    if (std::all_of(Frames.begin() + static_cast<ptrdiff_t>(Next), Frames.end(), Is_Ready))
        Captions_Show(Carriage);
}

/// Those of all frames that were read.
void File_Mpegv::Captions_Show(Caption_Carriage Carriage)
{
    // Next is a reference, so the progress is kept. It ends behind the last frame, which is why a
    // second payload for that frame is fed directly by Caption_Hold.
    for (size_t& Next = Captions_Next[Carriage]; Next < Frames.size(); Next++)
        for (const auto& Payload : Frames[Next].Captions[Carriage])
            Caption_Feed(Carriage, Payload);
}

void File_Mpegv::Caption_Feed(Caption_Carriage Carriage, const Caption_Payload& Payload)
{
    if (Carriage == Atsc)
    {
        Carrier_Feed(*Cc_Transport, Payload.Bytes);
        return;
    }
    // Structure and field order are those of the picture that carried the payload, as other
    // pictures may have been read since.
    Scte20_Parser->Picture_Structure = Payload.Picture_Structure;
    Scte20_Parser->Top_Field_First = Payload.Top_Field_First;
    Scte20_Parser->Progressive_Sequence = Sequence_More.Progressive;
    Carrier_Feed(*Scte20_Parser, Payload.Bytes);
}

void File_Mpegv::Ancillary_Take()
{
    // One packet for each call. It is removed only after feeding because the parser reads straight
    // from the front of the queue.
    if (Anc_Cdp_Queue && !Anc_Cdp_Queue->empty())
    {
        Carrier_Open(Cdp_Parser);
        Carrier_Feed(*Cdp_Parser, Anc_Cdp_Queue->front());
        Anc_Cdp_Queue->pop_front();
    }
    if (Anc_Afd_Queue && !Anc_Afd_Queue->empty())
    {
        Carrier_Open(Afd_Anc_Parser, File_AfdBarData::Carrier::Ancillary);
        Carrier_Feed(*Afd_Anc_Parser, Anc_Afd_Queue->front());
        Anc_Afd_Queue->pop_front();
    }
}

// ---- What encoders write about themselves

void File_Mpegv::Encoder_Text_Read()
{
    if (Is_Filled() || !Tag_Is_Wanted())
        return;
    auto [Text, Rest] = Encoder_Text_Find(Buffer_Read_Span(Span_Left()));
    if (std::ranges::any_of(Rest, [](uint8_t Byte) { return Byte != 0; }))
        return; // letters by chance
    Text.Left_Strip(u'0');
    if (Text.empty())
        return;
    // A text that starts with "build" continues the one before: "Name 1.0" and "build 5" become
    // "Name 1.0 build 5". Other texts replace it.
    if (Text.starts_with(u"build") && !Library_Text.empty())
        Library_Text += u" " + Text;
    else
        Library_Text = Text;
    Encoder_Name_Set(Text);
}

void File_Mpegv::Encoder_Name_Set(const Text_String& Latest)
{
    if (Latest.starts_with(u"Created with Nero"))
    {
        Library_Name = u"Ahead Nero";
        return;
    }
    // The first match wins, so the general "encoded by TMPGEnc " has to stay behind the longer
    // beginnings that it would also match. "encoded by TMPGEnc (ver. 2.5)" gives version 2.5, cut
    // at the bracket.
    static constexpr struct
    {
        std::u16string_view Begin;
        std::u16string_view Version_Begin;
        std::u16string_view Version_End; ///< empty: the rest
        std::u16string_view Name;
    } Encoders[] = {
        {u"encoded by avi2mpg1 ver ", u"encoded by avi2mpg1 ver ", u"", u"avi2mpg1"},
        {u"encoded by TMPGEnc (ver. ", u"encoded by TMPGEnc (ver. ", u")", u"TMPGEnc"},
        {u"encoded by TMPGEnc 4.0 XPress Version. ", u"encoded by TMPGEnc 4.0 XPress Version. ", u"",
            u"TMPGEnc XPress"},
        {u"encoded by TMPGEnc MPEG Editor ", u"Version. ", u"", u"TMPGEnc MPEG Editor"},
        {u"encoded by TMPGEnc ", u"encoded by TMPGEnc ", u"", u"TMPGEnc"},
        {u"MPEG Encoder v", u"MPEG Encoder v", u" by", u"MPEG Encoder"},
    };
    for (const auto& Encoder : Encoders)
        if (Library_Text.starts_with(Encoder.Begin))
        {
            Library_Name = Encoder.Name;
            Library_Version = Library_Text.Between_Extract(Encoder.Version_Begin, Encoder.Version_End, 0,
                Encoder.Version_End.empty() ? Text_Option::Take_Rest : Text_Option::None);
            return;
        }
    // For unknown encoders the whole text serves as the name.
    Library_Name = Library_Text;
}
