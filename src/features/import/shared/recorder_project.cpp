#include "features/import/shared/recorder_project.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/system/program_state.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/base_config_info.h"

#include <bit>
#include <cmath>
#include <numeric>

namespace {

constexpr int MostShownDecimals = 9;
constexpr Color ColourBits = 0xFFFFFF;

/// What a damaged header says must not reach the project file.
void MakeShowable(ImportChannelInfo& channel)
{
    channel.hasDivisor = false;
    channel.decimals = std::clamp(channel.decimals, 0, MostShownDecimals);
    if (!std::isfinite(channel.minValue) || !std::isfinite(channel.maxValue)) {
        channel.minValue = channel.maxValue = 0;
        channel.hasRange = channel.exactRange = false;
    }
}

void ExpectInterval(double seconds)
{
    ExpectInFile(seconds > 0 && seconds < TimeValueLimit, "impossible scan interval");
}

int LevelOf(const RecorderAlarm& alarm)
{
    const int level = std::countr_zero(static_cast<unsigned>(alarm.levelBits));
    return level < RecorderAlarmLevels ? level : 0;
}

DeviceAlarmCode CodeOf(const RecorderAlarm& alarm)
{
    const auto code = static_cast<DeviceAlarmCode>(alarm.type);
    return code >= DeviceAlarmCode::High && code <= DeviceAlarmCode::ExtraLow ? code : DeviceAlarmCode::None;
}

} // namespace

RecorderProject::RecorderProject(const ImportJob& job, RecorderDescription recorder)
    : m_job(job), m_recorder(std::move(recorder)), m_target(job.target, job.options)
{
    ProtectSource(job);
    Settings().displayType = static_cast<std::uint8_t>(m_recorder.display);
}

ProjectSettings& RecorderProject::Settings() const
{
    return Project().settings;
}

void RecorderProject::SetInterval(double seconds)
{
    ExpectInterval(seconds);
    SetScanInterval(Project(), seconds);
}

void RecorderProject::DescribeTrigger(TimeValue trigger, double position, TimeValue firstScan)
{
    m_target.DescribeTrigger(trigger, position, firstScan);
}

TimeValue RecorderProject::ChooseTimeBase(TimeValue firstScan, double interval)
{
    ExpectInterval(interval);
    return m_target.ChooseTimeBase(firstScan, interval);
}

void RecorderProject::Begin(ImportChannels channels, double progressTotal)
{
    if (m_recorder.minMax)
        channels = PairMinMax(channels, *m_recorder.minMax);
    ExpectInFile(!channels.empty() && channels.size() <= MaxImportChannels, "impossible number of channels");
    std::ranges::for_each(channels, MakeShowable);
    m_cells.assign(channels.size(), EmptyCell);
    if (IsUserInterfaceThread())
        m_busy.emplace();
    if (!m_target.Begin(std::move(channels), progressTotal))
        throw ImportWriteError("the data file cannot be made");
}

bool RecorderProject::AddScan(TimeValue time, double progress, bool beginsSection)
{
    ExpectInFile(time >= 0 && time < TimeValueLimit, "impossible scan time");
    for (ScanChannelInfo& cell : m_cells) {
        if (!std::isfinite(cell.value))
            cell = ScanChannelInfo::WithStatus(cell.IsValid() ? ValueStatus::Error : cell.Status());
    }
    if (!m_target.AddScan(time, m_cells, beginsSection))
        throw ImportWriteError("the data file cannot be written");
    m_cancelled = !m_target.ShowProgress(progress);
    return !m_cancelled;
}

void RecorderProject::CreateChannels()
{
    if (std::exchange(m_hasChannels, true))
        return;
    m_target.CreateChannels(m_recorder.type, m_recorder.serialNumber);
    if (!m_recorder.hasColours)
        return;
    for (Channel& channel : Project().channels)
        channel.settings.color = Channels()[channel.number - 1].colour & ColourBits;
}

