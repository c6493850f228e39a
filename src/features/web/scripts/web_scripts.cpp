#include "features/web/scripts/web_scripts.h"

#include "common/time/clock.h"
#include "features/web/gui_calls.h"

namespace {

constexpr std::size_t MostQueuedRuns = 200;
constexpr int PollMilliseconds = 10;

} // namespace

int WebScripts::Enqueue(ScriptInfo script, std::shared_ptr<ScriptResponse> response)
{
    script.context.kind = ScriptKind::WebPage;
    script.context.askedBy = AskedBy::Client;
    // Held until the response is entered, since the run may begin at once.
    const std::scoped_lock lock(m_scriptLock);
    ForgetEndedRuns();
    const int run = m_responses.size() < MostQueuedRuns ? TheScriptQueue().EnqueueScript(std::move(script)) : 0;
    if (run != 0)
        m_responses[run] = std::move(response);
    return run;
}

std::shared_ptr<const ScriptResponse> WebScripts::Run(ScriptInfo script, const GuiCalls& gui)
{
    const auto response = std::make_shared<ScriptResponse>();
    const int run = Enqueue(std::move(script), response);
    while (TheScriptQueue().IsQueued(run)) {
        gui.ThrowIfClosed();
        SleepMilliseconds(PollMilliseconds);
    }
    return run != 0 ? response : nullptr;
}

std::shared_ptr<ScriptResponse> WebScripts::ResponseOf(int runNumber)
{
    const std::scoped_lock lock(m_scriptLock);
    if (!m_responses.contains(runNumber))
        ForgetEndedRuns();
    std::shared_ptr<ScriptResponse>& response = m_responses[runNumber];
    if (!response)
        response = std::make_shared<ScriptResponse>();
    return response;
}

void WebScripts::ForgetEndedRuns()
{
    std::erase_if(m_responses, [](const auto& entry) { return !TheScriptQueue().IsQueued(entry.first); });
}
