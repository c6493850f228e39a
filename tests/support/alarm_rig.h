#pragma once

#include "common/files/file_content.h"
#include "common/time/clock.h"
#include "engine/acquisition/alarms/alarm_pass.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "support/test_clock.h"
#include "support/test_project.h"

/// A running project whose scans the test makes by hand. The first scan is at `Start`, in May 2024.
class AlarmRig {
public:
    static constexpr TimeValue Start = 1715000000;

    explicit AlarmRig(int channels = 3) : project(MakeTestProject(channels))
    {
        for (Channel& channel : project->channels)
            channel.run.deviceIndex = NoDevice;
        ResetAlarmStates(*project);
        project->run.state.Set(RunState::Measuring);
        project->run.startTime = Start;
        message = AddAction(ALARM_ACTION_MESSAGE, "Too hot");
        TheEngine().AppendRunningProject(*project);
    }
    ~AlarmRig() { TheEngine().EraseRunningProject(*project); }

    int AddAction(AlarmActionType type, const QString& text, int option = 0)
    {
        AlarmActionInfo action;
        action.type = type;
        action.text = text;
        action.option = option;
        return AddAlarmAction(project->settings.alarms, action);
    }

    /// A logged level with the message action.
    AlarmLevelSettings& Arm(int number, int level, AlarmType type, const QString& limit, const QString& delay = "0")
    {
        Channel& channel = *project->channels.Find(number);
        AlarmLevelSettings& settings = SetTestAlarm(channel, level, type, limit);
        settings.delayText = delay;
        settings.actions[0] = message;
        settings.flags.Set({ALARM_FLAG_LOG, ALARM_FLAG_HAS_MESSAGE});
        ResolveAlarmReferences(channel, *project);
        return settings;
    }

    /// A scan `second` seconds after the start. Channels without a value keep theirs.
    void ScanSlots(double second, const std::vector<ScanChannelInfo>& values)
    {
        clock.Set(Start + second);
        project->run.scanTime = Start + second;
        ++project->run.scanCount;
        row.resize(static_cast<std::size_t>(project->channels.Count()) * ValueSlotSize);
        for (Channel& channel : project->channels) {
            channel.run.previous = channel.run.current;
            if (channel.number <= std::ssize(values))
                channel.run.current = values[channel.number - 1];
            StoreValueSlot(&row[(channel.number - 1) * ValueSlotSize], channel.run.current);
        }
        CheckChannelAlarms(*project, Start + second, row, std::exchange(isAfterPause, false));
    }

    void Scan(double second, const std::vector<float>& values)
    {
        std::vector<ScanChannelInfo> valid;
        for (const float value : values)
            valid.push_back({0, value});
        ScanSlots(second, valid);
    }

    AlarmLevelState& State(int number = 1, int level = 0) { return project->channels.Find(number)->run.levels[level]; }
    std::vector<ChannelAlarmInfo>& Current() { return project->alarms.current; }

    /// The lines of a file, without their envelopes.
    static QByteArrayList Bodies(const QString& path = TestPath("Plant.alm2024_05"))
    {
        TheSaveManager().Drain();
        QByteArrayList bodies;
        for (const QByteArray& line : ReadFileToBuffer(path).split('\n')) {
            if (!line.isEmpty())
                bodies.append(line.mid(6).chopped(1));
        }
        return bodies;
    }

    TestClock clock{Start};
    std::shared_ptr<CProject> project;
    int message = 0;
    bool isAfterPause = false; ///< The next scan.
    std::vector<std::uint8_t> row;
};
