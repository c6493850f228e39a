#include "automation/script_runner.h"

#include "batch/audit/audit_trail.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "project/lifecycle/project_lookup.h"
#include "project/model/project.h"

#include <optional>

bool ScriptRunner::HasScriptEngine()
{
    return IsConnected<ScriptEngine>();
}

void ScriptRunner::StartScript(const ScriptRequest& request)
{
    if (request.file.isEmpty() || !HasScriptEngine())
        return;
    const std::optional<QString> code = LoadScriptFile(request.file, request.quiet);
    if (!code)
        return;
    ScriptInfo script{.code = *code, .fileName = GetFileBaseName(request.file), .context = request.context};
    if (script.context.project.expired() && !script.context.projectGuid.isNull())
        script.context.project = FindProjectDocument(script.context.projectGuid);
    if (script.context.project.expired())
        script.context.project = GetActiveProject();
    TheAuditTrail().LogProjectAction(AuditAction::ScriptStarted, nullptr, {.text = request.file});
    TheScriptQueue().EnqueueScript(std::move(script));
}

void ScriptRunner::WaitForQueuedScripts()
{
    constexpr int PollMilliseconds = 10;
    while (HasScriptEngine() && !TheScriptQueue().IsEmpty()) {
        if (!IsUserInterfaceThread())
            SleepMilliseconds(PollMilliseconds);
        else if (!RunNextQueuedScript())
            return; // called by the running script, which would wait for itself
    }
}

bool ScriptRunner::RunNextQueuedScript()
{
    return TheScriptQueue().RunNext([this](ScriptInfo& script) {
        const std::shared_ptr<CProject> project = script.context.project.lock();
        std::optional<ProjectUse> use;
        if (project)
            use.emplace(*project);
        m_current = &script;
        Guarded("CMainFrame::RunScript", [&] { Connected<ScriptEngine>().RunScript(script); });
        m_current = nullptr;
    });
}

std::shared_ptr<CProject> ScriptRunner::GetScriptProject() const
{
    const std::shared_ptr<CProject> project = m_current ? m_current->context.project.lock() : nullptr;
    return project ? project : GetActiveProject();
}

void ScriptRunner::SetReturnString(const QString& text)
{
    const std::scoped_lock lock(m_answersLock);
    if (m_current)
        m_answers.insert(m_current->context.projectGuid, text);
}

QString ScriptRunner::TakeScriptReturnString(const QUuid& caller)
{
    const std::scoped_lock lock(m_answersLock);
    return m_answers.take(caller);
}
