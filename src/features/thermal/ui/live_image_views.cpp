#include "features/thermal/ui/live_image_views.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/settings/users/user_access.h"
#include "features/thermal/texts.h"
#include "features/thermal/ui/profile_view.h"
#include "features/thermal/zone_editing.h"
#include "toolkit/controls/x_button.h"
#include "workbench/main/view_closing.h"
#include "workbench/main/window_openers.h"

#include <QBoxLayout>
#include <QLabel>

namespace {

constexpr int LeastWidth = 350;

ThermoViewSettings SettingsOf(int device, ThermalViewKind kind)
{
    ThermoViewSettings settings;
    CopyDeviceUpdateInfo(device, settings);
    settings.viewKind = kind;
    settings.deviceIndex = device;
    settings.deviceName = GetDevice(device).name;
    return settings;
}

FrameTitle TitleOf(Text kind, int device)
{
    const DeviceSettings& settings = GetDevice(device);
    return {.windowKind = kind, .bracket = Format("%d %s", settings.specifier, settings.comment).trimmed()};
}

/// What an alarm action says about its window.
struct AlarmImageRequest {
    int device = NoDevice;
    AlarmImageMode mode = AlarmImageMode::LastImage;
    int alarmId = -1;
    TimeValue time = 0;
    AlarmImageParameters parameters;
};

AlarmImageRequest ParseRequest(const QString& text)
{
    const QStringList fields = text.section(u'\n', 0, 0).split(u',');
    AlarmImageRequest request{.device = LeadingInt(fields.value(0)),
                              .mode = AlarmImageMode{LeadingInt(fields.value(1))},
                              .alarmId = LeadingInt(fields.value(2)),
                              .time = LeadingDouble(fields.value(3)),
                              .parameters = AlarmImageParameters::Parse(text.section(u'\n', 1))};
    // An alarm of another device, or one from before the table changed.
    if (!IsConfiguredDevice(request.device) || !IsThermalCameraType(GetDevice(request.device).type))
        request.device = FindDeviceByName(request.parameters.deviceName);
    return request;
}

} // namespace

ProjectImageView::ProjectImageView(CProject& project, int device)
    : ThermoView(WindowKind::Thermal, SettingsOf(device, ThermalViewKind::Project), project.shared_from_this()),
      m_project(project), m_device(device)
{
    constexpr int BlinkMilliseconds = 500;
    Canvas().onBeforeDraw = [this] {
        if (Record().displayFlags.Has(ThermalDisplayFlag::AlarmFrames))
            UpdateZoneAlarms(Record(), m_project);
    };
    m_blinkTimer.callOnTimeout(this, [this] {
        const bool anyAlarm = std::ranges::any_of(Record().zones, &ZoneInfo::alarmActive);
        if (!m_paused && m_project.IsMeasuring() && (anyAlarm || Canvas().renderer.showsAlarmFrames))
            Canvas().update();
    });
    m_blinkTimer.start(BlinkMilliseconds);
    Handle(
        PauseImage,
        [this] {
            m_paused = !m_paused;
            Canvas().renderer.frozen = m_paused;
            Canvas().HidePixelTip();
        },
        [this] { return CommandState(true, m_paused); });
    Commands().optionsMenu = {{Configure, "Window configuration"},
                              {LockWindow, "Lock window"},
                              MenuItem::Separator(),
                              {EditHeadlines, "Headlines..."},
                              {Print, "&Print"}};
}

FrameTitle ProjectImageView::StandardTitle() const
{
    return TitleOf(text::ImageWindow, m_device);
}

void ProjectImageView::OpenProfiles()
{
    OpenZoneProfiles(m_project, m_device);
}

void ProjectImageView::OnUpdate(Flags<ProjectViewHint> hints)
{
    if (hints.HasAny({ProjectViewHint::MeasurementStarted, ProjectViewHint::SettingsChanged})) {
        // The camera may have been set up anew, and have another place in the device table.
        const int device = FindDevice(static_cast<DeviceType>(Record().deviceType), Record().deviceSpecifier);
        if (device < 0)
            return;
        m_device = device;
        const ThermalWindowSettings look = CurrentSettings();
        Record() = SettingsOf(m_device, ThermalViewKind::Project);
        Restore(look, Headlines());
        ApplySettings();
    }
    if (!m_paused || !hints.Has(ProjectViewHint::NewValues))
        ThermoView::OnUpdate(hints);
}

