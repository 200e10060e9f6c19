/*
 * Checks, on frames built for both systems, that a block tells its own place, that the first
 * usable block is found behind foreign bytes, and that a frame is known by its size and content
 * together.
 */
#include "KeruloLib/Dv/DvDif_Layout.h"

#include "Support/Dv_Frames.h"

#include <gtest/gtest.h>

namespace
{
std::span<const uint8_t> Span_Of(const std::string& Bytes)
{
    return {reinterpret_cast<const uint8_t*>(Bytes.data()), Bytes.size()};
}
}

TEST(DvDif_Layout, Each_Block_Tells_Its_Place)
{
    for (const bool Is_50 : {false, true})
    {
        const std::string Frame = Dv_Frame({.Is_50 = Is_50}, 5).Bytes;
        const std::string Foreign = std::string(99, '\x55') + std::string(99, '\0');
        // Stops three blocks early, so that at least four blocks are left to search in.
        for (size_t Place = 0; Place + 3 < Frame.size() / Dv_Frame::Block_Size; Place++)
        {
            const std::string Rest = Frame.substr(Place * Dv_Frame::Block_Size);
            EXPECT_EQ(DvDif_Position(Span_Of(Rest).data()), Place);
            EXPECT_TRUE(DvDif_Block_Fits(Span_Of(Rest).data(), Place)) << Place;
            // A sequence's last block is passed over for the one behind it: place 149 is found at
            // 198 + 80 = 278, not at 198.
            const bool Is_Last = Place % Dv_Frame::Sequence_Blocks == Dv_Frame::Sequence_Blocks - 1;
            EXPECT_EQ(DvDif_Blocks_Find(Span_Of(Foreign + Rest.substr(0, 400))),
                Foreign.size() + (Is_Last ? Dv_Frame::Block_Size : 0));
        }
    }
}

TEST(DvDif_Layout, Frames_Have_One_Two_Or_Four_Dif_Channels)
{
    for (const bool Is_50 : {false, true})
        for (int Dif_Channels = 1; Dif_Channels <= 5; Dif_Channels++)
        {
            const std::string Frame = Dv_Frame({.Is_50 = Is_50, .Dif_Channels = Dif_Channels}, 5).Bytes;
            const bool Is_Frame = Dif_Channels == 1 || Dif_Channels == 2 || Dif_Channels == 4;
            EXPECT_EQ(Is_Dv_Frame(Span_Of(Frame), Frame.size()), Is_Frame) << Is_50 << Dif_Channels;
            // The right size alone is not enough: as many zeros are refused.
            EXPECT_FALSE(Is_Dv_Frame(Span_Of(std::string(Frame.size(), '\0')), Frame.size()));
        }
}
