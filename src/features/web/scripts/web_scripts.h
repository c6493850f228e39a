#pragma once

#include "engine/project/queues/script_queue.h"
#include "features/web/scripts/response_object.h"

#include <map>

class GuiCalls;

/// Queues the scripts that browsers ask for. Each run has a response of its own. Any thread.
class WebScripts {
public:
    /// 0 when it is not queued: there is no engine, or browsers have queued too many already.
    int Enqueue(ScriptInfo script, std::shared_ptr<ScriptResponse> response = {});
    /// Returns when the run has ended; null when it was not queued. Throws when `gui` is closed first.
    std::shared_ptr<const ScriptResponse> Run(ScriptInfo script, const GuiCalls& gui);

    /// For a run that nobody waits for, one that nobody will read. GUI thread.
    std::shared_ptr<ScriptResponse> ResponseOf(int runNumber);

private:
    void ForgetEndedRuns();

    std::mutex m_scriptLock;
    std::map<int, std::shared_ptr<ScriptResponse>> m_responses;
};
