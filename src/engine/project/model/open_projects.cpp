#include "engine/project/model/open_projects.h"

#include <algorithm>
#include <mutex>

namespace {

struct OpenProject {
    const CProject* address = nullptr;
    std::weak_ptr<CProject> project;
};

// No share in a project may be given up under the lock: its destructor takes the lock too.
struct ProjectLists {
    std::mutex mutex;
    std::vector<OpenProject> open;
    std::vector<std::shared_ptr<CProject>> documents;
};

ProjectLists& Lists()
{
    // Never destroyed, because a project may outlive any other static object.
    static ProjectLists& lists = *new ProjectLists;
    return lists;
}

} // namespace

std::vector<std::shared_ptr<CProject>> OpenProjects()
{
    std::vector<std::shared_ptr<CProject>> projects;
    std::scoped_lock lock(Lists().mutex);
    projects.reserve(Lists().open.size());
    for (const OpenProject& entry : Lists().open) {
        if (std::shared_ptr<CProject> project = entry.project.lock())
            projects.push_back(std::move(project));
    }
    return projects;
}

bool IsValidProject(const CProject* project)
{
    std::scoped_lock lock(Lists().mutex);
    const auto entry = std::ranges::find(Lists().open, project, &OpenProject::address);
    return entry != Lists().open.end() && !entry->project.expired();
}

std::vector<std::shared_ptr<CProject>> ProjectDocuments()
{
    std::scoped_lock lock(Lists().mutex);
    return Lists().documents;
}

void AddProjectDocument(std::shared_ptr<CProject> project)
{
    std::scoped_lock lock(Lists().mutex);
    if (project && std::ranges::find(Lists().documents, project) == Lists().documents.end())
        Lists().documents.push_back(std::move(project));
}

void DropProjectDocument(const CProject& project)
{
    std::shared_ptr<CProject> dropped; // outlives the lock
    std::scoped_lock lock(Lists().mutex);
    auto& documents = Lists().documents;
    const auto entry = std::ranges::find_if(documents, [&](const auto& each) { return each.get() == &project; });
    if (entry == documents.end())
        return;
    dropped = std::move(*entry);
    documents.erase(entry);
}

void RegisterOpenProject(const std::shared_ptr<CProject>& project)
{
    std::scoped_lock lock(Lists().mutex);
    Lists().open.push_back({project.get(), project});
}

void UnregisterOpenProject(const CProject* project)
{
    std::scoped_lock lock(Lists().mutex);
    std::erase_if(Lists().open, [&](const OpenProject& entry) { return entry.address == project; });
}
