// Measures the alarm pass over 1,000 quiet channels, and floods of 1,000 and 5,000 alarms: the cost of one alarm must
// not grow with their number.

#include "acquisition/alarms/alarm_pass.h"
#include "acquisition/alarms/online_alarms.h"
#include "acquisition/engine/zel.h"
#include "alarms/alarm_file_reader.h"
#include "common/time/clock.h"
#include "config/program/settings.h"
#include "devices/core/table/device_table.h"
#include "project/alarms/current_alarms.h"
#include "project/model/channels/alarm_values.h"
#include "project/model/project.h"
#include "project/saving/save_manager.h"

#include <QTemporaryDir>

#include <cstdio>
#include <ctime>

namespace {

constexpr int Repeats = 200;

/// Processor time, which other work on the computer disturbs least.
template <typename Work>
double Milliseconds(Work work, int repeats = 1)
{
    const std::clock_t start = std::clock();
    for (int done = 0; done < repeats; ++done)
        work();
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / repeats;
}

std::shared_ptr<CProject> MakeAlarmProject(const QString& path, int channels)
{
    std::shared_ptr<CProject> project = MakeProject();
    project->files.path = path;
    AlarmActionInfo message;
    message.type = ALARM_ACTION_MESSAGE;
    message.text = "Too hot";
    const int action = AddAlarmAction(project->settings.alarms, message);
    for (int added = 0; added < channels; ++added) {
        Channel& channel = project->channels.Append({});
        channel.settings.uniqueId = channel.number;
        channel.settings.tag = QString::number(channel.number);
        channel.run.deviceIndex = NoDevice;
        AlarmLevelSettings& level = channel.settings.levels[0];
        level.enabled = true;
        level.valueText = "100";
        level.actions[0] = action;
        level.flags.Set({ALARM_FLAG_LOG, ALARM_FLAG_HAS_MESSAGE});
        ResolveAlarmReferences(channel, *project);
    }
    return project;
}

bool Measure(int count)
{
    const QTemporaryDir folder;
    const std::shared_ptr<CProject> project = MakeAlarmProject(folder.filePath("Flood.pro"), count);
    ChangeSettings([count](BaseConfigInfo& settings) { settings.alarms.bufferEntries = count; });
    TheEngine().AppendRunningProject(*project);
    std::vector<std::uint8_t> row(static_cast<std::size_t>(count) * ValueSlotSize);
    int listed = 0;
    const auto scan = [&] {
        CheckChannelAlarms(*project, GetLocalTimeSeconds(), row);
        listed = UpdateAlarmMessageList();
    };

    const double quiet = Milliseconds(scan, Repeats);
    for (Channel& channel : project->channels)
        channel.run.current.value = 200;
    const double raising = Milliseconds(scan);
    const double standing = Milliseconds(scan, Repeats / 10);
    std::vector<int> ids;
    for (const AlarmMessageInfo& alarm : GetAlarmMessageList())
        ids.push_back(alarm.alarmId);
    const double acknowledging = Milliseconds([&] { AcknowledgeAlarms(*project, ids); });
    TheSaveManager().Drain();
    AlarmHistory history;
    const double reading = Milliseconds([&] { ReadAlarmFile(folder.filePath("Flood.alm"), history, 0, 0, true); });
    TheEngine().EraseRunningProject(*project);

    std::printf("%5d channels: quiet scan %.3f ms, raising all %.1f ms, scan with all standing %.2f ms, "
                "acknowledging %.1f ms, reading back %.1f ms; %d listed, %zu recorded\n",
                count, quiet, raising, standing, acknowledging, reading, listed, history.size());
    return listed == count && std::ssize(history) == count;
}

} // namespace

int main()
{
    return Measure(1000) && Measure(5000) ? 0 : 1;
}
