#include "common/connector.h"
#include "common/system/program_folders.h"
#include "common/time/time_text.h"
#include "drivers/dv2d/dv2d_driver.h"
#include "drivers/ir_demo/ir_demo_driver.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/thermal/project_images.h"
#include "features/alarms/actions/paint/thermal_renderer.h"
#include "features/thermal/paint/camera_pictures.h"
#include "features/thermal/ui/device_image_view.h"
#include "features/thermal/ui/live_image_views.h"
#include "features/thermal/ui/profile_view.h"
#include "features/thermal/ui/replay_view.h"
#include "features/thermal/ui/thermal_feature.h"
#include "features/thermal/ui/zone_editor.h"
#include "features/window_layouts/layout_format.h"
#include "features/window_layouts/ui/layout_windows.h"
#include "support/audit_lines.h"
#include "support/child_process.h"
#include "support/logged_in_user.h"
#include "support/recording_plant.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/printouts.h"
#include "toolkit/frames/mdi_client.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"

#include <QLabel>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::SizeIs;

namespace {

/// A camera that replays three images of 64 by 48 pixels.
class ThermalWindows : public RecordingPlant {
protected:
    ThermalWindows()
    {
        ProgramFolders folders = GetProgramFolders();
        folders.program = TestFolder();
        SetProgramFolders(folders);
        WriteTestFile(sequence, {});
        ChildProcess python(ChildProcess::Python,
                            {ProgramFolderOfBuild() + "/make_idf.py", sequence, "--size", "64x48", "--frames", "3"});
        EXPECT_TRUE(python.Process().waitForFinished(60'000));
        SendDeviceCommand(DEV_CMD_SET_DEFAULTS, camera);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, camera);
        IRDemoSettings& settings = IRDemoDriver::SettingsOf(GetDevice(camera));
        settings.fileName = "a.idf";
        settings.ReadHeader();
        area.resize(1000, 800);
        area.show();
    }

    template <class View>
    View& Open(const WindowRequest& request)
    {
        MDIFrame* frame = TheWindowRegistry().Open(request);
        if (!frame)
            throw std::runtime_error("no window opened: " + user.shown.join('|').toStdString());
        return dynamic_cast<View&>(*frame->View());
    }

    static void Run(XView& view, CommandId id)
    {
        ASSERT_TRUE((*view.Commands().FindRule(id))().enabled) << id;
        (*view.Commands().FindHandler(id))();
    }

    /// On the printer that the dialog proposes.
    static void PrintFrom(XView& view, CommandId id)
    {
        DialogDriver driver;
        driver.OnDialog([](QWidget& dialog) { dynamic_cast<QDialog&>(dialog).accept(); });
        Run(view, id);
    }

    static ImageCanvas& CanvasOf(const XView& view) { return *view.findChild<ImageCanvas*>("ImageCanvas"); }

    ThermoViewSettings& Settings() const { return *GetDeviceSettingsRecord(camera); }

    const QString sequence = TestPath("IRDemo/a.idf");
    CMDIClient area;
    const std::shared_ptr<void> feature = RegisterThermalWindows();
    const int camera = engine.devices.Add(DeviceType::IRDEMO);
};

/// What the user does once a tracking call has begun.
void ThenDragTo(QWidget& window, QPoint point)
{
    QTimer::singleShot(0, &window, [&window, point] {
        QMouseEvent move(QEvent::MouseMove, point, window.mapToGlobal(point), Qt::NoButton, Qt::LeftButton, {});
        QCoreApplication::sendEvent(&window, &move);
        QTest::mouseRelease(&window, Qt::LeftButton, {}, point);
    });
}

void Drag(QWidget& window, QPoint from, QPoint to)
{
    QTest::mousePress(&window, Qt::LeftButton, {}, from);
    QTest::mouseMove(&window, to);
    QMouseEvent move(QEvent::MouseMove, to, window.mapToGlobal(to), Qt::NoButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(&window, &move);
    QTest::mouseRelease(&window, Qt::LeftButton, {}, to);
}

} // namespace

TEST_F(ThermalWindows, ZonesDrawnOnTheImageBecomeTheCamerasChannels)
{
    auto& view = Open<DeviceImageView>({.kind = WindowKind::ThermalDevice, .parameters = ThermalRequest{camera}});
    for (int tick = 0; tick < 3 && !view.IsStarted(); ++tick)
        FireTimers(view);
    ASSERT_TRUE(view.IsStarted());
    ImageCanvas& canvas = CanvasOf(view);
    canvas.grab();
    ASSERT_THAT(view.Record().zones, SizeIs(1));
    TheEditedCamera() = camera;

    user.inputs = {"1"};
    Run(view, ThermoView::AddRectangle);
    const ZoneInfo before = view.Record().zones.at(1);
    const Rect frame = canvas.renderer.ZoneScreenRect(before);
    const QPoint middle((frame.left + frame.right) / 2, (frame.top + frame.bottom) / 2);
    const float perPixel = 64.0f / static_cast<float>(canvas.renderer.imageRect.Width());
    Drag(canvas, middle, middle - QPoint(40, 0));
    const ZoneInfo& moved = view.Record().zones[1];
    EXPECT_NEAR(moved.x1, before.x1 - 40 * perPixel, 1);
    EXPECT_NEAR(moved.x2 - moved.x1, before.x2 - before.x1, 1);
    Drag(canvas, {frame.left - 40 + 1, middle.y()}, {-500, middle.y()});
    EXPECT_EQ(moved.x1, 0);

    auto& list = Control<XListCtrl>(view, ZoneEditor::IdList);
    constexpr int X1 = 4, ComputationColumn = 2;
    TypeIntoCell(list, 1, X1, "12,5");
    EXPECT_EQ(view.Record().zones[1].x1, 12.5f);
    view.Record().zones[1].x1 = 12.345f;
    TypeIntoCell(list, 1, X1, "12.35"); // as it stands there
    EXPECT_EQ(view.Record().zones[1].x1, 12.345f);
    TypeIntoCell(list, 1, X1, "left");
    EXPECT_EQ(user.beeps, 1);
    EXPECT_EQ(list.GetCellText(1, X1), "12");
    EXPECT_EQ(list.GetCellText(0, ComputationColumn), "Mean");

    Run(view, ThermoView::AddLine);
    const Rect& image = canvas.renderer.imageRect;
    ThenDragTo(canvas, {image.left + 150, image.top + 60});
    QTest::mousePress(&canvas, Qt::LeftButton, {}, {image.left + 20, image.top + 20});
    ASSERT_THAT(view.Record().zones, SizeIs(3));
    EXPECT_EQ(view.Record().zones[2].kind, ZoneKind::Line);
    const float start = view.Record().zones[2].y1;
    ThenDragTo(canvas, {image.left + 85, image.top + 80}); // by its middle, above the zone of the whole image
    QTest::mousePress(&canvas, Qt::LeftButton, {}, {image.left + 85, image.top + 40});
    EXPECT_GT(view.Record().zones[2].y1, start + 1);
    EXPECT_THAT(Settings().zones, SizeIs(1));

    Run(view, ThermoView::ShowProfiles);
    ASSERT_THAT(FindViews(nullptr, WindowKind::ThermalWindowProfile), SizeIs(1));
    EXPECT_FALSE((*view.Commands().FindRule(ThermoView::DeleteZone))().enabled);

    Click(view, ZoneEditor::IdSave);
    EXPECT_EQ(TheEditedCamera(), NoDevice);
    EXPECT_THAT(Settings().zones, SizeIs(3));
    EXPECT_THAT(GetDevice(camera).channelNames, ElementsAre("Z1", "Z2", "Z3"));
    EXPECT_EQ(GetDevice(camera).openState, OpenState::Closed);
    for (const XView* profile : FindViews(nullptr, WindowKind::ThermalWindowProfile))
        EXPECT_TRUE(profile->ParentFrame()->IsClosed());
}

TEST_F(ThermalWindows, ChannelsFollowTheirZonesWhenOneIsDeleted)
{
    Settings().zones.assign(3, Settings().zones.at(0));
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, camera);
    const std::shared_ptr<CProject> project = engine.MakeProject(camera);
    const auto inputs = [&] {
        QStringList names;
        for (const Channel& channel : project->channels)
            names += channel.settings.inputName;
        return names;
    };
    ASSERT_THAT(inputs(), ElementsAre("Z1", "Z2", "Z3"));
    auto& view = Open<DeviceImageView>({.kind = WindowKind::ThermalDevice, .parameters = ThermalRequest{camera}});
    for (int tick = 0; tick < 3 && !view.IsStarted(); ++tick)
        FireTimers(view);
    auto& list = Control<XListCtrl>(view, ZoneEditor::IdList);
    ClickCellAt(list, 1, 0);
    Run(view, ThermoView::DuplicateZone);
    ClickCellAt(list, 0, 0);
    Run(view, ThermoView::DeleteZone);
    Click(view, ZoneEditor::IdSave);
    EXPECT_THAT(Settings().zones, SizeIs(3)) << "the question was declined";
    EXPECT_THAT(user.shown.join(' ').toStdString(), testing::HasSubstr("channels 1"));
    user.answers = {REQ_CONFIRMED};
    Click(view, ZoneEditor::IdSave);
    EXPECT_THAT(inputs(), ElementsAre("", "Z2", "Z3"));
}

TEST_F(ThermalWindows, AWindowWithoutImagesSaysSoAndCloses)
{
    WriteTestFile(sequence, "damaged");
    auto& view = Open<DeviceImageView>({.kind = WindowKind::ThermalDevice, .parameters = ThermalRequest{camera}});
    FireTimers(view);
    EXPECT_EQ(user.shown, QStringList{"Cannot start thermoview"});
    EXPECT_TRUE(view.ParentFrame()->IsClosed());
}

TEST_F(ThermalWindows, RecordedImagesPlayAndPrint)
{
    ZoneInfo line;
    line.kind = ZoneKind::Line;
    line.SetRect(5, 5, 50, 40);
    Settings().zones.push_back(line);
    const std::shared_ptr<CProject> recorder = engine.MakeProject(camera, "Images");
    Start(*recorder);
    Scan(*recorder, 4);
    engine.Stop(*recorder);
    TheSaveManager().Drain();

    auto& view = Open<ReplayView>({.kind = WindowKind::ThermalReplay,
                                   .project = recorder,
                                   .parameters = RecordedImagesRequest{GetDevice(camera).Id()}});
    const std::int64_t count = view.Record().imageCount;
    ASSERT_GE(count, 4);
    Click(view, ReplayView::IdLast);
    EXPECT_EQ(view.ShownImage(), count - 1);
    Click(view, ReplayView::IdPlay); // from the first again
    EXPECT_EQ(view.ShownImage(), 0);
    FireTimers(view);
    EXPECT_EQ(view.ShownImage(), 1);
    Click(view, ReplayView::IdLoop);
    for (std::int64_t image = 1; image <= count; ++image)
        FireTimers(view);
    EXPECT_EQ(view.ShownImage(), count - 1);
    EXPECT_FALSE(view.IsPlaying());
    Type(view, ReplayView::IdInterval, "20");
    EXPECT_NE(view.Interval(), 20);
    Type(view, ReplayView::IdInterval, "75 ms");
    EXPECT_EQ(view.Interval(), 75);

    const TimeValue second = view.Record().imageFiles[1].time;
    user.timeRanges = {{second + 0.001, 0}};
    for (const auto& [time, number] : {std::pair{second + 0.001, 1}, {second - 0.001, 0}, {0.0, 0}})
        EXPECT_EQ(FindImageAt(view.Record(), time), number);
    EXPECT_EQ(FindImageAt(view.Record(), second + 1e6), count - 1);

    const PdfPrinters printers;
    PrintFrom(view, ThermoView::Print);
    ASSERT_THAT(printers.documents, SizeIs(1));
    EXPECT_EQ(printers.documents[0].name, "ZELK Thermoprint");
    EXPECT_TRUE(PdfPages(printers.documents[0].file).value(0).contains("°C"));
    Run(view, ThermoView::ShowProfiles);
    const std::vector<XView*> profiles = FindViews(recorder.get(), WindowKind::ThermalWindowProfile);
    ASSERT_THAT(profiles, SizeIs(1));
    const auto& profile = dynamic_cast<TVProfileView&>(*profiles[0]);
    CanvasOf(view).grab();
    EXPECT_EQ(profile.Settings().zones.at(0).samples.at(7).state, ProfileSampleState::Valid);
    PrintFrom(*profiles[0], TVProfileView::Print);
    EXPECT_TRUE(PdfPages(printers.documents.at(1).file).value(0).contains("[°C]"));

    ASSERT_TRUE(QFile::remove(view.Record().sourcePath));
    Click(view, ReplayView::IdFirst);
    EXPECT_TRUE(user.shown.contains("The data file is not available anymore!"));
    EXPECT_TRUE(view.ParentFrame()->IsClosed());
}

TEST_F(ThermalWindows, ARecordingShowsTheTemperaturesThatTheZonesHadMeasured)
{
    Settings().zones[0].emissivity = 0.5f;
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    Start(*oven);
    Scan(*oven, 1);
    const auto& live =
        Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{camera}});
    CanvasOf(live).grab();
    engine.Stop(*oven);
    TheSaveManager().Drain();
    auto& replay = Open<ReplayView>({.kind = WindowKind::ThermalReplay,
                                     .project = oven,
                                     .parameters = RecordedImagesRequest{GetDevice(camera).Id()}});
    Click(replay, ReplayView::IdLast);
    EXPECT_TRUE(replay.ShownFrame().pixels == live.ShownFrame().pixels);

    // The box with the temperature below the mouse goes with its image.
    ImageCanvas& canvas = CanvasOf(replay);
    canvas.grab();
    canvas.setAttribute(Qt::WA_UnderMouse);
    const auto boxes = [&canvas] {
        return canvas.findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly).size();
    };
    const auto without = boxes();
    const Rect& image = canvas.renderer.imageRect;
    QMouseEvent rest(QEvent::MouseMove, QPoint(image.left + 30, image.top + 30), QPoint(), Qt::NoButton, {}, {});
    QCoreApplication::sendEvent(&canvas, &rest);
    QTest::qWait(250);
    canvas.UpdatePixelTip();
    EXPECT_EQ(boxes(), without + 1);
    replay.ShowImage(0);
    EXPECT_EQ(boxes(), without);
    canvas.UpdatePixelTip();
    EXPECT_EQ(boxes(), without + 1);
    EXPECT_TRUE(canvas.TipText({3, canvas.renderer.record.height - 1}).endsWith("x:3 y:0")) << "as a zone there";
}

