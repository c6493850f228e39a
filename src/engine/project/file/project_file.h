#pragma once

// Writing and reading the project file. On the thread that owns the project; messages appear only on the GUI thread.

#include "common/flags.h"

#include <QString>
#include <QUuid>

#include <cstdint>
#include <optional>

class CProject;
struct ProjectOpenInfo;

enum class SaveResult {
    Failed,
    Saved,
    Cancelled, ///< the file could not be written, and the user, who was told, gave up
};

enum class SaveIdentity {
    Keep,
    Renew,      ///< the project gets a new GUID first, unless the save is interactive
    NewCopy,    ///< the file gets a new GUID, the project keeps its own
    SecondCopy, ///< the same, with one that tells whose second copy it is
};

struct ProjectSaveOptions {
    bool interactive = false; ///< the user's own save: may offer a local copy for a network drive that fails
    SaveIdentity identity = SaveIdentity::Keep;
    bool withChannelEvents = false;
    QString targetPath = {}; ///< instead of the project's path, which stays
};

/// Leaves the file, its ".bak" twin and the state before as ".bak1". A failure leaves the old file as it was.
SaveResult SaveProjectFile(CProject& project, const ProjectSaveOptions& options = {});
/// The user's save: with the second copy and, for a batch project, its batch file. Reports a failure unless `quiet`.
bool SaveConfiguration(CProject& project, bool quiet = false);
/// Whether a client's changes go to a configuration of its own. What was recorded belongs to the server then.
bool KeepsChangesLocally(const CProject& project);
/// Writes a copy with a new GUID, and its channel events. The project keeps its path and GUID.
bool SaveProjectFileAs(CProject& project, const QString& path);
/// Does nothing unless the project keeps a second copy.
void SaveSecondCopyProjectFile(CProject& project);

enum class ProjectOpenResult {
    Failed = 0,
    Opened = 1,
    Declined = 2, ///< the user did not go on after a warning about the data
    Refused = 17, ///< no right, no memory, or a project of this identity is open
};

enum class ProjectOpenFlag : std::uint16_t {
    Quiet = 0x1,
    IgnoreDataOffset = 0x4, ///< skips the access check too
    SkipAccessCheck = 0x8,
    IgnoreOrigin = 0x10,
};

struct ProjectOpenOptions {
    Flags<ProjectOpenFlag> flags = {};
    QString dataFilePath = {};                   ///< instead of the one that the project's path gives
    std::optional<std::int64_t> dataOffset = {}; ///< of the blocks in that file
    QString serverPath = {};                     ///< when the file is the local copy of a server's project
    bool reportErrors = true;
};

/// Reads the file into a project that was just made, then the files that belong to it.
ProjectOpenResult OpenProject(CProject& project, const QString& path, const ProjectOpenOptions& options = {});
/// The same; where a backup shows that the file was once whole, a failure is reported only after a second attempt.
ProjectOpenResult OpenProjectWithBackup(CProject& project, const QString& path, ProjectOpenOptions options = {});

/// Leaves a request for the next opening of `info.path`. Any thread.
void AddPendingOpen(ProjectOpenInfo info);
/// Takes the request for that path out of the list. Any thread.
std::optional<ProjectOpenInfo> TakePendingOpen(const QString& path);

struct ProjectFileIdentity {
    QUuid guid;
    QUuid serverGuid;
    QString secondCopyOf; ///< the path of the project that this is a second copy of
};

/// From the first lines of the file; nothing when it cannot be read or names no identity. Any thread.
std::optional<ProjectFileIdentity> ReadProjectFileGuid(const QString& path);
