#include "features/scripting/script_runner.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/script_kinds.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scripts/texts.h"
#include "engine/settings/messages/messages.h"
#include "features/scripting/script_devices.h"
#include "features/scripting/script_web_sessions.h"
#include "features/scripting/script_windows.h"
#include "platform/stop_signal.h"

#include <QScopedValueRollback>

#include <optional>
#include <utility>

namespace {

constexpr int PollMilliseconds = 10;
/// Each waits on the stack of the next.
constexpr int MostInBetween = 50;

/// True also when that project is gone by now.
bool NamesProject(const ScriptContext& context)
{
    return std::weak_ptr<CProject>().owner_before(context.project);
}

/// It may refuse the start or stop that it belongs to, and gives a batch its inputs.
bool IsPreparation(const ScriptInfo& script)
{
    const ScriptKind kind = script.context.kind;
    return kind == ScriptKindOf(ScriptEvent::DaqPreparation) || kind == ScriptKind::BatchSessionStart ||
           kind == ScriptKind::BatchSessionStop;
}

/// Its starter waits for the return value, which no other script must wipe out that runs meanwhile.
bool HasVerdict(const ScriptInfo& script)
{
    const ScriptKind kind = script.context.kind;
    return IsPreparation(script) || kind == ScriptKindOf(ScriptEvent::NewProjectCreated) ||
           kind == ScriptKindOf(ScriptEvent::BeforeSavingConfiguration);
}

/// It would find the file that a measurement has just finished without its end. A disk that fails does not hold it up
/// for ever.
bool AwaitsSaves(const ScriptInfo& script)
{
    constexpr double LongestWait = 5;
    const std::shared_ptr<CProject> project = script.saveMark != 0 ? script.context.project.lock() : nullptr;
    return project && GetPerformanceSeconds() - script.saveWaitStart <= LongestWait &&
           (TheSaveManager().HasPendingSave(*project, SaveKind::ProjectData, script.saveMark) ||
            TheSaveManager().HasPendingSave(*project, SaveKind::ThermalImages, script.saveMark));
}

/// Then it may wait for them, and would do so for ever on top of one.
bool AsksForPrintouts(const ScriptInfo& script)
{
    return script.code.contains("GetPrintStatus", Qt::CaseInsensitive);
}

} // namespace

bool IsProjectEvent(ScriptKind kind)
{
    return static_cast<int>(kind) < ScriptEventCount;
}

void PostDialogEndScript(const ScriptDialogEnd& dialog, bool confirmed)
{
    if (!dialog.endScript.isEmpty())
        PostCommand({.code = MF_CMD_START_SCRIPT,
                     .text1 = dialog.endScript,
                     .text2 = Format("%d,0,0\n%s", confirmed, dialog.endText),
                     .value = static_cast<int>(ScriptKind::DialogEnd),
                     .projectGuid = dialog.projectGuid,
                     .batchRecord = dialog.batchRecord});
}

bool ScriptRunner::HasScriptEngine()
{
    return IsConnected<ScriptEngine>();
}

void ScriptRunner::StartScript(const ScriptRequest& request)
{
    if (request.file.isEmpty() || !HasScriptEngine())
        return;
    // Nobody may be there to close a box, and the next one would open on top of it.
    const bool isLogged = !request.quiet && request.context.askedBy == AskedBy::Program;
    const std::optional<QString> code = LoadScriptFile(request.file, request.quiet || isLogged);
    if (!code) {
        // Once, as a schedule may ask for it each minute. One that is there was refused, which has been logged.
        if (isLogged && !m_missing.contains(request.file) && !OpenFileShared(request.file, OpenMode::Read)) {
            m_missing += request.file;
            AddDeviceMessage(MessageKind::ScriptError,
                             Format(text::CannotLoadScript, request.file).replace(u'\n', u' '));
        }
        return;
    }
    if (isLogged)
        m_missing.removeAll(request.file);
    ScriptInfo script{.code = *code, .fileName = GetFileBaseName(request.file), .context = request.context};
    if (!NamesProject(script.context) && !script.context.projectGuid.isNull())
        script.context.project = FindProjectDocument(script.context.projectGuid);
    // Only the GUI thread knows the active project; otherwise it is the one that is active when the script runs.
    if (!NamesProject(script.context) && IsUserInterfaceThread())
        script.context.project = GetActiveProject();
    const WorkForOthers asked(request.context.askedBy);
    TheAuditTrail().LogProjectAction(AuditAction::ScriptStarted, nullptr, {.text = request.file});
    TheScriptQueue().EnqueueScript(std::move(script));
}

void ScriptRunner::WaitForQueuedScripts()
{
    // Not for those that are queued meanwhile: slow scan scripts of two projects never leave the queue empty.
    const int last = TheScriptQueue().LastQueuedRun();
    while (HasScriptEngine() && TheScriptQueue().IsQueued(last)) {
        if (IsUserInterfaceThread()) {
            const QScopedValueRollback awaited(m_isAwaited, true);
            if (!RunNextQueuedScript() && !RunPreparation())
                return; // called by the running script, which would wait for itself
        } else if (m_ending) {
            return;
        } else {
            SleepMilliseconds(PollMilliseconds);
        }
    }
}

