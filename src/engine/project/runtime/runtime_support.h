#pragma once

// Small things that the operations on a running project share.

#include "engine/project/model/interfaces/measurement_control.h"

#include <QString>

#include <mutex>
#include <vector>

/// Keeps the measurement, and every thread that reads values or alarms, off a project whose channels are being changed
/// or copied. Nothing may be asked or waited for meanwhile.
class ConfigurationLock {
public:
    explicit ConfigurationLock(CProject& project);

private:
    ProjectLock m_measurement;
    std::scoped_lock<std::recursive_mutex, std::recursive_mutex, std::recursive_mutex> m_readers;
};

/// The scan devices that stand in the device table.
std::vector<int> ScanDeviceIndexes(const CProject& project);

/// "On" or "Off", in the program's language.
QString OnOffText(bool on);

/// Also when the suspension is only about to take effect.
bool IsDeviceSuspended(int index);

/// Keeps the reason why a start failed for whoever reports it: as `LastDeviceError` and as `CollectedMessages`.
void NoteStartError(const QString& reason);
