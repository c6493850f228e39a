#include "features/thermal/ui/device_image_view.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "drivers/kit/management/moved_rows.h"
#include "drivers/kit/management/setup_transfer.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "features/thermal/texts.h"
#include "features/thermal/ui/zone_editor.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/frames/split_tracker.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_requests.h"
#include "workbench/texts.h"

namespace {

constexpr int ZoneListHeight = 194;

/// Stops the images while the user drags the bar.
class TVSplitTracker : public SplitTracker {
public:
    TVSplitTracker(QWidget* image, QWidget* zones, bool& frozen) : SplitTracker(false, image, zones), m_frozen(frozen)
    {
        setStretchFactor(0, 1);
        setStretchFactor(1, 0);
    }

protected:
    void OnDragStarted() override { m_wasFrozen = std::exchange(m_frozen, true); }
    void OnDragEnded(int /*position*/) override { m_frozen = m_wasFrozen; }

    /// The list keeps its height.
    void resizeEvent(QResizeEvent* event) override
    {
        const int before = event->oldSize().height();
        const int position = before > 0 ? BarPosition() + height() - before : height() - ZoneListHeight;
        SplitTracker::resizeEvent(event);
        SetBar(std::max(position, 1));
    }

private:
    bool& m_frozen;
    bool m_wasFrozen = false;
};

ThermoViewSettings SettingsOf(int device)
{
    ThermoViewSettings settings;
    CopyDeviceUpdateInfo(device, settings);
    settings.viewKind = ThermalViewKind::Device;
    settings.deviceIndex = device;
    settings.displayFlags.Set(ThermalDisplayFlag::ShowZones);
    settings.zoneSaveState = ZoneSaveState::Unsaved;
    NumberRows(settings.zones);
    return settings;
}

/// Each channel is called by the number of its zone.
MovedRows FindMovedZones(std::size_t countBefore, const std::vector<ZoneInfo>& zones)
{
    const auto nameOf = [](int zone) { return zone == RowGone ? QString() : Format("Z%d", zone + 1); };
    MovedRows moved;
    for (int zone = 0; const int place : FollowRows(QStringList(static_cast<qsizetype>(countBefore)),
                                                    QStringList(std::ssize(zones)), FormerRowsOf(zones)))
        moved.names[nameOf(zone++)] = nameOf(place);
    return moved;
}

} // namespace

DeviceImageView::DeviceImageView(int device)
    : ThermoView(WindowKind::ThermalDevice, SettingsOf(device), nullptr), m_device(device),
      m_zones(new ZoneEditor(Canvas())), m_content(new TVSplitTracker(ImageArea(), m_zones, Canvas().renderer.frozen))
{
    SetContent(m_content);
    m_content->hide();
    Canvas().zoneEditor = m_zones;
    m_zones->onSave = [this] { RunBusy([this] { SaveZones(); }); };
    m_zones->onCancel = [this] { ParentFrame()->close(); };
    m_zones->onLineMoved = [this](int zone) { MoveProfileLine(zone); };
    m_imageTimer.callOnTimeout(this, [this] { OnTick(); });
    AddZoneCommands();
    Commands().optionsMenu = {{Configure, "Window configuration"}, {Print, "&Print"}};
}

DeviceImageView::~DeviceImageView()
{
    Disconnect();
}

void DeviceImageView::AddZoneCommands()
{
    const auto mayRemove = [this] { return !HasProfiles() && m_zones->SelectedZone() >= 0; };
    Handle(AddRectangle, [this] { m_zones->AddRectangles(); });
    Handle(
        AddLine, [this] { m_zones->StartLine(); }, [this] { return Record().hasRows; });
    Handle(
        DeleteZone, [this] { m_zones->DeleteZone(); }, mayRemove);
    Handle(
        DuplicateZone, [this] { m_zones->DuplicateZone(); }, mayRemove);
    Handle(
        UseScaledValues,
        [this] {
            Record().imageFlags.Assign(ThermalImageFlag::UserAxes,
                                       !Record().imageFlags.Has(ThermalImageFlag::UserAxes));
            m_zones->FillZoneList();
        },
        [this] { return CommandState(true, Record().imageFlags.Has(ThermalImageFlag::UserAxes)); });
    Handle(
        PauseImage,
        [this] {
            Canvas().renderer.frozen = !Canvas().renderer.frozen;
            Canvas().HidePixelTip();
        },
        [this] { return CommandState(true, Canvas().renderer.frozen); });
    for (const auto& [command, property] : {std::pair{FocusNearer, 0}, {FocusFarther, 1}, {AutoFocus, 2}})
        Commands().Handle(
            command, [this, property] { Send(DEV_CMD_IR_SET_PROPERTY, property); }, [this] { return !IsLocked(); });
}

DeviceStatus DeviceImageView::Send(DeviceCommand code, int parameter)
{
    return SendImageCommand(code, m_device, Record(), parameter);
}

FrameTitle DeviceImageView::StandardTitle() const
{
    const DeviceSettings& settings = GetDevice(m_device);
    return {.windowKind = text::ImageWindow,
            .bracket = Format("%d %s", settings.specifier, settings.comment).trimmed()};
}

void DeviceImageView::OnInitialUpdate()
{
    constexpr std::chrono::milliseconds UntilShown{500};
    ThermoView::OnInitialUpdate();
    m_imageTimer.start(UntilShown);
}

