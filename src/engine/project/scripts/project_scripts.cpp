#include "engine/project/scripts/project_scripts.h"

#include "common/compression/ppm_file.h"
#include "common/files/containment.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "common/system/utf8.h"
#include "common/time/clock.h"
#include "engine/devices/last_device_error.h"
#include "engine/hooks/remote_messages.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scripts/texts.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"

#include <cmath>
#include <utility>

namespace {

constexpr QByteArrayView ProtectedSignature = "PPMD_A";

std::optional<QByteArray> Unpack(const QString& path)
{
    const QString temporary = MakeTempFileName();
    if (temporary.isEmpty())
        return std::nullopt;
    const std::optional<QByteArray> content = ExpandPpmFile(path, temporary) ? ReadWholeFile(temporary) : std::nullopt;
    RemoveFile(temporary);
    return content;
}

void ReportRefusal(const QString& path, const char* reason)
{
    WriteTrace(path, reason);
    AddDeviceMessage(MessageKind::ScriptError, Format("%s: %s", path, reason));
}

/// Never null, which would mean "not loaded".
QString WithUniformLineEnds(QByteArray content)
{
    content.replace("\r\n", "\n");
    if (!content.isEmpty() && !content.endsWith('\n'))
        content += '\n';
    return content.isEmpty() ? QString("") : DecodeEither(content.replace("\n", "\r\n"));
}

bool IsServerSide(const CProject& project)
{
    return (IsDataAcquisitionServer() && !project.IsRemoteView()) || IsServiceClient();
}

bool IsMeasurementEvent(ScriptEvent event)
{
    using enum ScriptEvent;
    return event == StartMeasurement || event == EachScan || event == StopMeasurement || event == AutoFileCompleted ||
           event == Unnamed || event == Scheduler || event == StatusWindowEvent || event == BeforeScan;
}

bool RunsOnThisSide(ScriptEvent event, ScriptMode mode, bool serverSide)
{
    if (serverSide)
        return mode != ScriptMode::Client;
    return mode != ScriptMode::Server && !(mode == ScriptMode::Standard && IsMeasurementEvent(event));
}

/// The file time of a script that a start has left out.
constexpr TimeValue AwaitedScript = -1;

struct LoadedScript {
    QString text;
    TimeValue fileTime = 0;
};

bool LoadFile(const QString& path, bool quiet, QStringList* missing, LoadedScript& script)
{
    const std::optional<QString> text = LoadScriptFile(path, quiet || missing);
    if (text) {
        script = {*text, GetFileTimeValue(path)};
    } else if (missing) {
        missing->append(path);
        script.fileTime = AwaitedScript;
    } else {
        SetLastDeviceError(Format(text::CannotLoadScript, path));
    }
    return text || missing;
}

bool IsScanEvent(ScriptEvent event)
{
    return event == ScriptEvent::EachScan || event == ScriptEvent::BeforeScan;
}

/// Comes again and again, without anybody's doing.
bool IsRepeated(ScriptEvent event)
{
    return IsScanEvent(event) || event == ScriptEvent::Scheduler;
}

bool IsBeforeScanDue(CProject& project)
{
    const double timeLeft = project.run.schedule.baseTime + project.settings.interval.seconds - GetLocalTimeSeconds();
    return timeLeft <= project.settings.automation.scripts.leadTime &&
           !std::exchange(project.run.scripts.beforeScanFired, true);
}

void ReportOverflow(CProject& project)
{
    if (!std::exchange(project.run.scripts.overflowReported, true))
        AddDeviceMessage(MessageKind::ScriptError,
                         Format("%s: %s", GetFileBaseName(project.files.path), text::ScriptOverflow));
}

} // namespace

std::optional<QString> LoadScriptFile(const QString& path, bool quiet, bool requireProtected)
{
    std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content) {
        const QString message = Format(text::CannotLoadScript, path);
        WriteTrace(message);
        if (!quiet)
            ServiceMessageText(message);
        return std::nullopt;
    }
    if (content->startsWith(ProtectedSignature)) {
        content = Unpack(path);
        if (!content)
            ReportRefusal(path, "Unable to load script");
    } else if (requireProtected || Settings()->auditTrailFlags.Has(AuditTrailFlag::OnlyEncipheredScripts)) {
        ReportRefusal(path, "Script file must be encrypted");
        content.reset();
    }
    return content ? std::optional(WithUniformLineEnds(*content)) : std::nullopt;
}

bool MayRunScript(const CProject& project, const QString& file)
{
    if (!project.IsRemoteView() || project.remote.serverConnection == LocalServiceConnection ||
        LiesInFolder(file, GetProgramFolders().scripts))
        return true;
    AddDeviceMessage(MessageKind::ScriptError, Format("%s: %s lies outside the scripts folder of this computer",
                                                      GetFileBaseName(project.files.path), file));
    return false;
}

bool ProjectScripts::LoadScripts(CProject& project, bool quiet)
{
    QStringList missing;
    return Load(project, quiet, Connected<MeasurementControl>().IsStartingUnattended() ? &missing : nullptr);
}

