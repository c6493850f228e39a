#pragma once

#include "common/shared_text.h"
#include "common/time/time_value.h"

#include <QHash>
#include <QString>
#include <QStringList>

#include <atomic>
#include <cstdint>
#include <vector>

enum class AutoFileHealth : std::int32_t {
    Readable = 0,
    Corrupt = 1,
    NoReadableTimes = 2
};

/// One data file of an automatic series; an entry of the ".afi" file.
struct AFInfo {
    QString name; ///< the part after '~'
    QString path;
    TimeValue fileTime = 0; ///< last written
    TimeValue firstTime = 0;
    TimeValue lastTime = 0;
    std::int64_t scanCount = 0;
    std::int64_t fileSize = 0;
    AutoFileHealth health = AutoFileHealth::Readable;

    /// Only such a file can be selected for reading.
    bool IsUsable() const { return firstTime != 0 && health != AutoFileHealth::NoReadableTimes; }
};

/// A finished automatic file that waits to become a batch file.
struct AutoEresFileInfo {
    QString name;
    int options = 0;
};

/// A project's series of automatic files.
struct AutoFileState {
    std::vector<AFInfo> list; ///< under `AutoFileListLock`
    TimeValue listUpdateTime = 0;
    QString listFile;       ///< where the list was last read or written
    QStringList foundFiles; ///< on disk, at the last scan of the folder
    /// The names of the files in the order in which they were recorded, whatever the clock was; kept in the list file.
    /// Under `AutoFileListLock`.
    QStringList recordedOrder;
    /// When the measurement went on in the file of that name, if data reduction may have left out its first scan; kept
    /// in the list file. Under `AutoFileListLock`.
    QHash<QString, TimeValue> fileBeginnings;
    /// The list at the moment when the project went to the alternative folder, which is their `fileTime`; under
    /// `AutoFileListLock`.
    std::vector<AFInfo> filesAtHome;

    // The file that is read.
    AFInfo selected;
    int selectedIndex = 0; ///< positive while one is selected, 0 for none, -1 when it has vanished

    // The file that is written.
    int number = -1;       ///< in extended mode
    int currentEntry = 0;  ///< its index in `list`
    SharedText onlineName; ///< its part after '~'
    SharedText nextName;   ///< for the next file; empty to use the number
    QString proposedName;  ///< for the file being written, before a plug-in library had its say
    std::atomic<TimeValue> fileStartTime{0};
    TimeValue lastChangeTime = 0;
    double intervalSeconds = 0;        ///< of the interval trigger
    bool mayContinueSilently = true;   ///< after a restart, when gaps are filled
    bool skipContinueQuestion = false; ///< once

    SharedText lastFinishedFile;
    SharedText recordName; ///< its part after '~'

    std::vector<AutoEresFileInfo> pendingRecords; ///< under `AutoFileListLock`
    bool makingRecord = false;
};

class CProject;

/// Makes the file the one that is read. Refuses one that is not usable, saying so unless `silent`.
bool SelectAutoFile(CProject& project, const AFInfo& file, bool silent);
