#include "drivers/kit/device_jobs.h"

#include "common/log/guarded.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xnet.h"
#include "platform/process.h"

#include <QScopeGuard>

#include <array>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr double SelectWaitSeconds = 5;
constexpr auto StopCheckPause = 10ms;
constexpr auto StopGrace = 2s;

struct JobSlot {
    std::recursive_timed_mutex dialogue;
    std::atomic<bool> loginDue = false;
    std::atomic<bool> running = false;
    std::atomic<bool> succeeded = false;
    std::mutex threadMutex;
    std::jthread thread;
};

JobSlot& SlotOf(int index)
{
    static std::array<JobSlot, MaxDevices + 1> jobSlots;
    return jobSlots.at(index);
}

using Dialogue = std::unique_lock<std::recursive_timed_mutex>;

bool Select(int index, Dialogue& dialogue, const std::stop_token& stop)
{
    while (!dialogue.try_lock_for(StopCheckPause)) {
        if (stop.stop_requested())
            return false;
    }
    return SelectDevice(index, SelectWaitSeconds) == OpenResult::Ok;
}

/// False when others need the port for longer than that: their polls go first, and one job follows another.
bool SelectWhenIdle(int index, Dialogue& dialogue, const std::function<bool()>& canWait, const std::stop_token& stop)
{
    for (; !stop.stop_requested() && canWait(); std::this_thread::sleep_for(StopCheckPause)) {
        if (IsDevicePortPolled(index) || !dialogue.try_lock())
            continue;
        if (const OpenResult result = SelectDevice(index); result != OpenResult::Busy)
            return result == OpenResult::Ok;
        dialogue.unlock();
    }
    return false;
}

bool RunJob(int index, const DeviceJob& job, const std::function<bool()>& canWait, const std::stop_token& stop)
{
    Dialogue dialogue(DialogueMutex(index), std::defer_lock);
    if (canWait ? !SelectWhenIdle(index, dialogue, canWait, stop) : !Select(index, dialogue, stop))
        return false;
    const auto deselect = qScopeGuard([index] { DeselectDevice(index); });
    // The greeting that a login reads must not be thrown away.
    if (!IsLoginDue(index))
        FlushDeviceInput(index);
    else if (SendDeviceCommand(DEV_CMD_LOGIN, index) != DEV_STATUS_CONTINUE)
        return false;
    DeviceCommandBlock block(DEV_CMD_NONE, index);
    block.quiet = true;
    return job({index, GetDevice(index), block}, stop);
}

} // namespace

bool StartDeviceJob(int index, DeviceJob job, std::function<bool()> canWait)
{
    JobSlot& slot = SlotOf(index);
    if (slot.running.exchange(true))
        return false;
    DeselectDevice(index);
    const std::scoped_lock lock(slot.threadMutex);
    slot.thread =
        std::jthread([index, &slot, job = std::move(job), canWait = std::move(canWait)](const std::stop_token& stop) {
            platform::SetThreadName("DeviceJob");
            platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
            slot.succeeded = Guarded("DeviceJob", [&] { return RunJob(index, job, canWait, stop); });
            slot.running = false;
        });
    return true;
}

bool IsDeviceJobRunning(int index)
{
    return SlotOf(index).running;
}

bool HasDeviceJobSucceeded(int index)
{
    return SlotOf(index).succeeded;
}

void FinishDeviceJob(int index)
{
    JobSlot& slot = SlotOf(index);
    const std::scoped_lock lock(slot.threadMutex);
    if (!slot.thread.joinable() || slot.thread.get_id() == std::this_thread::get_id())
        return;
    slot.thread.request_stop();
    for (auto waited = 0ms; slot.running && waited < StopGrace; waited += StopCheckPause)
        std::this_thread::sleep_for(StopCheckPause);
    if (const std::shared_ptr<XNet> link = slot.running ? GetDeviceNetConnection(index) : nullptr)
        link->Interrupt();
    slot.thread.join();
}

std::recursive_timed_mutex& DialogueMutex(int index)
{
    return SlotOf(index).dialogue;
}

void SetLoginDue(int index, bool due)
{
    SlotOf(index).loginDue = due;
}

bool IsLoginDue(int index)
{
    return SlotOf(index).loginDue;
}
