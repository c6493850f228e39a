#pragma once

#include "common/time/time_value.h"

#include <QString>

class CProject;

/// Fills the gaps of devices from the files that arrive in the import folder. Unconnected, none are filled so.
class FileImport {
public:
    virtual ~FileImport() = default;

    /// Notes from when a device's data is missing, so that its files can fill the gap. A time of 0 is that of the
    /// device's last data. True when a period was opened. Any thread.
    virtual bool RecordDeviceFailure(int /*device*/, TimeValue /*since*/ = 0) { return false; }
    /// Ends that period.
    virtual void RecordDeviceRecovery(int /*device*/, TimeValue /*until*/ = 0) {}

    // The watcher of the import folder.
    virtual void StartImportManager() {}
    virtual void StopImportManager() {}
    /// Forgets the devices' gaps and the files that wait to fill them.
    virtual void ClearGapLists() {}
    /// Hands an imported project to the running projects that use the device. False when none gets it.
    virtual bool RegisterImportedFile(CProject& /*imported*/, int /*device*/, TimeValue) { return false; }
    /// Moves or deletes the file, as the settings say. One that was not imported is never deleted.
    virtual void FileDone(const QString& /*file*/, bool /*wasImported*/) {}
};
