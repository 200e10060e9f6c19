#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "Support/Media.h"

using namespace std::string_literals;

namespace
{
/// What an audio stream is, whatever holds it.
std::string Description(const std::filesystem::path& File)
{
    Kerulo_Internal Analysis;
    Analysis.Analysis_Start(Text_String::Utf8_Make(File.native()));
    std::string Result;
    for (const auto* Name : {u"Format", u"Format_Profile", u"Format_Settings", u"Codec", u"BitRate_Mode", u"BitRate",
             u"Channel(s)", u"ChannelPositions", u"SamplingRate", u"Resolution", u"Format_Settings_Floor"})
    {
        if (Name == u"BitRate"s && Result.starts_with("Format=Vorbis\n"))
            continue; // only some containers know more than the nominal one
        Result += Text_String(Name).Utf8_Encode() + "=" +
                  Analysis.Field_By_Name(Stream_Kind::Audio, 0, Name).Utf8_Encode() + "\n";
    }
    return Result;
}
}

TEST(Audio_In_Containers, Described_Like_The_Stream)
{
    const std::string Pcm = "-f lavfi -i sine=sample_rate=48000:duration=2 -ac 2 -c:a pcm_s16le";
    EXPECT_EQ(Description(Media_Make(Pcm, "wav")), Description(Media_Make(Pcm, "avi")));

    const struct
    {
        std::string Encoder;
        const char* Extension;
        std::vector<const char*> Containers;
    } Cases[] = {
        {"-ac 2 -c:a ac3", "ac3", {"avi", "wav", "mov", "mp4"}},
        {"-ac 6 -c:a ac3", "ac3", {"avi", "wav", "mov", "mp4"}},
        {"-ac 6 -c:a eac3", "eac3", {"avi", "wav", "mov", "mp4"}},
        // Fewer frames than a file of their own needs to be sure.
        {"-ac 2 -c:a libmp3lame -t 0.5", "mp3", {"avi", "wav", "mov", "mp4"}},
        {"-ac 2 -c:a mp2 -t 0.5", "mp2", {"avi", "wav", "mov"}},
        {"-ac 2 -c:a libvorbis", "oga", {"avi", "mov", "mp4"}},
        {"-ac 2 -c:a flac", "flac", {"wav", "mp4"}},
        {"-ac 6 -c:a dca -strict -2 -b:a 768k", "dts", {"avi", "wav", "mov", "mp4"}},
    };
    for (const auto& [Encoder, Extension, Containers] : Cases)
    {
        const auto Arguments = "-f lavfi -i sine=sample_rate=48000:duration=2 " + Encoder;
        const auto Stream = Media_Make(Arguments, Extension);
        const auto Expected = Description(Stream);
        EXPECT_NE(Expected.find("SamplingRate=48000"), std::string::npos) << Encoder;
        for (const auto* Container : Containers)
            EXPECT_EQ(Description(Media_Make("-i '" + Stream.native() + "' -c copy -strict -2", Container)), Expected)
                << Encoder << " in " << Container;
    }

    // AVI counts whole frames, and without pictures has no other length.
    const auto Flac = Description(Media_Make("-f lavfi -i sine=sample_rate=48000:duration=20 -ac 2 -c:a flac", "avi"));
    EXPECT_NE(Flac.find("Codec=FLAC\nBitRate_Mode=VBR\nBitRate=1"), std::string::npos) << Flac;
}

/// A pure tone holds what looks like the header of a frame; more than two channels need the larger header of WAVE.
TEST(Audio_In_Containers, Aac_Beside_Its_Configuration)
{
    for (const std::string Channels : {"2", "6"})
        for (const auto* Container : {"avi", "wav", "asf"})
        {
            const auto Found =
                Description(Media_Make("-f lavfi -i sine=440:r=48000:d=30 -c:a aac -ac " + Channels, Container));
            for (const auto& Line : {"Format_Profile=LC\n"s, "Channel(s)=" + Channels + "\n", "SamplingRate=48000\n"s})
                EXPECT_NE(Found.find(Line), std::string::npos) << Container << "\n" << Found;
        }
}

/// Films do, and the first frames of a variable rate are all of the lowest one.
TEST(Audio_In_Containers, Begins_With_Silence)
{
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    for (const auto* Container : {"avi", "mkv", "mp4", "flv"})
    {
        const auto Found = Description(Media_Make("-f lavfi -i testsrc2=size=64x64:rate=25:duration=12 -f lavfi -i "
                                                  "'aevalsrc=if(lt(t\\,10)\\,0\\,random(0)):s=44100:d=12' "
                                                  "-c:v libx264 -preset ultrafast -c:a libmp3lame -q:a 4",
            Container));
        EXPECT_NE(Found.find("BitRate_Mode=VBR\n"), std::string::npos) << Container << "\n" << Found;
        EXPECT_NEAR(std::atoi(&Found[Found.find("\nBitRate=") + 9]), 39'000, 3000) << Container;
    }
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"0");
}

/// Its byte rate in the header of the stream is that of something else.
TEST(Audio_In_Containers, Adpcm_Beside_Video)
{
    for (const auto* Container : {"avi", "mkv"})
    {
        const auto Found = Description(Media_Make("-f lavfi -i testsrc2=size=64x64:rate=25:duration=2 -f lavfi -i "
                                                  "sine=sample_rate=48000:duration=2 -c:v mpeg4 -ac 2 -c:a adpcm_ms",
            Container));
        EXPECT_NE(Found.find("BitRate_Mode=CBR\nBitRate=384000\n"), std::string::npos) << Container << "\n" << Found;
    }
}

/// Without the core that goes along with it on a disc.
TEST(Audio_In_Containers, TrueHD_Alone)
{
    for (const auto* Container : {"mkv", "mp4"})
    {
        const auto Found = Description(
            Media_Make("-f lavfi -i sine=sample_rate=48000:duration=1 -ac 6 -c:a truehd -strict -2", Container));
        for (const auto* Line : {"Codec=TrueHD\nBitRate_Mode=VBR\n", "Channel(s)=6\n", "SamplingRate=48000\n"})
            EXPECT_NE(Found.find(Line), std::string::npos) << Container << "\n" << Found;
    }
}
