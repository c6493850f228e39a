#include "features/scripting/script_languages.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/scripting/jscript/jscript_engine.h"
#include "features/scripting/offline_files.h"
#include "features/scripting/script_windows.h"
#include "features/scripting/stop_offer.h"
#include "features/scripting/texts.h"
#include "platform/process.h"
#include "platform/stop_signal.h"

#include <condition_variable>
#include <thread>

namespace {

/// Once the program has been told to end, a script gets this long: enough for the scripts that run at the end.
constexpr std::chrono::milliseconds LookInterval{100};
constexpr int LooksOfGrace = 50;

/// A script without a user can hold up all other scripts, also those of alarms, and nobody sees it.
constexpr double SecondsUntilReport = 60;
constexpr double LongestSecondsBeforeOthers = 600;

void LogError(const QString& message)
{
    AddDeviceMessage(MessageKind::ScriptError, message);
    WriteTrace("Script error: " + message);
}

/// Whether the computer is about to run out of memory because of what the script has taken. The system would then end
/// the program, and with it the measurement.
bool TakesAllMemory(std::uint64_t memoryBefore)
{
    constexpr std::uint64_t LargeShare = 10;
    const std::uint64_t share = platform::TotalMemory() / LargeShare;
    return platform::AvailableMemory() < share && platform::ResidentMemory() > memoryBefore + share;
}

/// A script that did not get to its end leaves its windows open, and nobody else closes them.
void CloseWindowsOf(const ScriptInfo& script)
{
    Connected<ScriptWindows>().CloseRequestWindow();
    Connected<ScriptDialogs>().DialogRemove(script.dialogNumber);
}

/// An endless script must not keep the service from ending, nor bring the program down.
template <class Engine>
std::optional<vbs::Error> RunIn(const std::vector<vbs::NamedItem>& items, const ScriptInfo& script,
                                std::chrono::milliseconds patience)
{
    StopOffer offer(script, patience);
    Engine engine;
    engine.Control().mayGoOn = [&] {
        if (IsServiceMode()) {
            ScriptRunner::Running().LetOthersBeServed();
            return true;
        }
        const bool goesOn = offer.Update();
        if (!goesOn)
            LogError(Format("'%s' was stopped by the user", script.fileName));
        return goesOn;
    };
    for (const vbs::NamedItem& item : items)
        engine.AddNamedItem(item.name, item.object);
    const std::uint64_t memoryBefore = platform::ResidentMemory();
    const bool hasUser = !IsServiceMode() && script.context.askedBy == AskedBy::User;
    const std::jthread watcher([&engine, &offer, &script, memoryBefore, hasUser](std::stop_token finished) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        const double start = GetPerformanceSeconds();
        double busySeconds = 0;
        double lastLook = start;
        bool isReported = hasUser;
        for (int looks = 0; looks < LooksOfGrace; looks += platform::IsStopRequested()) {
            std::condition_variable_any().wait_for(lock, finished, LookInterval, [] { return false; });
            if (finished.stop_requested())
                return;
            const double now = GetPerformanceSeconds();
            const double sinceLastLook = now - std::exchange(lastLook, now);
            busySeconds += offer.AwaitsUser() ? 0 : sinceLastLook;
            if (now - start >= SecondsUntilReport && !std::exchange(isReported, true))
                LogError(Format("'%s' has been running for a minute", script.fileName));
            if (!hasUser && busySeconds >= LongestSecondsBeforeOthers && TheScriptQueue().HasWaitingScripts()) {
                LogError(Format("'%s' was stopped after ten minutes, since other scripts wait", script.fileName));
                return engine.Stop();
            }
            if (IsServiceMode() || offer.IsDue())
                engine.Control().Ask();
            if (TakesAllMemory(memoryBefore)) {
                LogError(Format("'%s' was stopped, since it took all memory", script.fileName));
                return engine.Stop();
            }
        }
        WriteLogLine("A script was stopped because the program ends");
        engine.Stop();
    });
    std::optional<WorkForOthers::Interruption> ownBoxes;
    if (script.context.askedBy != AskedBy::Client)
        ownBoxes.emplace();
    std::optional<vbs::Error> error = engine.Run(script.code);
    if (engine.Control().IsStopped())
        CloseWindowsOf(script);
    return error;
}

QString FormatError(const ScriptInfo& script, const vbs::Error& error)
{
    const QString line =
        QString(script.code).remove('\r').section('\n', error.position.line - 1, error.position.line - 1);
    return Format("'%s'  Line:%d  Char:%ld %s ;%s", script.fileName, error.position.line, error.position.column,
                  error.description, error.position.line > 0 ? line : QString());
}

void LogErrorOf(const ScriptInfo& script, const QString& message)
{
    const ScriptKind kind = script.context.kind;
    const std::shared_ptr<CProject> project = script.context.project.lock();
    if (!project || !IsProjectEvent(kind))
        LogError(message);
    else if (!IsScanScript(kind) || !std::exchange(project->run.scripts.errorReported, true))
        LogError(GetFileBaseName(project->files.path) + ": " + message);
}

void OnScriptError(const ScriptInfo& script, const vbs::Error& error)
{
    QString message = FormatError(script, error);
    const ScriptKind kind = script.context.kind;
    if (kind == ScriptKind::User)
        ShowMessage(message.replace(';', '\n'));
    else
        LogErrorOf(script, message);
    CloseWindowsOf(script);

    if (error.inText && !IsScanScript(kind) && kind != ScriptKind::WebPage &&
        !Connected<MeasurementControl>().IsStartingUnattended())
        ServiceMessage(text::UnableToCompileScript);
}

} // namespace

ScriptLanguages::ScriptLanguages()
{
    AddScriptItemName("ZELK", new ScriptObject);
}

void ScriptLanguages::AddScriptItemName(const QString& name, vbs::Value object)
{
    m_items.push_back({name, std::move(object)});
}

void ScriptLanguages::RunScript(ScriptInfo& script)
{
    std::optional<vbs::Error> error;
    const QString earlierMessages = std::exchange(CollectedMessages(), {});
    const bool ranThrough = Guarded("CMainFrame::RunScript", [&] {
        const bool isJScript = !script.isScriptPage && Startup()->scriptLanguage == ScriptLanguage::JScript;
        error = isJScript ? RunIn<JScriptEngine>(m_items, script, m_patience)
                          : RunIn<vbs::Interpreter>(m_items, script, m_patience);
    });
    TheOfflineFiles().ReleaseProjects();
    Connected<ScriptDialogs>().ReleaseMainWindow();
    // They are the messages that a user would have seen in boxes.
    const QString messages = std::exchange(CollectedMessages(), earlierMessages);
    if (WorkForOthers::IsOn() && !IsServiceMode() && !messages.isEmpty())
        LogErrorOf(script, Format("'%s': %s", script.fileName, messages));
    CollectMessage(messages);
    if (error)
        OnScriptError(script, *error);
    if (!ranThrough) {
        WriteTrace("Run script Crash");
        ServiceMessage(text::UnableToRunScript);
    }
}

ScriptLanguages& TheScriptLanguages()
{
    return dynamic_cast<ScriptLanguages&>(Connected<ScriptEngine>());
}
