#pragma once

#include "common/time/calendar.h"
#include "engine/hooks/file_import.h"
#include "features/import/gaps/gap_backup.h"

#include <atomic>
#include <mutex>
#include <thread>

enum class FGFRunState {
    FGF_STOPPED,
    FGF_RUNNING,
    FGF_STOP_REQUESTED
};

enum class FGFFileState {
    FGF_FILE_NEW,           ///< Its header is read, and the next pass looks for its gap.
    FGF_FILE_MATCHED,       ///< It waits for its turn.
    FGF_FILE_IMPORT_POSTED, ///< The GUI thread has it.
};

/// A file of the import folder.
struct FGFFileInfo {
    QString filePath;
    std::int64_t size = 0;   ///< when it was read
    bool isReadable = false; ///< Else nothing more is known of it.
    QString serialNumber = {};
    DeviceType deviceType = NoDeviceType;
    TimeRange times = {};
    FGFFileState fileState = FGFFileState::FGF_FILE_NEW;
    int deviceIndex = 0; ///< of the gap that it matches
};

/// "Gap filling with device file": keeps the times in which devices delivered nothing, and watches the import folder
/// for the files that those devices wrote meanwhile. Started and stopped on the GUI thread; the rest any thread.
class FGFManager : public FileImport {
public:
    bool RecordDeviceFailure(int device, TimeValue since = 0) override
    {
        return RegisterDeviceGap(device, true, since);
    }
    void RecordDeviceRecovery(int device, TimeValue until = 0) override { RegisterDeviceGap(device, false, until); }
    /// Does nothing while it runs.
    void StartImportManager() override;
    void StopImportManager() override;
    void ClearGapLists() override;
    bool RegisterImportedFile(CProject& imported, int device, TimeValue) override;
    void FileDone(const QString& file, bool wasImported) override { MoveProcessedFile(file, wasImported); }

    /// One turn of the thread: a pass when it is due, and the backup when the gaps have changed.
    void RunTurn(const std::stop_token& stop = {});
    /// Takes over the gaps of the last run, once, and puts the first pass off.
    void Prepare();

private:
    void FGFManagerThread(const std::stop_token& stop);
    bool RegisterDeviceGap(int deviceIndex, bool opens, TimeValue time);
    void RunPass(const std::stop_token& stop);
    /// They are read again. An upload may pause for longer than `WaitUntilFilesRest` waits.
    void ForgetGrownFiles();
    /// Returns those that match no gap.
    std::vector<FGFFileInfo> MatchFiles();
    void PostNextFile();
    void TakeFile(const QString& path);
    /// A file that could not be read, or whose data no project got, is never deleted.
    void MoveProcessedFile(const QString& path, bool mayDelete);
    void LoadBackup();
    void SaveBackup();

    /// Guards the two lists. The measurement thread takes it, so it is not held while a file is touched.
    std::mutex m_lock;
    std::vector<FGFDeviceInfo> m_deviceGaps; ///< oldest first
    std::vector<FGFFileInfo> m_importFiles;
    std::atomic<bool> m_backupDirty = false;
    bool m_backupLoaded = false;
    TimeValue m_lastPass = 0;
    bool m_filesRest = true; ///< as the last pass left them
    std::atomic<FGFRunState> m_runState = FGFRunState::FGF_STOPPED;
    std::jthread m_thread;
};
