// BatchManager: the file from which the next start of the program restores the session.

#include "common/brief_notes.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/unattended_start.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "features/batch/batch_windows.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/tagged_text.h"

#include <QScopedValueRollback>

#include <algorithm>
#include <utility>

namespace {

constexpr char FirstLine[] = "#ZELK BM AUTOSTART FILE";

QString AutostartPath()
{
    return GetProgramPath(ProgramPath::BatchAutostartList);
}

/// The fields of the first line of that tag and, if given, with that first field.
TaggedLine FindLine(const std::vector<TaggedLine>& lines, const char* tag, std::optional<int> unit = {})
{
    const auto found = std::ranges::find_if(
        lines, [&](const TaggedLine& line) { return line.tag == tag && (!unit || line.IntAt(0) == *unit); });
    return found == lines.end() ? TaggedLine() : *found;
}

} // namespace

void BatchManager::WriteAutostartFile()
{
    const auto session = Snapshot();
    if (!session->active || m_keptForNextStart || m_restoring)
        return;
    QByteArray text = QByteArray(FirstLine) + "\r\n" + FormatTaggedLine("SESSION", {session->file});
    for (int unit = 0; session->HasUnit(unit); ++unit) {
        // Not the unit's own path while the project is in the alternative saving folder.
        if (const std::shared_ptr<CProject> project = session->units[unit].project.lock())
            text += FormatTaggedLine("PROJECT", {unit, project->files.path.Get()});
        text += session->GetUnitStatusText(unit);
    }
    for (const BatchInfo& batch : m_unfiled)
        text += FormatBatchLines(batch);
    if (text == m_autostartText && FileExists(AutostartPath()))
        return;
    // On a full disk it is tried again at the next check, since a running batch may not change any more.
    const bool written = WriteWholeFile(AutostartPath(), text);
    if (written)
        m_autostartText = text;
    else if (!m_autostartFailed)
        WriteLogLine("Cannot write " + AutostartPath());
    m_autostartFailed = !written;
}

void BatchManager::KeepForNextStart()
{
    PublishChanges();
    m_keptForNextStart = IsActive();
}

bool BatchManager::RestoreAutostartSessions()
{
    const BriefNotes notes;
    m_lastRetry = GetPerformanceSeconds();
    const QByteArray text = ReadFileToBuffer(AutostartPath());
    const std::vector<TaggedLine> lines = ParseTaggedLines(text);
    const QString file = FindLine(lines, "SESSION").TextAt(0);
    const bool isSound = !lines.empty() && lines.front().tag == FirstLine && !file.isEmpty();
    // A drive of the network may come later than this program.
    const bool wasAwaited = std::exchange(m_restoreAwaited, isSound && !FileExists(file));
    // One that was deleted never comes, and controllers would hear "busy" for ever.
    constexpr double LongestDoubt = 600;
    if (!wasAwaited)
        m_awaitedSince = m_lastRetry;
    m_holdsControllers = m_restoreAwaited && (m_lastRetry - m_awaitedSince < LongestDoubt || !IsAnswering(file) ||
                                              IsDriveAway(file) || IsAway(GetFileDirectory(file)));
    if (!isSound || m_restoreAwaited || !Load(file)) {
        if (!wasAwaited || !m_restoreAwaited)
            AddDeviceMessage(MessageKind::ProjectLoadError, file.isEmpty() ? AutostartPath() : file);
        for (const TaggedLine& line : lines) {
            if (m_restoreAwaited && !wasAwaited && line.tag == "PROJECT")
                TheDAManager().ExcludeFromResume(line.TextAt(1));
        }
        return !m_restoreAwaited;
    }
    {
        const QScopedValueRollback changing(m_changingSession, true);
        const QScopedValueRollback restoring(m_restoring, true);
        Change([&](BatchSessionInfo& session) {
            session.HandleCommandText(text);
            session.active = true;
        });
        const auto session = Snapshot();
        m_unfiled = ParseBatchLines(text, *session);
        std::erase_if(m_unfiled, [](const BatchInfo& batch) { return batch.state != BatchState::None; });
        for (int unit = 0; session->HasUnit(unit); ++unit) {
            const QString lastPlace = FindLine(lines, "PROJECT", unit).TextAt(1);
            const bool isThere = !lastPlace.isEmpty() && FileExists(lastPlace);
            ResumeUnit(unit, isThere ? lastPlace : session->units[unit].projectName);
        }
    }
    Connected<BatchWindows>().ShowControlWindow(true);
    PublishChanges();
    FileEndedBatches();
    return true;
}

void BatchManager::TryConfiguredSession()
{
    const BriefNotes notes;
    m_lastRetry = GetPerformanceSeconds();
    const BatchSettings settings = Settings()->batch;
    m_configuredAwaited = settings.loadSessionAtStart && !FileExists(settings.sessionFile);
    const bool mayStart = settings.startSession && TheStartState().autostartAnswer != AutostartAnswer::Refused;
    if (settings.loadSessionAtStart && !m_configuredAwaited && Load(settings.sessionFile) && mayStart)
        StartSession();
}

/// A unit whose project cannot be started keeps its batches, and is tried again every minute.
void BatchManager::ResumeUnit(int unit, const QString& projectPath)
{
    if (projectPath.isEmpty())
        return;
    TheDAManager().ExcludeFromResume(projectPath);
    m_unitsToResume.insert(unit);
    if (!OpenUnitProject(unit, projectPath))
        return AddDeviceMessage(MessageKind::ProjectLoadError, projectPath);
    if (!TheDAManager().IsRestartingItself())
        UnsuspendDevices(*UnitProject(unit));
    if (!RunUnitProject(unit, true))
        AddDeviceMessage(MessageKind::ProjectStartError, projectPath);
}