void ScriptRunner::Run(ScriptInfo& script)
{
    while (AwaitsSaves(script))
        SleepMilliseconds(PollMilliseconds);
    const std::shared_ptr<CProject> project = script.context.project.lock();
    std::optional<ProjectUse> use;
    if (project)
        use.emplace(*project);
    const bool perScan = project && IsScanScript(script.context.kind);
    if (perScan)
        project->run.scripts.running = true;
    if (script.context.restartsReplyWait)
        m_replyWaitRestart = true;
    const WorkForOthers::Interruption ownWork;
    const WorkForOthers asked(script.context.askedBy);
    running = this;
    ScriptInfo* const outer = std::exchange(m_current, &script);
    script.context.awaited |= outer && outer->context.awaited;
    const QScopedValueRollback start(m_currentStart, GetPerformanceSeconds());
    const QScopedValueRollback box(m_boxAtStart, Connected<ScriptWindows>().ModalBox());
    SetReturnValue(0);
    Guarded("CMainFrame::RunScript", [&] { Connected<ScriptEngine>().RunScript(script); });
    m_current = outer;
    if (!outer)
        TheScriptDevices().GiveBackMeasured();
    if (perScan)
        project->run.scripts.running = false;
}

bool ScriptRunner::RunNextQueuedScript()
{
    if (!m_current || WaitsForNobody())
        TheScriptDevices().GiveBackMeasured();
    return TheScriptQueue().RunNext([this](ScriptInfo& script) { Run(script); }, MayRun());
}

std::function<bool(const ScriptInfo&)> ScriptRunner::MayRun() const
{
    // No others are held back: a printout lasts as long as any dialog that has been opened on top of it.
    return [this, onPrintout = Connected<PrintQueue>().IsPrinting()](const ScriptInfo& script) {
        return (!onPrintout || script.context.awaited || IsScanScript(script.context.kind) ||
                !AsksForPrintouts(script)) &&
               (m_isAwaited || !AwaitsSaves(script));
    };
}

bool ScriptRunner::RunPreparation()
{
    // Whoever awaits the running one would get the answer of this.
    return m_current && !m_current->context.awaited &&
           TheScriptQueue().RunInBetween([this](ScriptInfo& script) { Run(script); }, IsPreparation, MostInBetween + 1);
}

void ScriptRunner::LetOthersBeServed()
{
    constexpr double PatienceSeconds = 1;
    if (!IsServiceMode() || platform::IsStopRequested() || GetPerformanceSeconds() - m_currentStart <= PatienceSeconds)
        return;
    PumpOneMessage();
    RunInBetween();
}

void ScriptRunner::RunInBetween()
{
    const auto run = [this](ScriptInfo& script) { Run(script); };
    const auto isPage = [](const ScriptInfo& script) { return script.isScriptPage && !AsksForPrintouts(script); };
    // Slow pages must not pile up on one another.
    const int mostBeforePage = m_current && m_current->isScriptPage ? 1 : MostInBetween + 1;
    const QString messages = CollectedMessages();
    if (!WaitsForNobody() || !TheScriptQueue().RunInBetween(run, MayRun(), MostInBetween))
        TheScriptQueue().RunInBetween(run, isPage, mostBeforePage);
    CollectedMessages() = messages;
}

/// Whether the running script has a box open that nobody may ever see, since nobody has started it.
bool ScriptRunner::WaitsForNobody() const
{
    const QWidget* const box = Connected<ScriptWindows>().ModalBox();
    return m_current && m_current->context.askedBy == AskedBy::Program && !m_current->context.awaited && box &&
           box != m_boxAtStart;
}

std::shared_ptr<CProject> ScriptRunner::GetScriptProject() const
{
    const std::shared_ptr<CProject> project =
        m_current && NamesProject(m_current->context) ? m_current->context.project.lock() : GetActiveProject();
    const bool isHidden = project && m_current && m_current->context.kind == ScriptKind::WebPage &&
                          !Connected<ScriptWebSessions>().MaySeeProject(m_current->context.text3, *project);
    return isHidden ? nullptr : project;
}

LoginInfo ScriptRunner::GetActor() const
{
    if (m_current && m_current->context.kind == ScriptKind::WebPage) {
        const auto user = Connected<WebNotifications>().FindSessionUser(m_current->context.text3);
        if (user && user->loggedIn)
            return {user->name, user->userId};
        if (!IsServiceMode())
            return {}; // not whoever sits here
    }
    return {GetCurrentUserName(), GetUserId()};
}

float ScriptRunner::GetScriptChannelStatistic(int channel, ScriptStatistic type) const
{
    const std::shared_ptr<CProject> project = GetScriptProject();
    if (!project || channel < 1 || channel > project->channels.Count())
        return 0;
    const std::vector<StatisticResultItemInfo>& results = project->statistics.holders.front().channels;
    if (channel > std::ssize(results))
        return 0;
    const StatisticResultItemInfo& result = results[channel - 1];
    switch (type) {
    case ScriptStatistic::Minimum:
        return result.minimum;
    case ScriptStatistic::Mean:
        return result.mean;
    case ScriptStatistic::Maximum:
        return result.maximum;
    case ScriptStatistic::StandardDeviation:
        return result.standardDeviation;
    case ScriptStatistic::MeanKineticTemperature:
        return result.meanKineticTemperature;
    case ScriptStatistic::ValidScans:
        return static_cast<float>(result.validScans);
    }
    return 0;
}

void ScriptRunner::SetReturnValue(int value)
{
    if (!m_current || HasVerdict(*m_current))
        m_returnValue = value;
}

void ScriptRunner::SetReturnString(const QString& text)
{
    const std::scoped_lock lock(m_answersLock);
    if (m_current && !m_answers.contains(m_current->context.projectGuid))
        m_answers.insert(m_current->context.projectGuid, text);
}

QString ScriptRunner::TakeScriptResult(const QUuid& run)
{
    const std::scoped_lock lock(m_answersLock);
    return m_answers.take(run);
}
