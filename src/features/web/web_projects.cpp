#include "features/web/web_projects.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/time/time_text.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/scripting/script_state.h"

namespace {

constexpr int DateLength = 10;

bool IsInScope(const CProject& project, ProjectScope scope)
{
    return !project.document.closing &&
           (scope == ProjectScope::Open || project.IsMeasuring() || project.remote.runsOnServer);
}

/// The channel group that has the same path below its root as the user's group has below its own.
bool IsInGroupOfUser(const CProject& project, int number, const WebUser& user)
{
    const QStringList levels = GetUserGroupName(user.loginName).split(GroupPathSeparator, Qt::SkipEmptyParts);
    const ChannelGroup* group = &*project.settings.groups;
    for (const QString& name : levels.mid(1)) {
        const auto child = std::ranges::find(group->children, name, &ChannelGroup::name);
        if (child == group->children.end())
            return false;
        group = &*child;
    }
    return levels.size() > 1 && TestBit(group->members, number - 1);
}

std::optional<QString> FormatTimer(const CProject& project, std::int64_t index)
{
    const std::scoped_lock lock(project.math.lock);
    if (index < 0 || index >= std::ssize(project.math.timers))
        return std::nullopt;
    return FormatDuration(GetTimeMeasurementElapsed(project.math.timers[index]));
}

QString FormatTimeCounter(const CProject& project)
{
    return FormatDuration(GetMeasurementSeconds(project) + GetTimeCounterOffset(project));
}

std::optional<QString> FormatChannelValue(const Channel* channel)
{
    const ScanChannelInfo value = channel ? channel->run.current : ScanChannelInfo();
    if (!channel || value.Status() != ValueStatus::Valid)
        return std::nullopt;
    return Format("%1.*f", GetPlainDecimals(*channel, value.value), value.value);
}

} // namespace

std::shared_ptr<CProject> FindWebProject(const QString& name, ProjectScope scope, const WebUser& user)
{
    const bool isNamed = !name.isEmpty() && name != CurrentProjectKey;
    std::vector<std::shared_ptr<CProject>> projects = ProjectDocuments();
    std::erase_if(projects, [&](const auto& project) {
        return !IsInScope(*project, isNamed ? scope : ProjectScope::Started) ||
               (isNamed && GetFileBaseName(project->files.path).compare(name, Qt::CaseInsensitive) != 0);
    });
    const auto best = std::ranges::max_element(projects, {}, [&](const auto& project) {
        return std::pair(MaySeeProject(user, *project), IsInScope(*project, ProjectScope::Started));
    });
    return best == projects.end() ? nullptr : *best;
}

bool IsDelivering(const CProject& project)
{
    return project.run.state.Has(RunState::Polling) || project.remote.surveillanceRunning;
}

bool MaySeeProject(const WebUser& user, const CProject& project)
{
    return !IsLoginGateOn() ||
           (user.loggedIn &&
            (user.administratorSlot || CheckProjectAccess(project.settings.owners, user.loginName, user.userId)));
}

const Channel* FindWebChannel(const CProject& project, int number, const WebUser& user)
{
    const Channel* channel = GetChannel(project, number);
    if (!channel || !MaySeeProject(user, project))
        return nullptr;
    const bool byGroup =
        IsLoginGateOn() && Settings()->web.channelAccessByGroup && HasChannelGroups(project) && !user.administratorSlot;
    return !byGroup || IsInGroupOfUser(project, number, user) ? channel : nullptr;
}

std::optional<QString> FormatLiveValue(CProject* project, int code, const WebUser& user)
{
    if (code == DateCode || code == TimeCode) {
        const QString now = FormatDateTime(TheEngine().PublishedClock(), TimeLayout::DateTime, MonthStyle::Number);
        return code == DateCode ? now.left(DateLength) : now.mid(DateLength + 1);
    }
    if (!project || !MaySeeProject(user, *project))
        return std::nullopt;
    if (code < TimeCounterCode)
        return FormatTimer(*project, std::int64_t{FirstTimerCode} - code);
    if (!IsDelivering(*project))
        return std::nullopt;
    return code == TimeCounterCode ? FormatTimeCounter(*project)
                                   : FormatChannelValue(FindWebChannel(*project, code, user));
}

QString FormatTimeCounterOffset(const CProject& project)
{
    return FormatDuration(GetTimeCounterOffset(project));
}
