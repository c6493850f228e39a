#include "engine/acquisition/engine/device_tests.h"

#include "common/log/guarded.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/last_device_error.h"
#include "platform/process.h"
#include "platform/wait_turns.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>

using namespace std::chrono_literals;

struct DeviceTest {
    int device;
    std::vector<std::shared_ptr<DeviceTest>> before; ///< on the same interface
    std::atomic<bool> isBrokenOff = false;
    std::atomic<bool> hasAnswered = false;
    std::atomic<bool> isDone = false;
};

namespace {

using TestPointer = std::shared_ptr<DeviceTest>;

/// All of them, and some that are over.
std::vector<TestPointer> begun;

struct EndSignal {
    std::mutex lock;
    std::condition_variable changed;
};

/// Never destroyed: a device may keep its test beyond the end of `main`.
EndSignal& TheEndSignal()
{
    static EndSignal& signal = *new EndSignal;
    return signal;
}

template <class Condition>
bool WaitForEnds(std::chrono::milliseconds longest, Condition areDone)
{
    return platform::WaitInTurns(longest, [&](std::chrono::milliseconds part) {
        std::unique_lock lock(TheEndSignal().lock);
        return TheEndSignal().changed.wait_for(lock, part, areDone);
    });
}

thread_local const DeviceTest* ownTest = nullptr;

bool IsToGoOn()
{
    return !ownTest->isBrokenOff;
}

void AskDevice(DeviceTest& test)
{
    Guarded("DeviceTest", [&test] {
        const auto isItsTurn = [&test] {
            return std::ranges::all_of(test.before, [](const TestPointer& other) { return other->isDone.load(); });
        };
        while (!test.isBrokenOff && !WaitForEnds(1s, isItsTurn)) {
        }
        const OwnDeviceError error;
        test.hasAnswered = !test.isBrokenOff && CheckDeviceCommunication(test.device);
    });
    test.before.clear();
    // Only now may devices be removed from the table, or read anew.
    --TheEngine().addingCount;
    const std::scoped_lock lock(TheEndSignal().lock);
    test.isDone = true;
    TheEndSignal().changed.notify_all();
}

void Begin(const TestPointer& test)
{
    ++TheEngine().addingCount;
    try {
        std::thread([test] {
            platform::SetThreadName("DeviceTest");
            ownTest = test.get();
            platform::SetWaitTurn(IsToGoOn);
            AskDevice(*test);
        }).detach();
    } catch (const std::system_error&) {
        AskDevice(*test); // The computer has no more threads.
    }
}

TestPointer Ask(int device)
{
    std::erase_if(begun, [](const TestPointer& test) { return test->isDone.load(); });
    if (const auto same = std::ranges::find(begun, device, &DeviceTest::device); same != begun.end())
        return *same;
    const auto test = std::make_shared<DeviceTest>(device);
    std::ranges::copy_if(begun, std::back_inserter(test->before),
                         [device](const TestPointer& other) { return ShareInterface(device, other->device); });
    begun.push_back(test);
    Begin(test);
    return test;
}

} // namespace

DeviceTests::DeviceTests(std::span<const int> devices)
{
    std::ranges::transform(devices, std::back_inserter(m_tests), Ask);
}

bool DeviceTests::AreDone() const
{
    return std::ranges::none_of(begun, [this](const TestPointer& test) {
        return !test->isDone && std::ranges::any_of(m_tests, [&test](const TestPointer& own) {
            return own == test || ShareInterface(own->device, test->device);
        });
    });
}

bool DeviceTests::Wait(std::chrono::milliseconds longest) const
{
    return WaitForEnds(longest, [this] { return AreDone(); });
}

bool DeviceTests::HasAnswered(int device) const
{
    const DeviceTest* test = Find(device);
    return test && test->isDone && test->hasAnswered;
}

void DeviceTests::BreakOff() const
{
    for (const TestPointer& test : m_tests)
        test->isBrokenOff = true;
}

const DeviceTest* DeviceTests::Find(int device) const
{
    const auto found = std::ranges::find(m_tests, device, &DeviceTest::device);
    return found == m_tests.end() ? nullptr : found->get();
}

void BreakOffAllDeviceTests()
{
    for (const TestPointer& test : begun)
        test->isBrokenOff = true;
    WaitForEnds(2s,
                [] { return std::ranges::all_of(begun, [](const TestPointer& test) { return test->isDone.load(); }); });
}
