#include "engine/project/model/project_locks.h"

std::recursive_mutex& ChannelAlarmLock()
{
    static std::recursive_mutex lock;
    return lock;
}

std::recursive_mutex& SqlAlarmLock()
{
    static std::recursive_mutex lock;
    return lock;
}

std::recursive_mutex& AlarmChangeLock()
{
    static std::recursive_mutex lock;
    return lock;
}

std::recursive_mutex& RADataPointsLock()
{
    static std::recursive_mutex lock;
    return lock;
}

std::recursive_mutex& DataFileLock()
{
    static std::recursive_mutex lock;
    return lock;
}

std::recursive_mutex& AutoFileListLock()
{
    static std::recursive_mutex lock;
    return lock;
}

std::recursive_mutex& GapListLock()
{
    static std::recursive_mutex lock;
    return lock;
}
