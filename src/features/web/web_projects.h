#pragma once

// What a browser's user may see of the open projects: the one check for mark-up, live data and images. GUI thread.

#include "features/web/web_user.h"

#include <memory>

class CProject;
struct Channel;

/// A page's name for the current project, as is no name at all.
inline constexpr char CurrentProjectKey[] = "*";

enum class ProjectScope {
    Started,
    Open
};

/// By its name in a page; null when there is none. The current project is the first started one. Of several that are
/// meant, those that this user may see come first, then the started ones. The others remain to be refused to him.
std::shared_ptr<CProject> FindWebProject(const QString& name, ProjectScope scope, const WebUser& user);

/// Started, and neither waiting nor paused; or watched on a remote server.
bool IsDelivering(const CProject& project);
bool MaySeeProject(const WebUser& user, const CProject& project);
/// Null also when he may not see the project, or his group may not see the channel.
const Channel* FindWebChannel(const CProject& project, int number, const WebUser& user);

// What a live element shows: a channel by its number, or one of these.
inline constexpr int TimeCounterCode = 0;
inline constexpr int DateCode = -1;
inline constexpr int TimeCode = -2;
inline constexpr int FirstTimerCode = -100; ///< the further ones count down

/// The text for a value code, of a project that may be null. Nothing when it is not available.
std::optional<QString> FormatLiveValue(CProject* project, int code, const WebUser& user);
/// What the time counter shows while it does not count.
QString FormatTimeCounterOffset(const CProject& project);
