// For how long the windows do not answer while the program exports or prints a trend of 10 million samples, exports
// these as text, shows a trend of 100,000 events, waits for a device, paints the largest pictures that a browser can
// ask for, loads, prints and exports a log of 100,000 alarms, prints recorded rows and the configuration of many
// channels, opens, configures, edits, saves, starts, changes and stops projects of many channels, of which 13 windows
// show most, or opens other long logs and a recording of half a gigabyte, copies that and deletes a part of it. An
// event that is always waiting, as a window waits to be painted, tells; the work of the windows' thread in that time
// tells what a busy computer adds.

#include "answers/channel_edits.h"
#include "answers/logs.h"
#include "answers/measure.h"
#include "answers/printouts.h"
#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/prompts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/events/event_log.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/ui/grid/config_frame.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/trend/paint/output/trend_export.h"
#include "features/trend/paint/output/trend_printing.h"
#include "features/trend/ui/graph_windows.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "features/value_windows/ui/solo/solo_view.h"
#include "features/web/paint/page_images.h"
#include "platform/io/tcp_socket.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/dialogs/window_prompts.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/printing/list_printer.h"
#include "trend/recorded_plant.h"
#include "workbench/main/window_openers.h"

#include <QComboBox>
#include <QPdfWriter>

#include <cstdio>
#include <future>