TEST_F(ThermalWindows, RecordedImagesAreShownWithoutTheirCamera)
{
    const int field = engine.devices.Add(DeviceType::DV2D);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, field);
    DV2DSettings& settings = DV2DDriver::SettingsOf(GetDevice(field));
    settings.matrixM = settings.matrixN = 2;
    settings.inputs.assign(4, {GetDevice(meter.Index()).Id(), "1"});
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, field);
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    const std::shared_ptr<CProject> plate = engine.MakeProject(field, "Plate");
    AddDeviceChannels(*plate, meter.Index());
    meter.SetValues({30, 0});
    for (const std::shared_ptr<CProject>& recorder : {oven, plate}) {
        Start(*recorder);
        engine.Stop(*recorder);
    }
    TheSaveManager().Drain();

    const auto shown = [](CProject& recorder) {
        CloseAllViewsAndGlobalWindows(&recorder);
        OpenRecordedImage(recorder);
        for (XView* view : FindViews(&recorder, WindowKind::ThermalReplay)) {
            const auto& replay = dynamic_cast<ReplayView&>(*view);
            if (!replay.ParentFrame()->IsClosed())
                return replay.Record().PixelTemperature(replay.ShownFrame().pixels, 20, 15);
        }
        return -1.0f;
    };
    const float inOven = shown(*oven);
    EXPECT_GT(inOven, 0);
    EXPECT_NEAR(shown(*plate), 30, 1e-3);
    // As on a computer that has other devices.
    RemoveDevices({camera, field});
    ASSERT_EQ(FindDevice(DeviceType::IRDEMO, 1), NoDevice);
    EXPECT_EQ(shown(*oven), inOven);
    EXPECT_NEAR(shown(*plate), 30, 1e-3);
}

