#pragma once

#include "common/time/time_value.h"

#include <QString>
#include <QStringList>

#include <memory>

class CProject;

/// Reads the data files of recorders and loggers. Unconnected, no such file can be read, and gaps are not filled from
/// files.
class FileImport {
public:
    virtual ~FileImport() = default;

    /// Notes from when a device's data is missing, so that its files can fill the gap. A time of 0 is that of the
    /// device's last data. True when a period was opened. Any thread.
    virtual bool RecordDeviceFailure(int /*device*/, TimeValue /*since*/ = 0) { return false; }
    /// Ends that period.
    virtual void RecordDeviceRecovery(int /*device*/, TimeValue /*until*/ = 0) {}

    /// Opens a foreign file as a temporary project of that name; null when it cannot. GUI thread.
    virtual std::shared_ptr<CProject> ImportDataFile(const QString& /*file*/, const QString& /*projectName*/)
    {
        return nullptr;
    }
    /// Combines foreign files into one project and returns its path, or nothing. GUI thread.
    virtual QString ImportFilesIntoProject(const QStringList& /*files*/, const QString& /*target*/, bool /*silent*/)
    {
        return {};
    }

    /// Whether the user ended the last such import.
    virtual bool WasImportCancelled() { return false; }
    /// Asks for a text file and its format. Returns the path of the project made from it, or nothing. GUI thread.
    virtual QString ImportAsciiFile() { return {}; }

    // The watcher of the import folder.
    virtual void StartImportManager() {}
    virtual void StopImportManager() {}
    /// Forgets the devices' gaps and the files that wait to fill them.
    virtual void ClearGapLists() {}
    /// Hands an imported project to the running projects that use the device.
    virtual void RegisterImportedFile(CProject& /*imported*/, int /*device*/, TimeValue) {}
    /// Moves or deletes the file, as the settings say.
    virtual void FileDone(const QString& /*file*/) {}
};