namespace {

constexpr int Alarms = 100'000;
constexpr int Pages = 20;
constexpr int ChannelCounts[] = {1000, 10'000, 30'000};
constexpr int ChannelsPerFormula = 10;

/// Answers the question for a file.
class FileChooser : public WindowPrompts {
public:
    explicit FileChooser(QString file) : m_file(std::move(file)) {}
    QStringList ChooseFiles(const FilePrompt&) override { return {m_file}; }

private:
    QString m_file;
    Connection<Prompts> m_connection{*this};
};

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

void AwaitPicture(const CGraphFrame& frame)
{
    while (frame.Graph().IsRedrawing())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void MeasureTrend(CProject& project, const QTemporaryDir& folder)
{
    CGraphFrame* frame = nullptr;
    const auto finish = [&] { AwaitPicture(*frame); };
    Measure("the trend's first picture", [&] {
        OpenRecordedTrend(project, {});
        frame = FindGraphWindow(&project, GraphWindowKind::Trend);
        finish();
    });
    GraphView& view = frame->Graph();
    const auto output = [&](const std::function<void()>& paint) {
        view.RunBusy([&] { view.PaintElsewhere("Output", paint); });
    };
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

/// As marks, and as texts.
void MeasureEvents(CProject& project)
{
    constexpr int Events = 100'000;
    QByteArray lines;
    for (int event = 0; event < Events; ++event) {
        const TimeValue time = Start + event * (Scans * Interval / Events);
        lines += FormatEventLogLine({.time = time, .text = "Batch " + QString::number(event)});
    }
    WriteFileWithCrc(GetEventLogFileName(project), lines, true);
    ReadEventLog(project, true);
    CGraphFrame* frame = nullptr;
    Measure("a trend with 100,000 events", [&] {
        OpenRecordedTrend(project, {});
        frame = FindGraphWindow(&project, GraphWindowKind::Trend);
        AwaitPicture(*frame);
    });
    Measure("the same with their texts", [&] {
        frame->Graph().State().displayFlags.Set({GraphDisplayFlag::EventTexts, GraphDisplayFlag::EventTime});
        frame->Graph().RedrawScreens();
        AwaitPicture(*frame);
    });
    frame->ForceClose();
}

/// It takes the connection, and then says nothing.
void MeasureSilentDevice()
{
    constexpr int Index = 2;
    constexpr double Timeout = 3;
    platform::TcpListener instrument;
    DeviceInterfaceData& device = GetDevice(Index);
    if (!instrument.Listen("127.0.0.1", 0))
        return;
    SetDeviceIdentity(device, {DeviceType::MODBUS, Index});
    device.interfaceType = InterfaceType::ETHERNET;
    device.netAddress = "127.0.0.1";
    device.address = instrument.Port();
    device.timeout = Timeout;
    SetDeviceCount(Index + 1);
    Measure("the test of a silent device", [] { CheckDeviceCommunication(Index); });
    SetDeviceCount(Index);
}

/// In the largest size that a browser can ask for.
void MeasurePagePictures(CProject& project)
{
    project.remote.runsOnServer = project.remote.surveillanceRunning = true;
    project.settings.analyses = {{.name = "Energy", .channels = {{0}, {0}}, .range = RARange::Day}};
    const auto timeField = [](TimeValue time) { return ExpandTimePlaceholders(time, "$D.$M.$Y $H:$I:$S"); };
    const std::tuple<const char*, PageImageKind, QStringList> pictures[] = {
        {"trend", PageImageKind::Graphic, {"", "", "", timeField(Start), timeField(Start + Scans * Interval)}},
        {"profile", PageImageKind::Profile, {}},
        {"analysis", PageImageKind::Analysis, {"Energy", timeField(Start)}},
        {"bar graph", PageImageKind::Bar, {"1"}},
        {"meter", PageImageKind::Analog, {"1"}},
        {"lamp", PageImageKind::Lamp, {"A1"}}};
    GuiCalls gui;
    gui.SetOpen(true);
    for (const auto& [name, kind, fields] : pictures) {
        const PageImage image{kind, {}, fields, LongestImageSide, LongestImageSide};
        Measure(QByteArray("a browser's ") + name, [&] {
            auto picture = std::async(std::launch::async, [&] { return PaintPageImage(image, {}, gui); });
            while (picture.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
                QCoreApplication::processEvents();
            if (picture.get().value_or(QByteArray()).isEmpty())
                std::puts("There was no picture.");
        });
    }
}

/// A simulated device that answers at once.
void SetUpDevice(int channels)
{
    constexpr int Index = 1; // after that of the recorded plant
    DeviceInterfaceData& device = GetDevice(Index);
    SetDeviceIdentity(device, {DeviceType::TESTDRV, 1});
    device.active = true;
    device.interfaceType = InterfaceType::NOPORT;
    device.channels = channels;
    SetDeviceCount(Index + 1);
    UpdateAllDevices();
}

void WriteProject(const QString& path, int channels)
{
    SetUpDevice(channels);
    const auto project = MakeProject();
    SetProjectPath(*project, path);
    project->settings.interval.seconds = 1;
    for (int position = 0; position < channels; ++position) {
        Channel& channel = project->channels.Append({});
        ChannelSettings& settings = channel.settings;
        settings.deviceType = DeviceType::TESTDRV;
        settings.specifier = 1;
        settings.inputName = QString::number(channel.number);
        settings.uniqueId = channel.number;
        settings.tag = "Temperature " + settings.inputName;
        settings.levels[0].enabled = true;
        settings.levels[0].valueText = settings.inputName;
        if (channel.number % ChannelsPerFormula == 0) {
            settings.options.Set(ChannelOption::MathOn);
            ChangeMathString(channel, QStringLiteral("X%1*2+1").arg(channel.number));
        }
    }
    InitScanDevices(*project);
    SaveProjectFile(*project);
}

void HandleEvents(double seconds)
{
    for (const double end = GetPerformanceSeconds() + seconds; GetPerformanceSeconds() < end;)
        QCoreApplication::processEvents();
}

/// With what each shows by itself: nearly all of them every channel.
void OpenWindows(CProject& project)
{
    using enum WindowKind;
    constexpr double Seconds = 0.3;
    for (const WindowKind kind : {Text, Solo, Bar, AlarmOnline, Trend, LongTermTrend, Profile, EventLog, Numeric, Graph,
                                  OfflineProfile, AnalysisManager}) {
        OpenProjectWindow(project, kind);
        HandleEvents(Seconds);
    }
    OpenStatisticsWindow(project, {.range = TimeRange{project.run.startTime, project.run.scanTime}},
                         WindowReuse::AlwaysNew);
}

void MeasureNewChannel(const QByteArray& name, CProject& project)
{
    constexpr double SecondsToFollow = 3;
    auto* const configuration = dynamic_cast<ConfigFrame*>(OpenProjectWindow(project, WindowKind::Configuration));
    if (!configuration)
        return;
    ConfigView& view = configuration->Configuration();
    view.Edit([](ConfigSession& session) { InsertChannels(session, InsertPosition::Top); });
    Measure(name, [&] {
        FindControl<XButton>(view, ConfigView::IdSave)->click();
        HandleEvents(SecondsToFollow);
    });
}

void MeasureSoloList(const QByteArray& name, const CProject& project)
{
    const XView* const view = FindViewOfKind(&project, WindowKind::Solo);
    if (!view)
        return;
    QComboBox* const selector = FindControl<QComboBox>(*view, SoloView::IdSelector);
    Measure(name, [&] {
        selector->showPopup();
        QCoreApplication::processEvents();
    });
    selector->hidePopup();
}

void MeasureManyChannels(const QString& path, int channels)
{
    WriteProject(path, channels);
    const QByteArray size = QLocale::c().toString(channels).toLatin1() + " channels: ";
    std::shared_ptr<CProject> project;
    Measure(size + "opening", [&] { project = OpenProjectDocument(path); });
    if (!project)
        return;
    MDIFrame* frame = nullptr;
    Measure(size + "configuration", [&] {
        frame = OpenProjectWindow(*project, WindowKind::Configuration);
        QCoreApplication::processEvents();
    });
    if (auto* configuration = dynamic_cast<ConfigFrame*>(frame)) {
        for (Channel& channel : project->channels)
            channel.settings.comment = "changed by others meanwhile";
        XButton* const save = FindControl<XButton>(configuration->Configuration(), ConfigView::IdSave);
        Measure(size + "saving", [&] { save->click(); });
    }
    if (channels == std::ranges::max(ChannelCounts))
        MeasureChannelEdits(*project);
    StartResult started{};
    Measure(size + "starting", [&] { started = TheDAManager().Start({.project = project.get(), .unattended = true}); });
    if (started == StartResult::Started) {
        constexpr double Seconds = 3;
        Measure(size + "measuring", [] { HandleEvents(Seconds); });
        MeasureNewChannel(size + "a new channel meanwhile", *project);
        Measure(size + "opening 13 windows", [&] { OpenWindows(*project); });
        Measure(size + "measuring with them", [] { HandleEvents(Seconds); });
        MeasureSoloList(size + "a solo window's list", *project);
        MeasureNewChannel(size + "a new channel with them", *project);
        TheAuditTrail().SetActive(true);
        MeasureNewChannel(size + "a new channel in the audit trail", *project);
        TheAuditTrail().SetActive(false);
        Measure(size + "stopping", [&] { TheDAManager().RemoveProject(*project); });
    }
    Measure(size + "closing", [&] { CloseProject(*project); });
}

} // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    const EmptyProgram program;
    const std::shared_ptr<CProject> project = program.started ? OpenProjectDocument(program.RecordPlant()) : nullptr;
    if (!project)
        return EXIT_FAILURE;
    for (const int channels : ChannelCounts)
        MeasureManyChannels(program.folder.filePath(QString("Many%1.pro").arg(channels)), channels);
    MeasurePrintouts(*project, program.folder.filePath(QString("Many%1.pro").arg(ChannelCounts[2])));
    MeasureTrend(*project, program.folder);
    MeasureEvents(*project);
    MeasureSilentDevice();
    MeasurePagePictures(*project);
    WriteAlarms(*project);
    XListView* view = nullptr;
    Measure("a log of 100,000 alarms", [&] {
        const MDIFrame* const frame = OpenWindow({.kind = WindowKind::AlarmHistory}, WindowReuse::AlwaysNew);
        view = frame ? dynamic_cast<XListView*>(frame->View()) : nullptr;
        while (view && view->List().GetItemCount() < Alarms)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    });
    if (!view)
        return EXIT_FAILURE;
    {
        const FileChooser user(program.folder.filePath("alarms.csv"));
        Measure("an export of that log", [&] { ExportListCtrlCsv(*view); });
    }
    bool printed = false;
    Measure("a printout of that log", [&] {
        QPdfWriter pdf(program.folder.filePath("alarms.pdf"));
        ListPrinter rows(view->List(), "Alarms", {});
        printed = PrintPages(pdf, rows);
    });
    MeasureLongFiles(program.folder);
    return printed && !WasLimitMissed() ? EXIT_SUCCESS : EXIT_FAILURE;
}
