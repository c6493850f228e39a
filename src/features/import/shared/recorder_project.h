#pragma once

#include "engine/project/alarms/alarm_lines.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/model/state/event_state.h"
#include "features/import/shared/import_job.h"
#include "features/import/shared/recorder_values.h"

#include <map>

struct ProjectSettings;
enum class DeviceAlarmCode : std::int32_t;

/// The project file's "DisplayType:".
enum class ImportDisplayType : std::uint8_t {
    Logger = 0,
    Recorder = 16,
    Waveform = 32,
};

struct RecorderDescription {
    DeviceType type = NoDeviceType;
    QString serialNumber = {};
    ImportDisplayType display = ImportDisplayType::Recorder;
    bool hasColours = false;
    /// Each of the recorder's channels becomes two of the project.
    std::optional<PairLabel> minMax = {};
};

inline constexpr int RecorderAlarmLevels = 4;

/// One alarm level of one of the recorder's channels, which count from 0.
struct RecorderAlarm {
    int channel = 0;
    int levelBits = 0; ///< the lowest that is set names the level
    int type = 0;      ///< 1 to 4 as `DeviceAlarmCode`; any other is an alarm without a direction
};

/// The project that is being made of a recorder's file. Nothing reaches the disk before `Finish`. Failures throw, for
/// `RunImporter`. Any one thread.
///
///     Begin, then for each scan Cells and AddScan; CreateChannels, then AddGroup; Finish.
///
/// Information, events and alarms may be added at any time after `Begin`.
class RecorderProject {
public:
    RecorderProject(const ImportJob& job, RecorderDescription recorder);

    CProject& Project() const { return m_target.Project(); }
    ProjectSettings& Settings() const;
    void SetInterval(double seconds);
    /// Two comment lines, for a recording that was triggered.
    void DescribeTrigger(TimeValue trigger, double position, TimeValue firstScan);
    /// Below a millisecond the times count from the first scan. Returns the time that this has then.
    TimeValue ChooseTimeBase(TimeValue firstScan, double interval);

    /// Takes the recorder's channels, before any pairing. Their divisors are for the importer: cells hold final values.
    void Begin(ImportChannels channels, double progressTotal);
    /// The project's, so one for each cell.
    std::span<ImportChannelInfo> Channels() { return m_target.Channels(); }
    int ValuesPerChannel() const { return m_recorder.minMax ? 2 : 1; }
    /// Whether the recorder has a channel with this index.
    bool HasChannel(int channel) const { return channel >= 0 && channel < std::ssize(m_cells) / ValuesPerChannel(); }
    /// They keep their content from scan to scan.
    std::span<ScanChannelInfo> Cells() { return m_cells; }
    /// False once the user has cancelled.
    bool AddScan(TimeValue time, double progress, bool beginsSection = false);
    std::int64_t ScanCount() const { return m_target.ScanCount(); }
    TimeValue FirstTime() const { return m_target.FirstTime(); }

    void CreateChannels();
    /// Of the recorder's channels. An empty name is the root.
    void AddGroup(const QString& name, const std::vector<int>& channels);
    void PutAllIntoRootGroup();

    void AddEvent(const QString& text, TimeValue time, const QString& user = {});
    /// An end of 0: it still lasts.
    void AddAlarm(const RecorderAlarm& alarm, TimeValue start, TimeValue end = 0);
    /// For recorders that list the coming and the going apart.
    void AddAlarmChange(const RecorderAlarm& alarm, bool comes, TimeValue time);

    /// Null after Cancel and for a file without scans, unless the rules keep those.
    ImportResult Finish();
    /// Ends a header-only import that has read no scans.
    ImportResult FinishWithTimes(TimeRange times);

private:
    bool IsWorthKeeping() const;
    ImportResult Store();
    void StoreLogs(CProject& project) const;

    const ImportJob m_job;
    const RecorderDescription m_recorder;
    ImportedProject m_target;
    std::optional<BusySection> m_busy;
    std::vector<ScanChannelInfo> m_cells;
    bool m_cancelled = false;
    bool m_hasChannels = false;
    QByteArray m_events;
    AlarmLines m_alarms;
    std::map<std::pair<int, int>, TimeValue> m_alarmStarts; ///< by channel and level
};