AlarmImageView::AlarmImageView(CProject& project, int device)
    : ThermoView(WindowKind::ThermalAlarm, SettingsOf(device, ThermalViewKind::Alarm), project.shared_from_this()),
      m_project(project), m_device(device)
{
    constexpr int ButtonHeight = 30, SideMargin = 20, BottomMargin = 4;
    Canvas().renderer.frozen = true;
    auto* row = new QWidget;
    auto* layout = new QVBoxLayout(row);
    layout->setContentsMargins(SideMargin, SideMargin, SideMargin, BottomMargin);
    auto* button = new XButton(text::AcknowledgeThermoAlarm);
    button->setObjectName(QString::number(IdAcknowledge));
    button->setFixedHeight(ButtonHeight);
    layout->addWidget(button);
    m_time = new QLabel;
    m_time->setAlignment(Qt::AlignCenter);
    layout->addWidget(m_time);
    SetContent(row);
    connect(button, &QPushButton::clicked, this, [this] { Acknowledge(); });
    Commands().optionsMenu = {{Configure, "Window configuration"},
                              {LockWindow, "Lock window"},
                              MenuItem::Separator(),
                              {EditHeadlines, "Headlines..."},
                              {Print, "&Print"}};
}

FrameTitle AlarmImageView::StandardTitle() const
{
    return TitleOf(text::AlarmThermoWindow, m_device);
}

void AlarmImageView::ShowAlarm(int alarmId, TimeValue time, float scaleMin, float scaleMax)
{
    m_alarmId = alarmId;
    Canvas().HidePixelTip();
    ThermoViewSettings camera;
    if (CopyDeviceUpdateInfo(m_device, camera) && camera.frameBuffer)
        camera.frameBuffer->CopyTo(Canvas().renderer.frame);
    Canvas().renderer.frame.time = time;
    m_time->setText(FormatDateTime(time));
    Record().scaleMin = scaleMin;
    Record().scaleMax = scaleMax;
    Record().displayFlags.Assign(ThermalDisplayFlag::ScaleGiven, scaleMin != scaleMax);
    ApplySettings();
}

void AlarmImageView::Acknowledge()
{
    if (!CheckUserRight(Right::AcknowledgeAlarm, &m_project))
        return;
    std::unique_lock lock(ChannelAlarmLock());
    const ChannelAlarmInfo* found = FindCurrentAlarm(m_project, m_alarmId);
    const ChannelAlarmInfo alarm = found ? *found : ChannelAlarmInfo{.state = AckState::Acknowledged};
    lock.unlock();
    UpdateAlarmState(m_project, m_alarmId);
    if (alarm.state != AckState::Acknowledged)
        TheAuditTrail().LogProjectAction(AuditAction::AlarmAcknowledged, &m_project,
                                         {Format("%s: %d  %s: %d (%s)", text::Channel, alarm.channelNumber, text::Level,
                                                 alarm.level + 1, FormatDateTime(alarm.cameTime))});
    ParentFrame()->ForceClose();
}

std::unique_ptr<MDIFrame> MakeProjectImageFrame(const WindowRequest& request)
{
    constexpr int AxesHeight = 60;
    const auto* layout = std::any_cast<LiveWindowOptions<ThermalWindowSettings>>(&request.parameters);
    const auto* chosen = std::any_cast<ThermalRequest>(&request.parameters);
    const int device = layout ? FindDeviceByName(layout->settings.source) : chosen ? chosen->device : NoDevice;
    if (!request.project || !IsConfiguredDevice(device) || !GetDeviceSettingsRecord(device))
        return nullptr;
    auto view = std::make_unique<ProjectImageView>(*request.project, device);
    if (layout)
        view->Restore(layout->settings, layout->headlines);
    return std::make_unique<ThermoFrame>(std::move(view), AxesHeight, LeastWidth);
}

std::unique_ptr<MDIFrame> MakeAlarmImageFrame(const WindowRequest& request)
{
    constexpr int Beside = 155;
    const auto* chosen = std::any_cast<ThermalRequest>(&request.parameters);
    if (!request.project || !chosen || !GetDeviceSettingsRecord(chosen->device))
        return nullptr;
    return std::make_unique<ThermoFrame>(std::make_unique<AlarmImageView>(*request.project, chosen->device), Beside,
                                         LeastWidth);
}

void OpenAlarmThermoWindow(CProject& project, const QString& parameters)
{
    const AlarmImageRequest request = ParseRequest(parameters);
    if (!IsConfiguredDevice(request.device) || !GetDeviceSettingsRecord(request.device))
        return;
    int open = 0;
    AlarmImageView* view = nullptr;
    for (XView* candidate : FindViews(&project, WindowKind::ThermalAlarm)) {
        auto* alarm = dynamic_cast<AlarmImageView*>(candidate);
        if (alarm && alarm->Device() == request.device && OwnFrameOf(*alarm)) {
            view = alarm;
            ++open;
        }
    }
    const AlarmImageParameters& look = request.parameters;
    if (!view || (request.mode == AlarmImageMode::FirstAndLastImage && open == 1)) {
        MDIFrame* frame = OpenProjectWindow(project, WindowKind::ThermalAlarm, WindowReuse::AlwaysNew,
                                            ThermalRequest{request.device});
        if (!frame)
            return;
        const QPoint place = view ? QPoint(look.secondX, look.secondY) : QPoint(look.firstX, look.firstY);
        frame->Place({place, frame->size()});
        view = dynamic_cast<AlarmImageView*>(frame->View());
    }
    view->ShowAlarm(request.alarmId, request.time, look.minimumTemperature, look.maximumTemperature);
}
