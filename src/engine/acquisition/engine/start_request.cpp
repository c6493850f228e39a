#include "engine/acquisition/engine/start_request.h"

#include "engine/project/model/project.h"

#include <map>
#include <mutex>

namespace {

std::mutex lock;
/// How often each project has been stopped before it measured.
std::map<QUuid, int> stops;

} // namespace

StartRequest::StartRequest(const CProject& project) : m_project(project.settings.guid)
{
    const std::scoped_lock guard(lock);
    m_stops = stops[m_project];
}

bool StartRequest::IsGivenUp() const
{
    const std::scoped_lock guard(lock);
    return stops[m_project] != m_stops;
}

void StartRequest::GiveUpAll(const CProject& project)
{
    const std::scoped_lock guard(lock);
    ++stops[project.settings.guid];
}