void DeviceImageView::Connect()
{
    constexpr int PollMilliseconds = 100;
    m_connected = true;
    if (Send(DEV_CMD_IR_CONNECT) != DEV_STATUS_CONTINUE) {
        GiveUp();
        return;
    }
    Send(DEV_CMD_IR_SET_PARAMETERS);
    m_connecting.start();
    m_imageTimer.start(PollMilliseconds);
}

void DeviceImageView::OnTick()
{
    constexpr int CameraLimit = 20'000, FieldLimit = 180'000;
    if (!m_connected) {
        Connect();
        return;
    }
    if (m_started && (m_zones->IsTracking() || Canvas().renderer.frozen))
        return;
    const DeviceStatus status = Send(DEV_CMD_IR_GET_FRAME);
    if (m_started) {
        if (status == DEV_STATUS_DONE)
            Canvas().update();
        return;
    }
    const int limit = GetDevice(m_device).type == DeviceType::DV2D ? FieldLimit : CameraLimit;
    if (status == DEV_STATUS_DONE || status == DEV_STATUS_CONTINUE)
        Start();
    else if (status != DEV_STATUS_BUSY || m_connecting.hasExpired(limit))
        GiveUp();
}

void DeviceImageView::Start()
{
    constexpr double LeastInterval = 0.02, MillisecondsPerSecond = 1000;
    m_started = true;
    ApplySettings();
    m_zones->FillZoneList();
    m_content->show();
    m_imageTimer.start(static_cast<int>(std::max(Record().frameInterval, LeastInterval) * MillisecondsPerSecond));
}

void DeviceImageView::GiveUp()
{
    m_imageTimer.stop();
    RunBusy([this] {
        ServiceMessage(text::CannotStartThermoview);
        ParentFrame()->ForceClose();
    });
}

void DeviceImageView::OnDraw(QPainter& painter)
{
    const QString text = LoadResourceText(ParentFrame()->IsClosed() ? text::ThermoDisconnecting : text::Connecting);
    painter.drawText(rect(), Qt::AlignCenter, text);
}

void DeviceImageView::Disconnect()
{
    if (std::exchange(m_connected, false))
        Send(DEV_CMD_IR_DISCONNECT);
}

void DeviceImageView::Shutdown()
{
    WriteTrace("TV-Close");
    const WaitCursor wait;
    m_started = false;
    m_imageTimer.stop();
    ThermoView::Shutdown();
    if (ThermoViewSettings* own = GetDeviceSettingsRecord(m_device))
        own->paletteIndex = Record().paletteIndex;
    Disconnect();
    if (m_saved)
        CloseOtherWindows();
    if (TheEditedCamera() == m_device)
        TheEditedCamera() = NoDevice;
    if (m_saved)
        SendDeviceCommand(DEV_CMD_IR_UPDATE_CONFIG, m_device);
}

/// Those of projects still show the zones as they were.
void DeviceImageView::CloseOtherWindows() const
{
    for (XView* view : AllViews()) {
        const auto* image = dynamic_cast<const ThermoView*>(view);
        if (image && (view->viewKind == WindowKind::Thermal || view->viewKind == WindowKind::ThermalAlarm) &&
            image->Record().deviceIndex == m_device && OwnFrameOf(*view))
            view->ParentFrame()->ForceClose();
    }
}

void DeviceImageView::SaveZones()
{
    if (IsDeviceInUse(m_device)) {
        ServiceMessage(text::DeviceInUse);
        return;
    }
    ThermoViewSettings& record = Record();
    record.ComputeZoneOverlaps();
    if (ThermoViewSettings* own = GetDeviceSettingsRecord(m_device)) {
        const RowMove move(m_device, FindMovedZones(own->zones.size(), record.zones));
        if (!move.Confirm())
            return;
        const std::shared_ptr<FrameBuffer> buffer = own->frameBuffer;
        *own = record;
        own->frameBuffer = buffer;
        own->zoneSaveState = ZoneSaveState::Saved;
        if (own->hasRows && own->zones.empty()) {
            ZoneInfo whole;
            whole.x2 = static_cast<float>(own->width - 1);
            whole.y2 = static_cast<float>(own->height - 1);
            own->zones.push_back(whole);
        }
        move.Apply();
        m_saved = true;
    }
    ParentFrame()->close();
}

std::unique_ptr<MDIFrame> MakeDeviceImageFrame(const WindowRequest& request)
{
    using enum ThermoView::Command;
    constexpr int LeastWidth = 520, ListAndBars = 284;
    const auto* camera = std::any_cast<ThermalRequest>(&request.parameters);
    if (!camera || !GetDeviceSettingsRecord(camera->device))
        return nullptr;
    auto view = std::make_unique<DeviceImageView>(camera->device);
    DefineViewCommand(Cmd::Help, "&Help", LoadIcon(Icon::Help));
    auto* bar = new XToolBar;
    constexpr std::array<CommandId, 22> Buttons{AddRectangle,
                                                AddLine,
                                                0,
                                                DuplicateZone,
                                                DeleteZone,
                                                0,
                                                Zoom,
                                                Unzoom,
                                                FitToScreen,
                                                0,
                                                ShowZones,
                                                PauseImage,
                                                UseScaledValues,
                                                ShowProfiles,
                                                Configure,
                                                0,
                                                FocusNearer,
                                                FocusFarther,
                                                AutoFocus,
                                                0,
                                                Print,
                                                Cmd::Help};
    for (const CommandId id : Buttons) {
        if (id == 0)
            bar->addSeparator();
        else
            bar->addAction(TheCommandRegistry().CreateAlias(id, {}, bar, &view->Commands()));
    }
    return std::make_unique<ThermoFrame>(std::move(view), ListAndBars, LeastWidth, bar);
}
