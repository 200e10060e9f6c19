/*
 * Creates Musepack streams of both layouts and checks their descriptions. Version 7 has a fixed
 * header with a frame count, whereas version 8 is a chain of packets with a key and a size, where
 * the header is one packet among others. Both describe 115200 samples at 48000 Hz, so both must
 * come to 2400 ms.
 */
#include "KeruloLib/Audio/File_Mpc.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
std::string Sv7(uint32_t Frames, uint8_t Profile_And_Rate, uint8_t Encoder)
{
    // The header fills 28 bytes and the sound brings the file to 100000. Of 0xA1 the upper half
    // selects the quality profile and the lowest bits the sampling rate.
    return "MP+\x17" + Bytes_LE(Frames, 4) + "\0\0"s + Bytes_BE(Profile_And_Rate, 1) + std::string(16, '\0') +
           Bytes_BE(Encoder, 1) + std::string(100'000 - 28, 'a');
}

std::string Packet(const std::string& Key, const std::string& Data)
{
    // The size counts the two letters of the key and its own byte too, hence the 3. It has to stay
    // below 128, as a set top bit announces another size byte.
    return Key + Bytes_BE(Data.size() + 3, 1) + Data;
}

std::string Stream_Header(const std::string& Samples, uint8_t Rate)
{
    // The rate index sits in the top three bits of its byte.
    return Packet("SH", "crc_\x08" + Samples + "\0"s + Bytes_BE(Rate << 5, 1) + "\0"s);
}
}

TEST(File_Mpc, Version_7)
{
    // 100 frames of 1152 samples make 115200. The encoder number is the version times 100, and its
    // last digit tells the kind: 116 is a beta, 117 an alpha, 110 a release.
    Lines_Expect(Feed_Every_Way<File_Mpc>(Sv7(100, 0xA1, 116)),
        {"Audio 0 Format=Musepack SV7", "Audio 0 Codec=SV7", "Audio 0 Codec_Settings=Standard (q=5)",
            "Audio 0 Encoded_Library=1.16 Beta", "Audio 0 SamplingRate=48000", "Audio 0 SamplingCount=115200",
            "Audio 0 Duration=2400", "Audio 0 Resolution=16", "Audio 0 BitRate=333250"});
    // The tag isn't part of the audio.
    Lines_Expect(Feed_Every_Way<File_Mpc>(Sv7(100, 0xA1, 117) + "TAG" + std::string(125, '\0')),
        {"Audio 0 BitRate=333250", "Audio 0 Encoded_Library=1.17 Alpha"});
    Lines_Expect(Feed_Every_Way<File_Mpc>(Sv7(100, 0, 110)), {"Audio 0 Encoded_Library=1.10"});
    EXPECT_EQ(Feed_Every_Way<File_Mpc>("MP+\x08" + std::string(100, 'a')), "");
}

TEST(File_Mpc, Version_8)
{
    const auto Audio = "AP\xFF\x7F" + std::string(30'000, 'a');
    // Seven bits a byte, the highest first: 7 * 16384 + 4 * 128 + 0.
    const auto Samples = "\x87\x84\0"s; // 115200
    const auto File = "MPCK" + Stream_Header(Samples, 1) + Packet("RG", "gain") + Audio;
    Lines_Expect(Feed_Every_Way<File_MpcSv8>(File),
        {"Audio 0 Format=Musepack SV8", "Audio 0 SamplingRate=48000", "Audio 0 SamplingCount=115200",
            "Audio 0 Duration=2400", "Audio 0 Resolution=16"});

    // Of the eight indexes four have a rate.
    const auto Unknown_Rate = Feed_Every_Way<File_MpcSv8>("MPCK" + Stream_Header(Samples, 5) + Audio);
    Lines_Expect(Unknown_Rate, {"Audio 0 Format=Musepack SV8", "Audio 0 SamplingCount=115200"});
    for (const auto* const Field : {"SamplingRate", " Duration=", " BitRate="})
        EXPECT_EQ(Unknown_Rate.find(Field), Unknown_Rate.npos) << Unknown_Rate;

    Lines_Expect(Feed_Every_Way<File_MpcSv8>("MPCK" + Audio), {"Audio 0 Format=Musepack SV8"});
}
