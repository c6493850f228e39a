#pragma once

#include "project/model/project.h"

#include <algorithm>

/// Whether the entry stands for a device that the project's scans poll.
inline bool IsPolled(const ScanDeviceEntry& entry)
{
    return entry.use != ScanDeviceUse::None && entry.deviceIndex >= 0;
}

inline bool PollsDevice(const CProject& project, int index)
{
    return std::ranges::any_of(project.scanDevices, [index](const ScanDeviceEntry& entry) {
        return IsPolled(entry) && entry.deviceIndex == index;
    });
}

inline bool IsTestOrReferenceRun(const CProject& project)
{
    return project.run.kind.HasAny({RunKind::Test, RunKind::Reference});
}

/// The interval at which the project scans now: another one while it waits for its start trigger.
inline double CurrentScanInterval(const CProject& project)
{
    const bool waiting = project.run.triggerState == TriggerState::WaitingForStart;
    return waiting ? project.settings.pretriggerInterval : project.settings.interval.seconds;
}
