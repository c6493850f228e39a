#pragma once

#include "automation/script_queue.h"
#include "project/scripts/project_scripts.h"

#include <QHash>

#include <mutex>

/// Runs the text of a script. While none is connected, no script is queued.
class ScriptEngine {
public:
    virtual ~ScriptEngine() = default;

    /// GUI thread. Reports the script's errors itself.
    virtual void RunScript(ScriptInfo&) {}
};

/// The scripts of the running program: those of projects, and files that the user or a command starts.
class ScriptRunner : public ProjectScripts {
public:
    bool HasScriptEngine() override;
    void StartScript(const ScriptRequest& request) override;
    void WaitForQueuedScripts() override;

    /// GUI thread: runs the first script of the queue, unless one is running.
    bool RunNextQueuedScript();
    bool IsScriptRunning() const { return m_current != nullptr; }

    // For the methods that scripts call. GUI thread.
    /// The project of the running script, else the active one.
    std::shared_ptr<CProject> GetScriptProject() const;
    /// Keeps an answer for the caller that started the running script with a GUID of its own.
    void SetReturnString(const QString& text);
    /// Any thread.
    QString TakeScriptReturnString(const QUuid& caller);

private:
    const ScriptInfo* m_current = nullptr;
    std::mutex m_answersLock;
    QHash<QUuid, QString> m_answers;
};
