/*
 * Reads file times with statx and converts them from Unix time to 100 ns units since 1601;
 * Time_Zone_Bias_Minutes goes the way back to ask the C library for the local offset of that
 * moment.
 */
#include "TobalLib/Platform/Platform.h"

#include <ctime>

#include <fcntl.h>
#include <sys/stat.h>

namespace Platform
{
namespace
{
constexpr int64_t Seconds_1601_To_1970 = 11644473600;
constexpr uint64_t Units_Per_Second = 10000000;

uint64_t Units_Since_1601(const statx_timestamp& Time)
{
    constexpr int64_t Seconds_Last = 253402300799; // 9999-12-31 23:59:59
    if (Time.tv_sec < 0 || Time.tv_sec > Seconds_Last)
        return 0;
    // The start of 1970 gives 116444736000000000.
    return static_cast<uint64_t>(Time.tv_sec + Seconds_1601_To_1970) * Units_Per_Second + Time.tv_nsec / 100;
}
}

File_Times File_Times_Read(int Handle)
{
    struct statx Status;
    if (statx(Handle, "", AT_EMPTY_PATH, STATX_BTIME | STATX_MTIME, &Status) != 0)
        return {};

    File_Times Times;
    if (Status.stx_mask & STATX_BTIME)
        Times.Created = Units_Since_1601(Status.stx_btime);
    if (Status.stx_mask & STATX_MTIME)
        Times.Modified = Units_Since_1601(Status.stx_mtime);
    return Times;
}

int Time_Zone_Bias_Minutes(uint64_t Time)
{
    // localtime_r need not look at the time zone settings by itself.
    tzset();
    const std::time_t Seconds = static_cast<std::time_t>(Time / Units_Per_Second) - Seconds_1601_To_1970;
    std::tm Local;
    // tm_gmtoff counts seconds east of UTC: 3600 gives -60.
    return localtime_r(&Seconds, &Local) ? static_cast<int>(-Local.tm_gmtoff / 60) : 0;
}
}
