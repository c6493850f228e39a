#include "common/time/clock.h"
#include "engine/acquisition/alarms/alarm_pass.h"
#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/project.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "measurements.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_registry.h"

#include <QEventLoop>
#include <QHeaderView>
#include <QScrollBar>
#include <QTemporaryDir>

#include <algorithm>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr int Repeats = 20;
constexpr QSize WindowSize(1400, 800);
constexpr auto LiveTime = 7s;
constexpr auto ScanInterval = 100ms;
constexpr auto ScrollInterval = 20ms;

/// A running project with one logged and listed alarm level on each channel, and room for all their alarms.
class Flood {
public:
    explicit Flood(int channels) : m_row(static_cast<std::size_t>(channels) * ValueSlotSize)
    {
        ChangeSettings([channels](BaseConfigInfo& settings) { settings.alarms.bufferEntries = channels; });
        project->files.path = m_folder.filePath("Flood.pro");
        AlarmActionInfo message;
        message.type = ALARM_ACTION_MESSAGE;
        message.text = "Too hot";
        const int action = AddAlarmAction(project->settings.alarms, message);
        for (int added = 0; added < channels; ++added)
            AddChannel(action);
        TheEngine().AppendRunningProject(*project);
    }
    ~Flood()
    {
        TheEngine().EraseRunningProject(*project);
        UpdateAlarmMessageList();
    }

    /// Every channel gets another value above its limit.
    void Rise()
    {
        for (Channel& channel : project->channels)
            channel.run.current.value += 200;
    }

    void Scan()
    {
        CheckChannelAlarms(*project, GetLocalTimeSeconds(), m_row);
        UpdateAlarmMessageList();
    }

    int CountRecordedAsAcknowledged() const
    {
        TheSaveManager().Drain();
        AlarmHistory history;
        ReadAlarmFile(m_folder.filePath("Flood.alm"), history, 0, 0, true);
        return static_cast<int>(std::ranges::count_if(history, [](const auto& alarm) { return alarm.ackTime != 0; }));
    }

    const std::shared_ptr<CProject> project = MakeProject();

private:
    void AddChannel(int action)
    {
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

    const QTemporaryDir m_folder;
    std::vector<std::uint8_t> m_row;
};

/// The user pages through the list while the scans change every row. These are clock times, as a user feels them.
void PageWhileScanning(Flood& flood, XListCtrl& list)
{
    double longestScan = 0;
    std::jthread scans([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            const double start = GetPerformanceSeconds();
            flood.Rise();
            flood.Scan();
            longestScan = std::max(longestScan, GetPerformanceSeconds() - start);
            std::this_thread::sleep_for(ScanInterval);
        }
    });
    double longestPause = 0;
    double lastPage = GetPerformanceSeconds();
    QTimer paging;
    QObject::connect(&paging, &QTimer::timeout, [&] {
        QScrollBar& bar = *list.verticalScrollBar();
        bar.setValue((bar.value() + bar.pageStep()) % (bar.maximum() + 1));
        const double now = GetPerformanceSeconds();
        longestPause = std::max(longestPause, now - std::exchange(lastPage, now));
    });
    paging.start(ScrollInterval);
    QEventLoop loop;
    QTimer::singleShot(LiveTime, &loop, &QEventLoop::quit);
    loop.exec();
    scans = {};
    std::printf("  paging every %d ms while it scans: longest pause %.0f ms, longest scan %.1f ms (clock times)\n",
                paging.interval(), 1000 * longestPause, 1000 * longestScan);
}

bool ReportCounts(int count, int listed, int recorded)
{
    std::printf("  %d listed, %d recorded\n", listed, recorded);
    return listed == count && recorded == count;
}

} // namespace

bool MeasureFlood(int count)
{
    std::printf("Alarm pass, %d channels\n", count);
    Flood flood(count);
    const auto scan = [&] { flood.Scan(); };
    Time("quiet scan", scan, 10 * Repeats);
    flood.Rise();
    Time("raise all", scan);
    Time("scan with all standing", scan, Repeats);
    std::vector<int> ids;
    for (const AlarmMessageInfo& alarm : GetAlarmMessageList())
        ids.push_back(alarm.alarmId);
    Time("acknowledge all", [&] { AcknowledgeAlarms(*flood.project, ids); });
    int recorded = 0;
    Time("write and read back", [&] { recorded = flood.CountRecordedAsAcknowledged(); });
    return ReportCounts(count, static_cast<int>(ids.size()), recorded);
}

bool MeasureOnlineWindow(int count)
{
    std::printf("Online window, %d alarms\n", count);
    Flood flood(count);
    const auto frame = FrameWithToolBar(std::make_unique<XMDIFrame>(), {}, std::make_unique<AlarmOnlineView>(), {});
    auto& view = static_cast<AlarmOnlineView&>(*frame->View());
    XListCtrl& list = view.List();
    frame->resize(WindowSize);
    frame->show();
    frame->grab();

    flood.Rise();
    flood.Scan();
    Time("list them", [&] { view.UpdateItems(); });
    Time("paint", [&] { frame->grab(); });
    flood.Rise();
    flood.Scan();
    Time("refresh with new values", [&] { view.UpdateItems(); });
    Time("select all", [&] { list.selectAll(); });
    Time("sort by status", [&] { emit list.horizontalHeader()->sectionClicked(0); });
    PageWhileScanning(flood, list);
    Time("acknowledge all with a comment",
         [&] { TheCommandRegistry().Execute(AlarmOnlineView::AcknowledgeAll, &view.Commands()); });

    int listed = 0;
    for (int row = 0; row < list.GetItemCount(); ++row)
        listed += list.GetCellText(row, 0) == AlarmStateText(AlarmStateRank::ActiveAcknowledged);
    return ReportCounts(count, listed, flood.CountRecordedAsAcknowledged());
}
