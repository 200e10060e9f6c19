#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

/// The lock of every shared object; the thread that holds it may enter it again.
using Section_Lock = std::recursive_mutex;
using Section_Lock_Scope = std::scoped_lock<Section_Lock>;

enum class Thread_State : uint8_t
{
    Idle = 0,
    Running = 1,
    Stop_Requested = 3,
    Finished = 4,
};

enum class Thread_Launch_Result : uint8_t
{
    Started = 0,
    Refused = 2, ///< it is not idle
    Failed = 3,  ///< the platform could not create the thread
};

/// A body run once a launch on a thread of its own. Stopping is cooperative: the owner asks, the body looks at
/// Stop_Is_Requested at points of its choosing and returns. The owner stops it and waits before destroying what the
/// body uses.
class Thread
{
public:
    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    virtual ~Thread() = default;

    virtual void Body() {}

    Thread_Launch_Result Launch();
    Thread_State State_Read() const;
    bool Stop_Is_Requested() const { return State_Read() == Thread_State::Stop_Requested; }
    /// Asks a running body to stop; nothing when it isn't running.
    void Stop_Request();
    /// Returns when the body has ended; at once when it was never launched.
    void End_Wait();
    /// Makes a finished thread idle, so that it can be launched again.
    void Idle_Set();

private:
    static void Start_Routine(Thread* Object);

    mutable std::mutex Lock;
    std::condition_variable Ended;
    Thread_State State = Thread_State::Idle;
};

void Sleep_Milliseconds(uint32_t Milliseconds);