TEST_F(ThermalWindows, ALayoutTellsACameraFromAFieldOfPoints)
{
    const int field = engine.devices.Add(DeviceType::DV2D);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, field);
    DV2DSettings& settings = DV2DDriver::SettingsOf(GetDevice(field));
    settings.matrixM = settings.matrixN = 2;
    settings.inputs.assign(4, {GetDevice(meter.Index()).Id(), "1"});
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, field);
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    for (const int device : {field, meter.Index()})
        AddDeviceChannels(*oven, device);
    Start(*oven);
    engine.Stop(*oven);
    TheSaveManager().Drain();
    for (const int device : {camera, field}) {
        const DeviceId id = GetDevice(device).Id();
        const auto& chosen = Open<ReplayView>(
            {.kind = WindowKind::ThermalReplay, .project = oven, .parameters = RecordedImagesRequest{id}});
        const LiveWindowOptions<ThermalWindowSettings> layout{.settings = chosen.CurrentSettings()};
        const auto& again =
            Open<ReplayView>({.kind = WindowKind::ThermalReplay, .project = oven, .parameters = layout});
        EXPECT_EQ(again.Record().deviceName, GetDevice(device).name);
    }
}

TEST_F(ThermalWindows, AFieldOfPointsIsComputedAgainWithANewAverage)
{
    const int field = engine.devices.Add(DeviceType::DV2D);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, field);
    DV2DSettings& settings = DV2DDriver::SettingsOf(GetDevice(field));
    settings.matrixM = settings.matrixN = 2;
    settings.image.SetImageSize(40, 30);
    settings.inputs.clear();
    for (const char* input : {"1", "2", "1", "2"})
        settings.inputs.push_back({GetDevice(meter.Index()).Id(), input});
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, field);
    const std::shared_ptr<CProject> recorder = engine.MakeProject(field, "Field");
    AddDeviceChannels(*recorder, meter.Index());
    meter.SetValues({10, 10});
    Start(*recorder);
    meter.SetValues({20, 20});
    Scan(*recorder, 1);
    engine.Stop(*recorder);
    TheSaveManager().Drain();

    auto& view = Open<ReplayView>({.kind = WindowKind::ThermalReplay,
                                   .project = recorder,
                                   .parameters = RecordedImagesRequest{GetDevice(field).Id()}});
    Click(view, ReplayView::IdLast);
    const auto shown = [&view] { return view.Record().PixelTemperature(view.ShownFrame().pixels, 20, 15); };
    EXPECT_NEAR(shown(), 20, 1e-3);
    const std::tuple<const char*, int, float> cases[] = {{"2", 2, 15}, {"x", 2, 15}, {"0", 1, 20}, {"150", 99, 15}};
    for (const auto& [answer, averaging, temperature] : cases) {
        user.inputs = {answer};
        Run(view, ThermoView::SetAverage);
        EXPECT_EQ(view.Record().averaging, averaging) << answer;
        EXPECT_NEAR(shown(), temperature, 1e-3) << answer;
    }
}

