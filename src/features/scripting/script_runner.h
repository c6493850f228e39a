#pragma once

#include "engine/project/queues/script_queue.h"
#include "engine/project/scripts/project_scripts.h"
#include "engine/settings/users/users.h"

#include <QHash>
#include <QStringList>

#include <atomic>
#include <mutex>

/// Runs the text of a script. While none is connected, no script is queued.
class ScriptEngine {
public:
    virtual ~ScriptEngine() = default;

    /// GUI thread. Reports the script's errors itself.
    virtual void RunScript(ScriptInfo&) {}
};

enum class ScriptStatistic : int {
    Minimum = 0,
    Mean = 1,
    Maximum = 2,
    StandardDeviation = 3,
    MeanKineticTemperature = 4,
    ValidScans = 5,
};

/// What is to follow when a dialog that a script has opened ends.
struct ScriptDialogEnd {
    QString endScript = {};
    QString endText = {};
    QUuid projectGuid = {};
    std::shared_ptr<const BatchFileInfo> batchRecord = {};
};

/// Has the GUI thread start the end script, if there is one. Any thread.
void PostDialogEndScript(const ScriptDialogEnd& dialog, bool confirmed);

bool IsProjectEvent(ScriptKind kind);

/// The scripts of the running program: those of projects, and files that the user or a command starts.
class ScriptRunner : public ProjectScripts {
public:
    bool HasScriptEngine() override;
    void StartScript(const ScriptRequest& request) override;
    void WaitForQueuedScripts() override;
    int TakeScriptReturnValue() override { return m_returnValue.exchange(0); }
    QString TakeScriptResult(const QUuid& run) override;
    bool TakeReplyWaitRestart() override { return m_replyWaitRestart.exchange(false); }

    /// The program ends and its tick stands still, so other threads wait for scripts no longer.
    void ReleaseWaitingWorkers() { m_ending = true; }

    /// The user has quit. The program waits for scripts, but its windows can no longer be used. GUI thread.
    void NoteQuit() { m_quit = true; }
    bool HasQuit() const { return m_quit; }

    /// GUI thread: runs the first script of the queue that may run, unless one is running.
    bool RunNextQueuedScript();
    bool IsScriptRunning() const { return m_current != nullptr; }
    /// GUI thread, between the statements of a script: once it has run for a second, a service does not keep its
    /// clients and browsers waiting for its end.
    void LetOthersBeServed();
    /// GUI thread: runs a script within the running one, if both are there. Any may run while that waits in a box for a
    /// user who may not be there, else only those of web pages.
    void RunInBetween();

    // For the methods that scripts call. GUI thread.
    static ScriptRunner& Running() { return *running; }
    ScriptInfo& Current() const { return *m_current; }
    /// Who has started the running script, if there is one.
    static AskedBy Asker()
    {
        return running && running->m_current ? running->m_current->context.askedBy : AskedBy::User;
    }
    /// The project of the running script, else the active one. Null when the script's own project has been closed, and
    /// for a browser whose user may not see it.
    std::shared_ptr<CProject> GetScriptProject() const;
    /// Who is named in the records of what it does. For a browser that is its own user.
    LoginInfo GetActor() const;
    /// From the last statistics of that project; 0 without them. Channels count from 1.
    float GetScriptChannelStatistic(int channel, ScriptStatistic type) const;
    void SetReturnValue(int value);
    /// Keeps the first answer for the caller that started the running script with a GUID of its own.
    void SetReturnString(const QString& text);

private:
    void Run(ScriptInfo& script);
    std::function<bool(const ScriptInfo&)> MayRun() const;
    bool WaitsForNobody() const;
    /// That of a start or stop which the running script has asked for, or which has come while it waits for its user.
    /// Later it could not refuse any more.
    bool RunPreparation();

    static inline ScriptRunner* running = nullptr;

    ScriptInfo* m_current = nullptr;
    double m_currentStart = 0;
    const QWidget* m_boxAtStart = nullptr; ///< of the running script
    std::atomic<int> m_returnValue = 0;
    std::atomic<bool> m_replyWaitRestart = false;
    std::atomic<bool> m_ending = false;
    bool m_quit = false;
    bool m_isAwaited = false; ///< for the GUI thread
    QStringList m_missing;    ///< files of schedules and the like that have been reported
    std::mutex m_answersLock;
    QHash<QUuid, QString> m_answers;
};