bool ProjectScripts::Load(CProject& project, bool quiet, QStringList* missing)
{
    if (project.settings.origin == ProjectOrigin::BatchFile)
        return true;
    const bool serverSide = IsServerSide(project);

    auto& events = project.settings.automation.scripts.events;
    std::array<LoadedScript, ScriptEventCount> eventScripts;
    for (int index = 0; index < ScriptEventCount; ++index) {
        ScriptEventEntry& entry = events[index];
        if (!entry.enabled || !RunsOnThisSide(static_cast<ScriptEvent>(index), entry.mode, serverSide))
            continue;
        if (entry.file.isEmpty())
            entry.enabled = false;
        else if (MayRunScript(project, entry.file) && !LoadFile(entry.file, quiet, missing, eventScripts[index]))
            return false;
    }

    std::vector<AlarmActionInfo>& actions = project.settings.alarms.actions;
    std::vector<LoadedScript> actionScripts(actions.size());
    for (std::size_t index = 0; serverSide && index < actions.size(); ++index) {
        const QString& file = actions[index].text;
        if (actions[index].type == ALARM_ACTION_SCRIPT && MayRunScript(project, file) &&
            !LoadFile(file, quiet, missing, actionScripts[index]))
            return false;
    }

    std::scoped_lock lock(m_textLock);
    for (int index = 0; index < ScriptEventCount; ++index) {
        events[index].script = eventScripts[index].text;
        events[index].fileTime = eventScripts[index].fileTime;
    }
    for (std::size_t index = 0; index < actions.size(); ++index)
        actions[index].script = actionScripts[index].text;
    return true;
}

bool ProjectScripts::PrepareScripts(CProject& project, bool quiet, MissingScripts missing)
{
    ScriptRunState& state = project.run.scripts;
    state.overflowReported = false;
    state.errorReported = false;
    state.running = false;
    state.scansSinceEachScan = ScriptRunState::RunWithFirstScan;
    QStringList leftOut;
    const bool loaded = Load(project, quiet, missing == MissingScripts::LeaveOut ? &leftOut : nullptr);
    leftOut.removeDuplicates();
    for (const QString& file : leftOut)
        AddDeviceMessage(MessageKind::ScriptError, Format("%s: %s", GetFileBaseName(project.files.path),
                                                          Format(text::CannotLoadScript, file).replace(u'\n', u' ')));
    return loaded;
}

bool ProjectScripts::CallScriptEvent(CProject& project, ScriptEvent event, const ScriptEventOptions& options)
{
    if (!project.settings.automation.scripts[event].enabled ||
        (LoadedText(project, event).isNull() && !LoadLate(project, event)) || !IsDue(project, event))
        return false;
    if (IsScanEvent(event) && project.run.scripts.running) {
        ReportOverflow(project);
        return false;
    }
    if (event == ScriptEvent::EachScan && IsMasterControlOn())
        ReloadWhenChanged(project, event);
    return Enqueue(project, event, options);
}

/// After a power cut the drive with the script may be there later than the measurement.
bool ProjectScripts::LoadLate(CProject& project, ScriptEvent event)
{
    constexpr double LookSeconds = 10;
    ScriptEventEntry& entry = project.settings.automation.scripts[event];
    std::atomic<double>& nextLook = project.run.scripts.nextLook;
    const double now = GetPerformanceSeconds();
    if (entry.fileTime != AwaitedScript || (IsRepeated(event) && now < nextLook))
        return false;
    nextLook = now + LookSeconds;
    if (!IsAnswering(entry.file) || !FileExists(entry.file))
        return false;
    const std::optional<QString> text = LoadScriptFile(entry.file, true);
    const std::scoped_lock lock(m_textLock);
    entry.fileTime = GetFileTimeValue(entry.file);
    entry.script = text.value_or(QString());
    return text.has_value();
}

bool ProjectScripts::IsDue(CProject& project, ScriptEvent event)
{
    ScriptSettings& settings = project.settings.automation.scripts;
    if (event == ScriptEvent::Scheduler) {
        // The measurement thread resets the schedule.
        const std::scoped_lock lock(project.history.lock);
        return settings.schedule.IsDue(std::floor(GetLocalTimeSeconds())) != ScheduleInfo::NotDue;
    }
    if (!IsScanEvent(event))
        return true;
    if (project.run.triggerState == TriggerState::WaitingForStart ||
        (project.IsRemoteView() && !project.remote.scriptsAllowed))
        return false;
    if (event == ScriptEvent::BeforeScan)
        return IsBeforeScanDue(project);

    int& scans = project.run.scripts.scansSinceEachScan;
    const bool due = ++scans >= settings.scanCallInterval;
    if (due)
        scans = 0;
    return due;
}

void ProjectScripts::ReloadWhenChanged(CProject& project, ScriptEvent event)
{
    ScriptEventEntry& entry = project.settings.automation.scripts[event];
    const TimeValue fileTime = GetFileTimeValue(entry.file);
    std::scoped_lock lock(m_textLock);
    if (std::exchange(entry.fileTime, fileTime) != fileTime)
        entry.script = LoadScriptFile(entry.file, true).value_or(entry.script);
}

bool ProjectScripts::Enqueue(CProject& project, ScriptEvent event, const ScriptEventOptions& options)
{
    if (!HasScriptEngine())
        return false;
    ScriptInfo script{.code = LoadedText(project, event),
                      .fileName = GetFileNameOfPath(project.settings.automation.scripts[event].file),
                      .context = {.kind = ScriptKindOf(event),
                                  .project = project.weak_from_this(),
                                  .projectGuid = project.settings.guid,
                                  .runValue = options.argument.value_or(0),
                                  .awaited = options.waitForScripts,
                                  .askedBy = IsRepeated(event) ? AskedBy::Program : AskedBy::User}};
    if (options.readsSavedData) {
        script.saveMark = TheSaveManager().SaveMark();
        script.saveWaitStart = GetPerformanceSeconds();
    }
    if (!IsScanEvent(event)) {
        TheScriptQueue().EnqueueScript(script);
    } else if (TheScriptQueue().EnqueueUnlessQueued(script) == 0) {
        ReportOverflow(project);
        return false;
    }
    if (options.waitForScripts)
        WaitForQueuedScripts();
    return true;
}

QString ProjectScripts::LoadedText(const CProject& project, ScriptEvent event)
{
    std::scoped_lock lock(m_textLock);
    return project.settings.automation.scripts[event].script;
}
