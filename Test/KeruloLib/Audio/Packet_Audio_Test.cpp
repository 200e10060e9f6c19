#include "KeruloLib/Audio/File_Aes3.h"
#include "KeruloLib/Audio/File_Ps2Audio.h"
#include "KeruloLib/Framework/Feed_Help.h"

#include <optional>

// Audio that only the packets of an MPEG stream carry.

TEST(File_Aes3, Sampling_Rate_Follows_From_The_Times)
{
    const struct
    {
        size_t Size;
        std::optional<uint64_t> Second_Time; ///< in nanoseconds
        std::string Line;
        bool Is_Found = true;
    } Cases[] = {
        {4800, 20'000'000, "SamplingRate=48000"},
        {4800, 20'000'000, "BitRate=1920000"},
        {4705, 20'000'000, "SamplingRate=48000"},
        {1920, 20'000'000, "SamplingRate=19200"},
        {4800, 0, "SamplingRate", false},
        {4800, {}, "SamplingRate", false},
        {4800, {}, "Channel(s)=2"},
    };
    for (const auto& [Size, Second_Time, Line, Is_Found] : Cases)
    {
        const auto Packet = Bytes_BE(Size, 2) + Bytes_BE(0, 2) + std::string(Size, '\0');
        File_Aes3 Parser;
        Analysis_Settings Settings;
        Parser.Stream_Tables_Attach(&Settings);
        Parser.Input_Open();
        for (const auto Time : {std::optional<uint64_t>(0), Second_Time})
        {
            Parser.Timing_Presentation = Time.value_or(File__Base::Unknown);
            Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Packet.data()), Packet.size());
        }
        const auto Found = Streams_Text(Parser);
        EXPECT_EQ(Found.find("Audio 0 " + Line) != std::string::npos, Is_Found) << Line << "\nin\n" << Found;
    }
}

TEST(File_Ps2Audio, Blocks)
{
    const auto Header = [](uint32_t Size) {
        return "SShd" + Bytes_LE(Size, 4) + Bytes_LE(1, 4) + Bytes_LE(48000, 4) + Bytes_LE(2, 4) +
               std::string(12, '\0');
    };
    const auto Body = "SSbd" + Bytes_LE(192000, 4) + std::string(100, '\x55');
    const auto Found = Feed_Every_Way<File_Ps2Audio>(Header(24) + Body);
    for (const std::string Line :
        {"Format=PCM", "MuxingMode=PS2", "BitRate=1536000", "StreamSize=192000", "Duration=1000"})
        EXPECT_NE(Found.find("Audio 0 " + Line + "\n"), std::string::npos) << Line << "\nin\n" << Found;
    for (const auto& Bytes : {Body, Header(25) + Body, "SSxx" + Body})
        EXPECT_EQ(Feed_Every_Way<File_Ps2Audio>(Bytes), "");
}
