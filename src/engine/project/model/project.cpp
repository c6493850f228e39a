#include "engine/project/model/project.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/system/program_state.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project_uses.h"
#include "platform/priority_inheritance.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

struct UsesOfOtherThreads {
    std::mutex lock;
    std::map<const ProjectUse*, const CProject*> projects;
};

UsesOfOtherThreads& OtherUses()
{
    static UsesOfOtherThreads uses;
    return uses;
}

} // namespace

CProject::CProject()
{
    // The measurement thread takes these with every scan, while windows and remote clients read.
    for (std::recursive_mutex* lock : {&history.lock, &remote.lock, &math.lock})
        platform::InheritPriority(*lock);
}

CProject::~CProject()
{
    UnregisterOpenProject(this);

    // The project file of a remote view is only a copy of what the server sent. A file that merely says it is one,
    // with no server behind it, is somebody's and stays.
    if (IsRemoteView() && remote.serverConnection >= 0 && !edit.isWorkingCopy && !files.IsUnnamed())
        RemoveFile(files.path);
}

QString CProject::Name() const
{
    return GetFileBaseName(files.displayPath);
}

std::shared_ptr<CProject> MakeProject(OpenKind kind)
{
    std::shared_ptr<CProject> project(new CProject);
    project->document.openKind = kind;
    RegisterOpenProject(project);
    return project;
}

void NewProjectIdentity(CProject& project)
{
    project.settings.guid = QUuid::createUuid();
}

bool IsEditable(const CProject& project)
{
    const auto isForeign = [](ProjectOrigin origin) {
        return origin != ProjectOrigin::Local && origin != ProjectOrigin::DeviceDownload;
    };
    if (isForeign(project.settings.origin) && isForeign(project.settings.storedOrigin))
        return false;
    return !project.IsMeasuring() &&
           !project.run.condition.HasAny(
               {ProjectState::ConfigurationOpen, ProjectState::NeverSaved, ProjectState::ScreenEditorOpen});
}

bool RunAllows(const CProject& project, TestAction action)
{
    const Flags<RunKind> kind = project.run.kind.Load();
    if (kind.Has(RunKind::Reference))
        return false;
    return !kind.Has(RunKind::Test) || project.run.testActions.Has(action);
}

void IncrementProjectCounter(CProject& project)
{
    ++project.document.useCount;
}

void DecrementUseCount(CProject& project)
{
    int count = project.document.useCount;
    while (count > 0 && !project.document.useCount.compare_exchange_weak(count, count - 1)) {
    }
}

ProjectUse::ProjectUse(CProject& project) : m_project(project.shared_from_this())
{
    IncrementProjectCounter(*m_project);
    if (IsUserInterfaceThread())
        return;
    UsesOfOtherThreads& others = OtherUses();
    const std::scoped_lock lock(others.lock);
    others.projects.emplace(this, m_project.get());
}

ProjectUse::~ProjectUse()
{
    LeaveToGuiThread(*this);
    DecrementUseCount(*m_project);
}

void LeaveToGuiThread(const ProjectUse& use)
{
    UsesOfOtherThreads& others = OtherUses();
    const std::scoped_lock lock(others.lock);
    others.projects.erase(&use);
}

int CountUsesOfOtherThreads(const CProject& project)
{
    UsesOfOtherThreads& others = OtherUses();
    const std::scoped_lock lock(others.lock);
    return static_cast<int>(std::ranges::count(others.projects, &project, [](const auto& use) { return use.second; }));
}
