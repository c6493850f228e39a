#include "engine/project/runtime/runtime_support.h"

#include "common/log/service_message.h"
#include "common/system/program_state.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/scan_history.h"

ConfigurationLock::ConfigurationLock(CProject& project)
    : m_measurement(project), m_readers(DataFileLock(), project.history.lock, ChannelAlarmLock())
{
}

std::vector<int> ScanDeviceIndexes(const CProject& project)
{
    std::vector<int> indexes;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (IsConfiguredDevice(entry.deviceIndex))
            indexes.push_back(entry.deviceIndex);
    }
    return indexes;
}

QString OnOffText(bool on)
{
    return LoadResourceText(on ? text::On : text::Off);
}

bool IsDeviceSuspended(int index)
{
    return GetDevice(index).EffectiveSuspendMode() != SuspendMode::Running;
}

void NoteStartError(const QString& reason)
{
    SetLastDeviceError(reason);
    if (IsUserInterfaceThread())
        CollectedMessages() = reason;
}
