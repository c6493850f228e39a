#pragma once

#include "features/remote/wire/remote_records.h"

#include <functional>
#include <map>

// Opening the projects of servers as remote views. GUI thread.

class ZClient;

/// By connection, the projects that the user may see, sorted by path.
using ServerProjects = std::map<int, std::vector<ZServProjectInfo>>;

struct ZPDSelectInfo {
    int connection = 0;
    int project = 0; ///< its place in that connection's list
};

enum class OnlineLoadFlag : unsigned {
    ViewOnly = 0x1,       ///< without the access check of the opening
    NoSurveillance = 0x2, ///< and without the windows that the view last had
    NoFailureMessage = 0x4,
    ListSilently = 0x8,
    InFront = 0x10, ///< also a view that was to open again by itself, behind the user's windows
    Behind = 0x20,  ///< the user's windows
};

struct OnlineLoad {
    std::optional<int> only = {};
    // Of that server, those that are named by GUID, or by file name and perhaps a ';' and more.
    std::vector<QUuid> guids = {};
    QStringList names = {};
    /// Without a server: lets the user choose.
    std::function<std::vector<ZPDSelectInfo>(const ServerProjects&)> choose = {};
    Flags<OnlineLoadFlag> flags = {};
    bool audited = true;
};

/// Returns the views that were opened.
std::vector<std::shared_ptr<CProject>> ZClientLoadOnlineProject(ZClient& client, const OnlineLoad& load);

/// Asks a server for all that opening these views will ask it for. Any thread.
void AskWhatViewsNeed(ZClient& client, const OnlineLoad& load);

/// Points the view's data files at the project's own, or a copy's, if they can be reached from here.
bool FindLocalProjectCopy(CProject& view, const QString& serverPath);

/// How soon to look again for a view that cannot close yet.
inline constexpr double BusyViewRetrySeconds = 0.5;
/// Whether something still uses the project's view, which is to make way for a new one.
bool IsViewYetToClose(const QUuid& serverGuid, int connection);

/// Closes the view, or first only its data windows while its configuration window has unsaved changes. With a
/// connection it opens again when that server is back.
void OnServerProjectLost(ZClient& client, const QUuid& guid, std::optional<int> reopenOn);

/// Has the project server read a device's memory into a project of that name, and opens its view.
void ZClientDownloadServerProject(ZClient& client, int device, const QString& path, TimeValue start, TimeValue end);