TEST_F(ThermalWindows, AnOpenWindowFollowsACameraThatIsSetUpAnew)
{
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    auto& live =
        Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{camera}});
    live.Record().paletteIndex = 3;
    Settings().SetTemperatureUnit(1);
    Settings().imageFlags.Set(ThermalImageFlag::UserAxes);
    live.CallUpdate(ProjectViewHint::MeasurementStarted);
    EXPECT_EQ(live.Record().temperatureUnit, "°F");
    EXPECT_TRUE(live.Record().imageFlags.Has(ThermalImageFlag::UserAxes));
    EXPECT_EQ(live.Record().paletteIndex, 3);
}

TEST_F(ThermalWindows, HeadlinesGoOnWithTheirChannelAfterAnotherWasInsertedBeforeIt)
{
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    auto& live =
        Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{camera}});
    live.Restore(live.CurrentSettings(), {"Now $M(1)", {"Zone: $M(1)"}});
    oven->channels.Insert(0, {}).settings.uniqueId = 99;
    live.CallUpdate(ProjectViewHint::SettingsChanged);
    EXPECT_EQ(live.Headlines().title, "Now $M(2)");
    EXPECT_EQ(live.Headlines().infoBar.text, "Zone: $M(2)");
}

TEST_F(ThermalWindows, ALayoutFindsTheCameraWhoseNameBeginsWithThatOfAnother)
{
    const int eleventh = engine.devices.Add(DeviceType::IRDEMO);
    SetDeviceIdentity(GetDevice(eleventh), {DeviceType::IRDEMO, 11});
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, eleventh);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, eleventh);
    IRDemoDriver::SettingsOf(GetDevice(eleventh)).fileName = "a.idf";
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    AddDeviceChannels(*oven, eleventh);
    Start(*oven);
    engine.Stop(*oven);
    TheSaveManager().Drain();
    LiveWindowOptions<ThermalWindowSettings> layout;
    layout.settings.source = "Oven§IRDEMO - 11.IRDX";
    const auto& replay = Open<ReplayView>({.kind = WindowKind::ThermalReplay, .project = oven, .parameters = layout});
    EXPECT_EQ(replay.Record().deviceName, "IRDEMO - 11");

    // Nor do its images stand in for those of the other.
    EXPECT_FALSE(FindImageFile(*oven, "IRDEMO - 1").isEmpty());
    ASSERT_TRUE(QFile::remove(TestPath("Oven§IRDEMO - 1.IRDX")));
    EXPECT_TRUE(FindImageFile(*oven, "IRDEMO - 1").isEmpty());
}

