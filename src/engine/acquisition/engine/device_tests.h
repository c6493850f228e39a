#pragma once

#include <chrono>
#include <memory>
#include <span>
#include <vector>

struct DeviceTest;

/// Asks devices whether they answer, beside the GUI thread and all at once, so that a silent one keeps only those
/// waiting that need it. GUI thread.
class DeviceTests {
public:
    /// Begins those that are not under way already, nor have answered for a start that is still to come. Devices on one
    /// interface take turns, so whoever has answered the `last` time is not asked again: behind a silent one it might
    /// not get its turn. With a task, that is done with each device instead.
    explicit DeviceTests(std::span<const int> devices, const DeviceTests* last = nullptr,
                         void (*task)(int device) = nullptr);

    /// False also while another device on the interface of one of them is being asked.
    bool AreDone() const;
    /// Takes wait turns (`platform::WaitTurn`). False when the time is over first.
    bool Wait(std::chrono::milliseconds longest) const;
    bool Include(int device) const { return Find(device) != nullptr; }
    /// False as long as its test is under way.
    bool HasAnswered(int device) const;
    /// As if the time of all of them had passed.
    void BreakOff() const;

private:
    const DeviceTest* Find(int device) const;

    std::vector<std::shared_ptr<DeviceTest>> m_tests;
};

/// At the end of the engine. Returns when they are over, or soon after.
void BreakOffAllDeviceTests();
