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
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

/// The tests on one interface. One thread makes them all, one after another.
struct TestLine {
    std::deque<std::shared_ptr<DeviceTest>> tests; ///< those that are not over, under the lock of `EndSignal`
    std::atomic<int> count = 0;                    ///< of them
};

struct DeviceTest {
    int device;
    std::shared_ptr<TestLine> line;
    void (*task)(int device);
    std::atomic<bool> isBrokenOff = false;
    std::atomic<bool> hasAnswered = false;
    std::atomic<bool> isDone = false;
    std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
};

namespace {

using TestPointer = std::shared_ptr<DeviceTest>;

/// All that are under way, and the answers for starts that are still to come.
std::vector<TestPointer> begun;

/// Asked a second time, the device would close the connection that the start with this answer may have opened by then.
bool HoldsForOthers(const TestPointer& test)
{
    return test->hasAnswered && test.use_count() > 1 && std::chrono::steady_clock::now() - test->begin < 10s;
}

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
        const OwnDeviceError error;
        if (test.isBrokenOff)
            return;
        if (test.task)
            test.task(test.device);
        else
            test.hasAnswered = CheckDeviceCommunication(test.device);
    });
    // Only now may devices be removed from the table, or read anew.
    --TheEngine().addingCount;
}

/// Goes on to the next one, or to null. From then on only starts refer to the one that is over.
void EndTest(TestLine& line, TestPointer& test)
{
    const std::scoped_lock lock(TheEndSignal().lock);
    test->isDone = true;
    line.tests.pop_front();
    test = line.tests.empty() ? nullptr : line.tests.front();
    --line.count;
    TheEndSignal().changed.notify_all();
}

void ServeLine(TestPointer test)
{
    const std::shared_ptr<TestLine> line = test->line;
    while (test) {
        ownTest = test.get();
        AskDevice(*test);
        EndTest(*line, test);
    }
}

void Begin(const TestPointer& test)
{
    ++TheEngine().addingCount;
    {
        const std::scoped_lock lock(TheEndSignal().lock);
        test->line->tests.push_back(test);
        if (test->line->count++ > 0)
            return;
    }
    try {
        // A plain [test] would be const, and the thread hold on to it until it ends.
        std::thread([test = test]() mutable {
            platform::SetThreadName("DeviceTest");
            platform::SetWaitTurn(IsToGoOn);
            ServeLine(std::move(test));
        }).detach();
    } catch (const std::system_error&) {
        ServeLine(test); // The computer has no more threads.
    }
}

TestPointer Ask(int device, void (*task)(int device))
{
    std::erase_if(begun, [](const TestPointer& test) { return test->isDone && !HoldsForOthers(test); });
    const auto isSame = [=](const TestPointer& test) { return test->device == device && !(test->isDone && task); };
    if (const auto same = std::ranges::find_if(begun, isSame); same != begun.end())
        return *same;
    const auto sharing = std::ranges::find_if(
        begun, [device](const TestPointer& other) { return !other->isDone && ShareInterface(device, other->device); });
    const auto test = std::make_shared<DeviceTest>(
        device, sharing != begun.end() ? (*sharing)->line : std::make_shared<TestLine>(), task);
    begun.push_back(test);
    Begin(test);
    return test;
}

} // namespace

DeviceTests::DeviceTests(std::span<const int> devices, const DeviceTests* last, void (*task)(int device))
{
    for (const int device : devices) {
        const bool isKnown = last && last->HasAnswered(device);
        m_tests.push_back(isKnown ? *std::ranges::find(last->m_tests, device, &DeviceTest::device) : Ask(device, task));
    }
}

bool DeviceTests::AreDone() const
{
    return std::ranges::all_of(m_tests, [](const TestPointer& test) { return test->line->count == 0; });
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
