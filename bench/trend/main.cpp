// Opens the trend window of a recorded file, 20 channels by 500,000 noisy scans with Fast display off, and takes the
// time from the command to the first complete picture on the screen; against QCustomPlot drawing the same samples into
// a picture of that size. Both work in memory that was used before, and take turns. Then the same window with what
// users set up beside plain channels, against the plain one; and what a live paint costs.
//
//     scripts/bench trend [FOLDER FOR THE PICTURES]

#include "engine/project/alarms/alarm_files.h"
#include "engine/project/alarms/alarm_lines.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/output/trend_export.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/trend_picture.h"
#include "features/trend/ui/graph_windows.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "platform/process.h"
#include "trend/recorded_plant.h"
#include "trend/warm_memory.h"
#include "workbench/main/window_openers.h"

#include <QDir>

#include <cstdio>
#include <fstream>
#include <malloc.h>
#include <string>

namespace {

constexpr QSize MainWindowSize(1600, 1000);
constexpr int Repeats = 9;
constexpr double MostMemory = 0.25;

// What users set up. Each begins with a project that has nothing of the kind.

/// Half of each channel's noise lies above, so that the colour changes all the time.
void AddAlarms(CProject& project)
{
    for (Channel& channel : project.channels) {
        AlarmLevelSettings& level = channel.settings.levels[0];
        level.enabled = true;
        level.valueText = QString::number(10 + 4 * (channel.number - 1));
    }
}

void AddLimitByChannel(CProject& project)
{
    AddAlarms(project);
    project.channels[1].settings.levels[0].valueText = "M1";
}

void AddLimitOfChange(CProject& project)
{
    AddAlarms(project);
    project.channels[1].settings.levels[0].type = ALARM_TYPE_DH;
    project.channels[1].settings.levels[0].valueText = "1";
}

void AddFormulas(CProject& project, int count, const QString& formula)
{
    for (int position = 0; position < count; ++position) {
        project.channels[position].settings.options.Set(ChannelOption::MathOn);
        ChangeMathString(project.channels[position], formula);
    }
}

void AddPlainFormulas(CProject& project)
{
    AddFormulas(project, 10, "X*2-X3");
}

void AddSums(CProject& project)
{
    AddFormulas(project, 2, "SUM(X)/10000");
}

void AddDigitalChannel(CProject& project)
{
    project.channels[Channels - 1].settings.display.Set(DisplayFlag::Digital);
}

void ColorByLog(CProject&)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.display.alarmColorMode = AlarmColorMode::FromAlarmLog; });
}

void SetUp(CProject& project, void (*add)(CProject&))
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.display.alarmColorMode = AlarmColorMode::LimitPerLevel; });
    for (Channel& channel : project.channels) {
        channel.settings.levels[0] = {};
        channel.settings.options.Clear(ChannelOption::MathOn);
        channel.settings.display.Clear(DisplayFlag::Digital);
    }
    if (add)
        add(project);
    InitMath(project);
}

/// A hundred for each channel.
void LogAlarms(CProject& project)
{
    constexpr int Alarms = 100;
    AlarmLines lines;
    for (const Channel& channel : project.channels) {
        for (int alarm = 0; alarm < Alarms; ++alarm) {
            const TimeValue start = Start + (alarm + 0.5) * Scans * Interval / Alarms;
            FormatChannelValueLine(lines, project, channel, 0,
                                   {.kind = AlarmLineKind::Cleared, .eventTime = start, .endTime = start + 10});
        }
    }
    SaveAlarms(project, lines);
    TheSaveManager().Drain();
}

double PeakMegabytes()
{
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;) {
        if (word == "VmHWM:")
            status >> kilobytes;
    }
    return kilobytes / 1024;
}

/// The most memory that the work takes beyond what was in use.
template <typename Work>
double MegabytesFor(Work work)
{
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << "5";
    const double before = static_cast<double>(platform::ResidentMemory()) / (1 << 20);
    work();
    return PeakMegabytes() - before;
}

enum Recording {
    Sound,
    Faulty,
    ChangedValues
};

struct Display {
    const char* name;
    void (*add)(CProject&) = nullptr;
    GraphSettings settings = {};
    Recording recording = Sound;
    double mostTimesPlain = 2;
};