TEST_F(ThermalWindows, ALayoutBringsBackImagesAndTheirProfiles)
{
    ZoneInfo line;
    line.kind = ZoneKind::Line;
    line.SetRect(5, 5, 50, 40);
    Settings().zones.push_back(line);
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    Start(*oven);
    Scan(*oven, 4);
    TheSaveManager().Drain();
    auto& live =
        Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{camera}});
    live.Restore(live.CurrentSettings(), {"Now $M(1)", {"Zone: $M(1)"}});
    auto& replay = Open<ReplayView>({.kind = WindowKind::ThermalReplay,
                                     .project = oven,
                                     .parameters = RecordedImagesRequest{GetDevice(camera).Id()}});
    Run(replay, ThermoView::ShowProfiles);
    OpenZoneProfiles(*oven);

    const auto openWindows = [&] { return PWMLayoutInfo{.windows = CaptureWindows(oven.get())}; };
    const auto stored = [](const PWMLayoutInfo& layout) { return FormatWindowLayouts({&layout, 1}).toStdString(); };
    int offset = 0;
    for (const XView* view : FindViews(oven.get()))
        view->ParentFrame()->Place({offset += MDIFrame::GridStep, 0, 300, 200});
    const PWMLayoutInfo saved = openWindows();
    ASSERT_THAT(saved.windows, SizeIs(4));
    ShowLayout(saved, {.project = oven.get()});
    EXPECT_EQ(stored(openWindows()), stored(saved));
}

