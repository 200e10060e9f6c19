/*
 * Checks the life of a thread object: idle, running, finished, and idle again once it is reset. A
 * small worker counts its runs and can be held in its body until a stop is requested, which lets
 * the tests look at the running state reliably.
 */
#include "TobalLib/Thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>

#include <pthread.h>

namespace
{
class Worker : public Thread
{
public:
    void Body() override
    {
        ++Runs;
        // Until_Stopped is a plain bool read on the new thread, so it has to be set before the
        // launch.
        while (Until_Stopped && !Stop_Is_Requested())
            Sleep_Milliseconds(0);
        Unguarded = Runs;
    }

    std::atomic<int> Runs = 0;
    bool Until_Stopped = false;
    int Unguarded = 0; ///< the end of the body must be visible to who waited for it
};
}

TEST(Thread, Runs_Once_A_Launch)
{
    Worker Object;
    Object.End_Wait();
    Object.Stop_Request();
    EXPECT_EQ(Object.State_Read(), Thread_State::Idle);

    Object.Until_Stopped = true;
    EXPECT_EQ(Object.Launch(), Thread_Launch_Result::Started);
    EXPECT_EQ(Object.Launch(), Thread_Launch_Result::Refused);
    // Resetting has no effect while the body runs. Once finished, it is required before another
    // launch.
    Object.Idle_Set();
    EXPECT_EQ(Object.State_Read(), Thread_State::Running);
    Object.Stop_Request();
    Object.End_Wait();
    EXPECT_EQ(Object.State_Read(), Thread_State::Finished);
    EXPECT_EQ(Object.Unguarded, 1);

    Object.Stop_Request();
    EXPECT_EQ(Object.State_Read(), Thread_State::Finished);
    EXPECT_EQ(Object.Launch(), Thread_Launch_Result::Refused);
    Object.Idle_Set();
    Object.Until_Stopped = false;
    EXPECT_EQ(Object.Launch(), Thread_Launch_Result::Started);
    Object.End_Wait();
    EXPECT_EQ(Object.Unguarded, 2);
}

TEST(Thread, Can_Be_Deleted_As_Soon_As_It_Has_Ended)
{
    for (int Round = 0; Round < 500; ++Round)
    {
        auto Object = std::make_unique<Worker>();
        ASSERT_EQ(Object->Launch(), Thread_Launch_Result::Started);
        // Odd rounds wait and even rounds poll the state. Either way the object is destroyed right
        // after, so the thread must not touch it once it reports Finished.
        if (Round % 2)
            Object->End_Wait();
        else
            while (Object->State_Read() != Thread_State::Finished)
                ;
        EXPECT_EQ(Object->Unguarded, 1);
    }
}

TEST(Thread, Stays_Idle_When_The_Platform_Refuses)
{
    pthread_attr_t Before, Endless;
    ASSERT_EQ(pthread_getattr_default_np(&Before), 0);
    pthread_attr_init(&Endless);
    // No address space can hold a stack of 2^50 bytes, so creating the thread fails. The default
    // applies to the whole process and is restored before the second launch.
    pthread_attr_setstacksize(&Endless, size_t{1} << 50);
    ASSERT_EQ(pthread_setattr_default_np(&Endless), 0);

    Worker Object;
    EXPECT_EQ(Object.Launch(), Thread_Launch_Result::Failed);
    EXPECT_EQ(Object.State_Read(), Thread_State::Idle);

    pthread_setattr_default_np(&Before);
    EXPECT_EQ(Object.Launch(), Thread_Launch_Result::Started);
    Object.End_Wait();
}