/// A user who looks at a recorded trend.
class Viewer {
public:
    explicit Viewer(const QString& projectFile) : m_project(OpenProjectDocument(projectFile)) {}

    bool IsReady() const { return m_project != nullptr; }
    QSize PictureSize() const { return m_picture.size(); }
    bool ShowsSpike() const { return m_spike; }
    CProject& Project() { return *m_project; }

    /// Gives the milliseconds until the picture was complete and painted. An exported picture goes into the file.
    double Open(const GraphSettings& settings, const QString& saveAs = {})
    {
        CGraphFrame* frame = nullptr;
        const double milliseconds = Milliseconds([&] {
            OpenRecordedTrend(*m_project, {.settings = settings});
            frame = FindGraphWindow(m_project.get(), GraphWindowKind::Trend);
            while (frame && frame->Graph().IsRedrawing())
                QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            QCoreApplication::processEvents();
        });
        if (!frame)
            return 0;
        m_picture = frame->Graph().Picture().copy();
        m_spike = FindSpike(frame->Graph().State());
        if (!saveAs.isEmpty())
            RenderTrendImage(frame->Graph().State(), m_picture.size()).save(saveAs);
        frame->ForceClose();
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return milliseconds;
    }

private:
    bool FindSpike(const GraphState& state) const
    {
        const GraphScreen& screen = state.screens.front();
        const XCrossMarker* curve = FindAxisNode(screen.chart, 1);
        const QPoint tip(TimeToPixel(state, Start + SpikeScan * Interval), ValueToPixel(screen, *curve, SpikeValue));
        return m_picture.rect().contains(tip) && ToColor(m_picture.pixelColor(tip)) == curve->color;
    }

    const std::shared_ptr<CProject> m_project;
    QImage m_picture;
    bool m_spike = false;
};

const char* Verdict(bool met)
{
    return met ? "met" : "MISSED";
}

std::vector<Display> Displays()
{
    GraphSettings dots;
    dots.displayFlags.Clear(GraphDisplayFlag::ConnectPoints);
    GraphSettings digital{.screenCount = 2};
    digital.screens[1].kind = ScreenKind::Digital;
    const GraphSettings xy{.displayType = DisplayType::XY, .xAxisChannel = 1};
    return {{"plain"},
            {"alarm colours", AddAlarms},
            {"without Connect points", nullptr, dots},
            {"ten formulas", AddPlainFormulas, {}, Sound, 3},
            {"two sums", AddSums, {}, Sound, 6},
            {"failing sensors", nullptr, {}, Faulty},
            {"changed values", nullptr, {}, ChangedValues},
            {"limit by channel", AddLimitByChannel},
            {"limit of change", AddLimitOfChange},
            {"digital channel", AddDigitalChannel, digital},
            {"colours by alarm log", ColorByLog},
            {"XY", nullptr, xy}};
}

/// Gives the ratio to QCustomPlot; none when there is no fair one.
std::optional<double> CompareWindow(std::span<const std::unique_ptr<Viewer>> viewers, const QString& pictures)
{
    Viewer& viewer = *viewers[Sound];
    const std::vector<Display> displays = Displays();
    viewer.Open(displays[0].settings); // Loads the fonts and icons.
    const double ourMemory = MegabytesFor([&] { viewer.Open(displays[0].settings); });
    const bool spike = viewer.ShowsSpike();
    const double xyMemory = MegabytesFor([&] { viewer.Open(displays.back().settings); });
    const QSize size = viewer.PictureSize();
    const std::function<void(QSize)> customPlot = MakeCustomPlot();
    const double theirMemory = customPlot ? MegabytesFor([&] { customPlot(size); }) : 0;

    KeepMemoryWarm();
    std::vector<std::vector<double>> ours(displays.size());
    std::vector<double> theirs;
    for (int repeat = -1; repeat < Repeats; ++repeat) {
        for (std::size_t index = 0; index < displays.size(); ++index) {
            Viewer& shown = *viewers[displays[index].recording];
            SetUp(shown.Project(), displays[index].add);
            const bool save = repeat < 0 && !pictures.isEmpty();
            const QString file = save ? QDir(pictures).filePath(QString("%1.png").arg(index)) : QString();
            const double milliseconds = shown.Open(displays[index].settings, file);
            if (repeat >= 0)
                ours[index].push_back(milliseconds);
            if (index == 0 && customPlot) {
                const double peer = Milliseconds([&] { customPlot(size); });
                if (repeat >= 0)
                    theirs.push_back(peer);
            }
        }
    }

    const double plain = Median(ours[0]);
    std::printf("trend window, %d x %d:     %6.1f ms (best %.1f), %.0f MB; the spike is %s\n", size.width(),
                size.height(), plain, std::ranges::min(ours[0]), ourMemory, spike ? "visible" : "LOST");
    for (std::size_t index = 1; index < displays.size(); ++index) {
        const double time = Median(ours[index]);
        std::printf("  %-22s   %6.1f ms (best %.1f), %.2f times the plain picture, at most %.0f: %s\n",
                    displays[index].name, time, std::ranges::min(ours[index]), time / plain,
                    displays[index].mostTimesPlain, Verdict(time <= displays[index].mostTimesPlain * plain));
    }
    if (!customPlot || !spike)
        return std::nullopt;
    std::printf("QCustomPlot, from memory:   %6.1f ms (best %.1f), %.0f MB\n", Median(theirs), std::ranges::min(theirs),
                theirMemory);
    std::printf("memory %.2f of QCustomPlot's, as XY %.2f, at most %.2f: %s\n", ourMemory / theirMemory,
                xyMemory / theirMemory, MostMemory, Verdict(std::max(ourMemory, xyMemory) <= MostMemory * theirMemory));
    return plain / Median(theirs);
}

