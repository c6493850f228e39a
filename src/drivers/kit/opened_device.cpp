#include "drivers/kit/opened_device.h"

#include "common/busy.h"
#include "common/time/waits.h"
#include "drivers/kit/device_jobs.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr double LongestWaitSeconds = 60;

} // namespace

RaisedTimeout::RaisedTimeout(int index, double leastSeconds)
    : m_index(index), m_before(SetDeviceTimeoutAtLeast(index, leastSeconds))
{
}

RaisedTimeout::~RaisedTimeout()
{
    SetDeviceTimeout(m_index, m_before);
}

OpenedDevice::OpenedDevice(int index, double leastTimeout, BusyWindow* window)
    : m_index(index), m_dialogue(DialogueMutex(index), std::defer_lock)
{
    const bool wasOpen = GetDevice(index).openState == OpenState::Open;
    const auto isDecided = [&] {
        m_result = TryToOpen();
        return m_result != OpenResult::Busy || (window && !window->Update(0));
    };
    WaitUntil(isDecided, LongestWaitSeconds);
    if (*this && IsLoginDue(index)) {
        if (SendDeviceCommand(DEV_CMD_LOGIN, index) != DEV_STATUS_CONTINUE) {
            CloseDevice(index);
            m_result = OpenResult::LoginRefused;
        }
    } else if (*this && wasOpen) {
        // What a scan still got must not pass for the first answer.
        FlushDeviceInput(index);
    }
    if (*this)
        m_timeout.emplace(index, leastTimeout);
}

OpenedDevice::~OpenedDevice()
{
    m_timeout.reset();
    if (*this)
        CloseDevice(m_index);
}

DeviceStatus OpenedDevice::FailureStatus() const
{
    return m_result == OpenResult::LoginRefused ? DEV_STATUS_REFUSED : DEV_STATUS_ERROR;
}

OpenResult OpenedDevice::TryToOpen()
{
    if (!m_dialogue && !m_dialogue.try_lock())
        return OpenResult::Busy;
    return OpenDevice(m_index, {.select = true, .waitForDevice = true});
}
