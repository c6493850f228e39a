#pragma once

#include "engine/project/queues/script_queue.h"

#include <optional>

struct ScriptRequest {
    QString file = {};
    /// Without a project the one with the GUID is taken, else the active one.
    ScriptContext context = {};
    bool quiet = false; ///< no message when the file cannot be loaded
};

struct ScriptEventOptions {
    bool waitForScripts = false; ///< return only when the script, and those before it, have run
    bool readsSavedData = false; ///< the script runs when the project's data that are queued by now are on the disk
    std::optional<int> argument = {};
};

enum class MissingScripts {
    Refuse,
    LeaveOut ///< and name them in the message log, when there is nobody who could see to them
};

/// Loads and runs scripts. Unconnected, no script runs. Any thread.
class ScriptHost {
public:
    virtual ~ScriptHost() = default;

    virtual bool HasScriptEngine() { return false; }

    /// Loads the file, notes it in the audit trail and queues it.
    virtual void StartScript(const ScriptRequest& /*request*/) {}
    /// The GUI thread runs the scripts that are queued by now; any other waits until they have run.
    virtual void WaitForQueuedScripts() {}

    /// The value that the latest script has left for its caller; taking it sets it to 0.
    virtual int TakeScriptReturnValue() { return 0; }
    /// The text that the run which was started under this identity has left; taking it removes it.
    virtual QString TakeScriptResult(const QUuid& /*run*/) { return {}; }
    /// Whether a script has renewed the time for which a remote reply is awaited since this was last asked.
    virtual bool TakeReplyWaitRestart() { return false; }

    /// Loads the scripts of the project's events and alarm actions. False when one cannot be loaded.
    virtual bool LoadScripts(CProject& /*project*/, bool /*quiet*/) { return true; }
    /// The same before a measurement, which also resets the project's script counters.
    virtual bool PrepareScripts(CProject& /*project*/, bool /*quiet*/, MissingScripts = MissingScripts::Refuse)
    {
        return true;
    }
    /// Queues the event's script if it is enabled and due, and tells whether it did. Called for every scan.
    virtual bool CallScriptEvent(CProject& /*project*/, ScriptEvent /*event*/, const ScriptEventOptions& = {})
    {
        return false;
    }
};