void RecorderProject::AddGroup(const QString& name, const std::vector<int>& channels)
{
    CreateChannels();
    std::vector<int> positions;
    for (const int channel : channels) {
        if (!HasChannel(channel))
            continue;
        for (int value = 0; value < ValuesPerChannel(); ++value)
            positions.push_back(channel * ValuesPerChannel() + value);
    }
    SetGroupChannels(Project(), name.isEmpty() ? name : FindOrCreateGroup(Project(), name).name, positions);
}

void RecorderProject::PutAllIntoRootGroup()
{
    std::vector<int> all(m_cells.size());
    std::iota(all.begin(), all.end(), 0);
    AddGroup({}, all);
}

void RecorderProject::AddEvent(const QString& text, TimeValue time, const QString& user)
{
    if (time > 0 && time < TimeValueLimit)
        m_events += FormatEventLogLine({.time = time, .text = text.left(MaxEventTextLength), .userName = user});
}

void RecorderProject::AddAlarm(const RecorderAlarm& alarm, TimeValue start, TimeValue end)
{
    if (!HasChannel(alarm.channel) || start <= 0)
        return;
    const int position = alarm.channel * ValuesPerChannel();
    const ImportChannelInfo& record = Channels()[position];
    Channel channel;
    channel.number = position + 1;
    channel.settings.inputName = record.channelName.left(MaxInputNameLength);
    // The alarm is that of both channels of a pair, so its line does not say "Min".
    if (m_recorder.minMax != PairLabel::Tag)
        channel.settings.tag = record.tagName.left(MaxTagLength);
    if (m_recorder.minMax != PairLabel::Comment)
        channel.settings.comment = record.comment.left(MaxCommentLength);
    channel.run.deviceAlarm = CodeOf(alarm);
    FormatChannelValueLine(m_alarms, Project(), channel, DeviceAlarmLevel,
                           {.kind = end > 0 ? AlarmLineKind::Cleared : AlarmLineKind::Raised,
                            .files = AlarmLogging::ProjectFile,
                            .eventTime = start,
                            .endTime = std::max(end, 0.0),
                            .deviceAlarmIndex = LevelOf(alarm)});
}

void RecorderProject::AddAlarmChange(const RecorderAlarm& alarm, bool comes, TimeValue time)
{
    TimeValue& start = m_alarmStarts.try_emplace({alarm.channel, LevelOf(alarm)}, FirstTime()).first->second;
    if (comes)
        start = time;
    AddAlarm(alarm, start, comes ? 0 : time);
}

ImportResult RecorderProject::Finish()
{
    if (!IsWorthKeeping())
        return nullptr;
    const ImportResult project = Store();
    if (!m_job.IsHeaderOnly())
        StoreLogs(*project);
    return project;
}

ImportResult RecorderProject::FinishWithTimes(TimeRange times)
{
    const ImportResult project = Store();
    project->recorded.fileRange = project->recorded.totalRange = times;
    return project;
}

bool RecorderProject::IsWorthKeeping() const
{
    if (m_cancelled)
        return m_job.rules.keepsScansAfterCancel && GetFileSize64(m_job.target) == 0;
    return ScanCount() > 0 || m_job.rules.acceptsNoScans;
}

ImportResult RecorderProject::Store()
{
    CreateChannels();
    // Again, for the colours and channels that came later.
    InitScanDevices(Project());
    const ImportResult project = m_target.Finish(m_recorder.type, m_recorder.serialNumber);
    if (!project)
        throw ImportWriteError("the project cannot be stored");
    return project;
}

/// Last, because storing the project removes the logs of the one that it replaces.
void RecorderProject::StoreLogs(CProject& project) const
{
    if (!m_alarms.project.isEmpty() && !WriteWholeFile(GetAlarmFileName(project), m_alarms.project))
        WriteLogLine(Format("%s: cannot write %s", m_job.rules.name, GetAlarmFileName(project)));
    if (m_events.isEmpty())
        return;
    // In one piece: entry by entry, the whole log would be read back each time.
    if (!WriteFileWithCrc(GetEventLogFileName(project), m_events, true))
        WriteLogLine(Format("%s: cannot write %s", m_job.rules.name, GetEventLogFileName(project)));
    ReadEventLog(project, true);
}