void MeasureLive(const QString& path, int history)
{
    constexpr int Paints = 2000;
    constexpr int ScansPerPaint = 5;
    constexpr std::chrono::milliseconds Slice{20};
    ChangeSettings([&](BaseConfigInfo& settings) { settings.projects.onlineHistoryScans = history; });
    const auto project = MakePlant(path);
    std::vector<std::uint8_t> values(Channels * ValueSlotSize);
    int scan = 0;
    const auto measure = [&](int count) {
        for (; count > 0; --count, ++scan) {
            for (int channel = 0; channel < Channels; ++channel)
                StoreValueSlot(&values[channel * ValueSlotSize], {0, Sample(scan, channel)});
            StoreScanInHistory(*project, Start + scan * Interval, {}, values);
        }
    };
    measure(history);
    GraphState state(*project);
    state.online = true;
    InitGraphState(state);
    TrendPicture picture(state);
    picture.Layout(MainWindowSize);
    picture.BeginRedraw();
    while (state.redrawBusy)
        picture.ContinueRedraw(Slice);
    double total = 0;
    for (int paint = 0; paint < Paints; ++paint) {
        measure(ScansPerPaint);
        total += Milliseconds([&] { picture.PaintNewScans(); });
    }
    std::printf("live paint of %d scans after %6d: %.3f ms\n", ScansPerPaint, history, total / Paints);
}

} // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    const EmptyProgram program;
    if (!program.started)
        return EXIT_FAILURE;
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (window->inherits("QMainWindow"))
            window->resize(MainWindowSize);
    }

    std::optional<double> ratio;
    {
        // One sensor is dead, and another fails once in a while.
        const Fails fails = [](int scan, int channel) { return channel == 1 || (channel == 2 && scan % 2000 == 0); };
        std::vector<std::unique_ptr<Viewer>> viewers;
        for (const QString& project :
             {program.RecordPlant(), program.RecordPlant("Faulty", SaveMode::FixedBlocks, fails),
              program.RecordPlant("Changed", SaveMode::ChangedValues)})
            viewers.push_back(std::make_unique<Viewer>(project));
        if (std::ranges::all_of(viewers, &Viewer::IsReady, &std::unique_ptr<Viewer>::operator*)) {
            LogAlarms(viewers[Sound]->Project());
            ratio = CompareWindow(viewers, QApplication::arguments().value(1));
        }
    }
    for (const int history : {5'000, 500'000})
        MeasureLive(program.folder.filePath("Live.pro"), history);
    if (ratio)
        std::printf("first picture at most QCustomPlot's time: %s\nratio %.2f\n", Verdict(*ratio <= 1), *ratio);
    else
        std::puts("QCustomPlot is not installed, or the picture is wrong: there is no ratio");
    return ratio ? EXIT_SUCCESS : EXIT_FAILURE;
}
