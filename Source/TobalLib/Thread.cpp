#include "TobalLib/Thread.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <thread>

Thread_Launch_Result Thread::Launch()
{
    const std::scoped_lock Scope(Lock);
    if (State != Thread_State::Idle)
        return Thread_Launch_Result::Refused;
    try
    {
        std::thread(Start_Routine, this).detach();
    }
    catch (const std::system_error&)
    {
        return Thread_Launch_Result::Failed;
    }
    State = Thread_State::Running; // the body can't see it before: it needs the lock
    return Thread_Launch_Result::Started;
}

void Thread::Start_Routine(Thread* Object)
{
    Object->Body();

    // Once the lock is free the owner may delete the object, so the waiters are woken while it is held.
    const std::scoped_lock Scope(Object->Lock);
    Object->State = Thread_State::Finished;
    Object->Ended.notify_all();
}

Thread_State Thread::State_Read() const
{
    const std::scoped_lock Scope(Lock);
    return State;
}

void Thread::Stop_Request()
{
    const std::scoped_lock Scope(Lock);
    if (State == Thread_State::Running)
        State = Thread_State::Stop_Requested;
}

void Thread::End_Wait()
{
    std::unique_lock Scope(Lock);
    Ended.wait(Scope, [this] { return State == Thread_State::Idle || State == Thread_State::Finished; });
}

void Thread::Idle_Set()
{
    const std::scoped_lock Scope(Lock);
    if (State == Thread_State::Finished)
        State = Thread_State::Idle;
}

void Sleep_Milliseconds(uint32_t Milliseconds)
{
    // A wait of 0 stands in polling loops, which must not keep a core busy.
    std::this_thread::sleep_for(std::chrono::milliseconds(std::max(Milliseconds, 1u)));
}
