#include "engine/project/file/project_file.h"

#include "engine/project/model/document_state.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

struct PendingOpens {
    std::mutex mutex;
    std::vector<ProjectOpenInfo> requests;
};

PendingOpens& Pending()
{
    static PendingOpens pending;
    return pending;
}

} // namespace

void AddPendingOpen(ProjectOpenInfo info)
{
    std::scoped_lock lock(Pending().mutex);
    Pending().requests.push_back(std::move(info));
}

std::optional<ProjectOpenInfo> TakePendingOpen(const QString& path)
{
    std::scoped_lock lock(Pending().mutex);
    std::vector<ProjectOpenInfo>& requests = Pending().requests;
    const auto found = std::ranges::find_if(
        requests, [&](const ProjectOpenInfo& request) { return request.path.compare(path, Qt::CaseInsensitive) == 0; });
    if (found == requests.end())
        return std::nullopt;
    ProjectOpenInfo request = std::move(*found);
    requests.erase(found);
    return request;
}
