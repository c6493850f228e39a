#pragma once

#include <atomic>

/// How far the measurement thread has come in its pass. The number is named when a pass fails.
enum class PassStep : int {
    Clock = 0,
    Outputs = 1,
    DeviceClocks = 2,
    Project = 3,
    ExternalControl = 5,
    StartTime = 8,
    StopConditions = 9,
    BeforeScanScript = 14,
    DueTest = 15,
    PluginVeto = 16,
    ScanStart = 17,
    Devices = 22,
    Completion = 23,
    Assembly = 24,
    ScanEnd = 25,
};

inline std::atomic<PassStep> currentPassStep = PassStep::Clock;

inline void MarkStep(PassStep step)
{
    currentPassStep.store(step, std::memory_order_relaxed);
}
