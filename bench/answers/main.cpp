// For how long the windows do not answer while the program exports or prints a trend of 10 million samples, or loads
// and prints a log of 100,000 alarms. A timer that is always due tells.

#include "common/prompts.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/output/trend_export.h"
#include "features/trend/paint/output/trend_printing.h"
#include "features/trend/ui/graph_windows.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/printing/list_printer.h"
#include "trend/recorded_plant.h"
#include "workbench/main/window_openers.h"

#include <QPdfWriter>
#include <QTimer>

#include <cstdio>

namespace {

constexpr double LongestPause = 100;
constexpr int Alarms = 100'000;
constexpr int Pages = 20;

/// Notes the longest time between two rounds of the event loop.
class PauseMeter {
public:
    PauseMeter()
    {
        m_timer.callOnTimeout([this] { Note(); });
        m_timer.start(0);
    }
    double Longest()
    {
        Note();
        return m_longest;
    }

private:
    void Note()
    {
        const auto now = std::chrono::steady_clock::now();
        m_longest = std::max(m_longest, std::chrono::duration<double, std::milli>(now - m_last).count());
        m_last = now;
    }

    QTimer m_timer;
    std::chrono::steady_clock::time_point m_last = std::chrono::steady_clock::now();
    double m_longest = 0;
};

template <typename Work>
void Measure(const char* name, Work work)
{
    QCoreApplication::processEvents();
    PauseMeter meter;
    const double total = Milliseconds(work);
    const double longest = meter.Longest();
    std::printf("%-28s %6.0f ms, without an answer for at most %4.0f ms: %s\n", name, total, longest,
                longest <= LongestPause ? "met" : "MISSED");
    std::fflush(stdout);
}

void WriteAlarms(CProject& project)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.alarms.logging = AlarmLogging::GlobalFile; });
    const Channel& channel = project.channels[0];
    AlarmLines lines;
    for (int alarm = 0; alarm < Alarms; ++alarm) {
        const TimeValue came = Start + 2 * alarm;
        FormatChannelValueLine(lines, project, channel, 0, {.kind = AlarmLineKind::Raised, .eventTime = came});
        FormatChannelValueLine(lines, project, channel, 0,
                               {.kind = AlarmLineKind::Cleared, .eventTime = came, .endTime = came + 1});
    }
    SaveAlarms(project, lines, Start);
    TheSaveManager().Drain();
}

void MeasureTrend(CProject& project, const QTemporaryDir& folder)
{
    OpenRecordedTrend(project, {});
    CGraphFrame* const frame = FindGraphWindow(&project, GraphWindowKind::Trend);
    GraphView& view = frame->Graph();
    const auto output = [&](const std::function<void()>& paint) {
        view.RunBusy([&] { view.PaintElsewhere("Output", paint); });
    };
    const auto finish = [&] {
        while (view.IsRedrawing())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    };
    Measure("the trend's first picture", finish);
    Measure("export of a picture", [&] {
        output(
            [&] { ExportGraphic(view.State(), GraphicExportKind::Bitmap, folder.filePath("trend.bmp"), view.size()); });
    });
    finish();
    Measure("a printout of 20 pages", [&] {
        QPdfWriter pdf(folder.filePath("trend.pdf"));
        view.State().printOptions.pageCount = Pages;
        output([&] { PrintTrend(view.State(), pdf); });
    });
    frame->ForceClose();
}

} // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    const EmptyProgram program;
    const std::shared_ptr<CProject> project = program.started ? OpenProjectDocument(program.RecordPlant()) : nullptr;
    if (!project)
        return EXIT_FAILURE;
    MeasureTrend(*project, program.folder);
    WriteAlarms(*project);
    const XListView* view = nullptr;
    Measure("a log of 100,000 alarms", [&] {
        const MDIFrame* const frame = OpenWindow({.kind = WindowKind::AlarmHistory}, WindowReuse::AlwaysNew);
        view = frame ? dynamic_cast<XListView*>(frame->View()) : nullptr;
        while (view && view->List().GetItemCount() < Alarms)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    });
    if (!view)
        return EXIT_FAILURE;
    bool printed = false;
    Measure("a printout of that log", [&] {
        QPdfWriter pdf(program.folder.filePath("alarms.pdf"));
        ListPrinter rows(view->List(), "Alarms", {});
        printed = PrintPages(pdf, rows);
    });
    return printed ? EXIT_SUCCESS : EXIT_FAILURE;
}