TEST_F(ThermalWindows, AlarmsKeepTheirImageUntilTheyAreAcknowledged)
{
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    Start(*oven);
    const auto alarm = [&](int mode, int id) {
        OpenAlarmThermoWindow(*oven, QString("%1,%2,%3,1735000000\n10,20,300,40,0,0").arg(camera).arg(mode).arg(id));
        std::vector<QPoint> places;
        for (const XView* view : FindViews(oven.get(), WindowKind::ThermalAlarm)) {
            if (!view->ParentFrame()->IsClosed())
                places.push_back(view->ParentFrame()->pos());
        }
        return places;
    };
    EXPECT_THAT(alarm(0, 1), ElementsAre(QPoint(10, 20)));
    EXPECT_THAT(alarm(0, 2), SizeIs(1));
    EXPECT_THAT(alarm(1, 3), ElementsAre(QPoint(10, 20), QPoint(300, 40)));
    EXPECT_THAT(alarm(1, 4), SizeIs(2));

    auto& first = dynamic_cast<AlarmImageView&>(*FindViews(oven.get(), WindowKind::ThermalAlarm).front());
    const std::vector<std::byte> pixels = first.ShownFrame().pixels;
    EXPECT_FALSE(pixels.empty());
    EXPECT_EQ(first.findChild<QLabel*>()->text(), FormatDateTime(1735000000));
    Scan(*oven, 1);
    first.grab();
    EXPECT_EQ(first.ShownFrame().pixels, pixels);
    for (const int id : {1, 2, 3, 4})
        oven->alarms.current.push_back({.alarmId = id, .channelNumber = 1, .state = AckState::Unacknowledged});
    TheAuditTrail().SetActive(true);
    LogInWith({Right::OnlineWindows});
    Click(first, AlarmImageView::IdAcknowledge);
    EXPECT_FALSE(first.ParentFrame()->IsClosed());
    LogInWith({Right::OnlineWindows, Right::AcknowledgeAlarm});
    Click(first, AlarmImageView::IdAcknowledge);
    EXPECT_TRUE(first.ParentFrame()->IsClosed());
    EXPECT_THAT(AuditLines(AuditAction::AlarmAcknowledged), SizeIs(1));

    // A project window follows the camera.
    auto& live =
        Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{camera}});
    live.grab();
    const TimeValue shown = live.ShownFrame().time;
    Scan(*oven, 1);
    live.CallUpdate(ProjectViewHint::NewValues);
    live.grab();
    EXPECT_GT(live.ShownFrame().time, shown);
    LogInWith({});
    for (const CommandId id : {ThermoView::FitToScreen, ThermoView::Configure, ThermoView::Print})
        EXPECT_FALSE((*live.Commands().FindRule(id))().enabled) << id;
    engine.Stop(*oven);
}

