#include "engine/acquisition/engine/start_request.h"

#include "engine/acquisition/engine/project_control.h"
#include "engine/project/model/project.h"

#include <map>
#include <mutex>
#include <utility>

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

AwaitedStart::AwaitedStart(CProject& project) : m_request(project), m_tests(BeginDeviceTests(project)) {}

bool AwaitedStart::IsReady()
{
    using namespace std::chrono_literals;
    return m_tests.Wait(std::exchange(m_isNew, false) ? 300ms : 0ms) || IsGivenUp();
}
