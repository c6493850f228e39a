#pragma once

#include "common/flags.h"
#include "common/shared_text.h"
#include "common/shared_value.h"
#include "common/time/time_value.h"
#include "engine/project/model/project_kinds.h"

#include <QString>
#include <QStringList>

#include <atomic>
#include <cstdint>
#include <memory>

class CProject;
enum class RemoteRequester : std::uint64_t;

/// The paths of a project's files. Changed on the GUI thread, except that the measurement thread sets
/// `onlineDataFile` at an automatic file change and the save thread moves a project to the alternative folder.
struct ProjectFiles {
    SharedText path{QStringLiteral("*PRJ1.PRO")};        ///< the project file; '*' marks one that was never saved
    SharedText displayPath{QStringLiteral("*PRJ1.PRO")}; ///< what titles show: the server's path for a local copy
    SharedText pendingPath;                              ///< a new name until it takes effect
    SharedText dataBasePath;                             ///< data file names derive from it; empty for `path`
    SharedText derivedBasePath;                          ///< the same for a remote view's other files
    SharedText batchFilePath;                            ///< the batch file that the project was read from
    SharedText onlineDataFile;                           ///< where new scans are written
    SharedText dataFile;                                 ///< what is read; may be an older automatic file
    SharedText zeroMeasurementFile;
    bool localCopyAllowed = true; ///< a save may turn the project into a local ".LOC" copy
    /// When the project file was last written, in UTC milliseconds, as of its last reading or writing here.
    SharedValue<std::int64_t> knownFileTime = 0;

    bool IsUnnamed() const { return path.Get().startsWith(u'*'); }
};

enum class OpenAudit : std::uint32_t {
    Suppress = 0x1,
    Plain = 0x2, ///< as a new project
};

/// What a project is opened with; waits in the pending-open list until the reader takes it.
struct ProjectOpenInfo {
    QString path;
    QString displayPath;
    std::int64_t dataOffset = 0; ///< of the blocks inside a batch file
    QString functionFile;        ///< replaces the project's own
    Flags<OpenAudit> audit;
    QString auditUser;
    QString auditUserId;
    int batchUnit = -1;
    RemoteRequester remoteClient{}; ///< the client that asked, if any
    int clientValue = 0;            ///< sent back to it
};

/// The areas that the configuration view changed, for the change log.
enum class ChangeMark : std::uint32_t {
    GroupManager = 0x1,
    AutoFile = 0x2,
    DataReduction = 0x4,
    TimeControl = 0x8,
    Defaults = 0x10,
    Extras = 0x20,
    AutomationExport = 0x40,
    AutomationPrint = 0x80,
    AutomationScripts = 0x100,
    ZeroMeasurement = 0x200,
};

/// Set by a program that controls the project through the automation interface.
enum class ControlOption : std::uint32_t {
    NamesAutoFiles = 0x1,
    PluginButtons = 0x2,
    HideAddSeveral = 0x20,
    NoFirstChannel = 0x40,
    HideCancel = 0x100,
    HideAddOne = 0x1000,
    HideDelete = 0x2000,
};

/// The editing of a project's configuration. GUI thread.
struct EditState {
    bool isWorkingCopy = false;          ///< closing it cleans up nothing that belongs to the original
    bool keepsListEntry = false;         ///< closing it leaves the main window's project list alone
    std::weak_ptr<CProject> workingCopy; ///< which an open configuration window edits
    Flags<ChangeMark> changeMarks;
    QStringList pendingChangeLines; ///< the alarm actions that were changed
    bool commentSupplied = false;   ///< the change log takes `ProjectSettings::changeComment` and does not ask
    bool configModified = false;
    bool tagsModified = false;
    bool creationPending = false; ///< the "New project created" script has yet to run
    TimeValue configOpenTime = 0; ///< when the configuration was locked; 0 while it is free
    Flags<ControlOption> controlOptions;
    std::atomic<bool> takingOver{false}; ///< a configuration is being taken over
};

/// The unit of the batch manager that a project belongs to.
struct BatchLink {
    bool linked = false;
    int unitIndex = -1;
    QString unitName;
    QString batchName;
};

/// A project as a document. GUI thread, but for the atomics.
struct DocumentState {
    OpenKind openKind = OpenKind::Undecided;
    char letter = 'A';
    QString title;
    bool modified = false;
    bool openFailed = false;
    bool openedWithoutView = false; ///< a batch file opened with no view action
    ProjectOpenInfo openInfo;

    std::atomic<int> useCount{0}; ///< see `ProjectUse`
    std::atomic<bool> closing{false};
    std::atomic<bool> closePending{false}; ///< the main tick closes it once it is free
    std::atomic<bool> closeScriptRunning{false};
    std::atomic<bool> dataPointsDirty{false}; ///< resource-analysis points must be written on closing
};