TEST_F(ThermalWindows, TheUsersLibraryIsToldWhichCameraItWritesOver)
{
    class Library : public PluginHooks {
    public:
        std::optional<QString> DLLTVDrawCmd(std::span<const int, 3> numbers) override
        {
            asked.push_back({numbers[0], numbers[1], numbers[2]});
            return std::nullopt;
        }
        std::vector<std::array<int, 3>> asked;
    } library;
    const Connection<PluginHooks> connection{library};
    const std::shared_ptr<void> pictures = RegisterCameraPictures();
    const std::shared_ptr<CProject> oven = engine.MakeProject(camera, "Oven");
    Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{camera}});
    Connected<ThermalRenderers>().CreateRenderer(camera)->Prepare({});
    const int type = static_cast<int>(DeviceType::IRDEMO);
    EXPECT_THAT(library.asked, ElementsAre(std::array{type, 1, 0}, std::array{type, 1, 1}));
}

TEST_F(ThermalWindows, KeepTheirCameraWhenAnotherOneIsRemoved)
{
    const int second = engine.devices.Add(DeviceType::IRDEMO);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, second);
    const std::shared_ptr<CProject> oven = engine.MakeProject(second, "Oven");
    auto& image =
        Open<ProjectImageView>({.kind = WindowKind::Thermal, .project = oven, .parameters = ThermalRequest{second}});
    ProfileSettings lines;
    lines.zones.push_back(MakeProfileLine(*GetDeviceSettingsRecord(second), 0));
    lines.zones.back().deviceIndex = second;
    TVProfileView* profile = OpenProfileWindow(oven, WindowKind::ThermalProfile, lines);
    ASSERT_TRUE(profile);
    RemoveDevices({camera});
    image.CallUpdate(ProjectViewHint::MeasurementStarted);
    profile->CallUpdate(ProjectViewHint::MeasurementStarted);
    EXPECT_EQ(image.Record().deviceIndex, second - 1);
    EXPECT_EQ(profile->Settings().zones[0].deviceIndex, second - 1);
}
