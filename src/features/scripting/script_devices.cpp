#include "features/scripting/script_devices.h"

#include "common/connector.h"
#include "drivers/kit/device_jobs.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr std::chrono::seconds JobWait{5};

/// Its connection is the measurement's by now.
void LeaveToMeasurement(int index)
{
    if (GetDevice(index).borrowers == 0)
        return;
    --GetDevice(index).borrowers;
    DeselectDevice(index);
    Connected<DeviceMeasurementHooks>().ResumeDevice(index);
}

} // namespace

OpenResult ScriptDevices::Open(int index)
{
    if (m_measured.contains(index))
        return OpenResult::Ok;
    if (!GetDevice(index).inUse) {
        const OpenResult result = OpenDevice(index);
        if (result == OpenResult::Ok)
            m_others.insert(index);
        return result;
    }
    std::unique_lock dialogue(DialogueMutex(index), std::defer_lock);
    if (!dialogue.try_lock_for(JobWait))
        return OpenResult::Busy;
    auto opened = std::make_unique<OpenedDevice>(index);
    const OpenResult result = opened->Result();
    if (result == OpenResult::Ok)
        m_measured[index] = std::move(opened);
    return result;
}

bool ScriptDevices::IsReady(int index)
{
    return !GetDevice(index).inUse || m_others.contains(index) || Open(index) == OpenResult::Ok;
}

void ScriptDevices::Close(int index)
{
    const bool wasOpened = m_others.erase(index) > 0;
    if (m_measured.erase(index) > 0)
        return;
    if (!GetDevice(index).inUse)
        CloseDevice(index);
    else if (wasOpened)
        LeaveToMeasurement(index);
}

void ScriptDevices::GiveBackMeasured()
{
    m_measured.clear();
    std::erase_if(m_others, [](int index) {
        const bool isMeasured = GetDevice(index).inUse;
        if (isMeasured)
            LeaveToMeasurement(index);
        return isMeasured;
    });
}

ScriptDevices& TheScriptDevices()
{
    // Never destroyed: the devices are gone before it.
    static ScriptDevices& devices = *new ScriptDevices;
    return devices;
}
