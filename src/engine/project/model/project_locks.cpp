#include "engine/project/model/project_locks.h"

#include "platform/priority_inheritance.h"

std::recursive_mutex& ChannelAlarmLock()
{
    // The measurement thread takes it with every scan.
    static struct InheritingLock {
        InheritingLock() { platform::InheritPriority(lock); }
        std::recursive_mutex lock;
    } alarms;
    return alarms.lock;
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
