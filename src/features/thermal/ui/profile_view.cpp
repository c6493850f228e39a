#include "features/thermal/ui/profile_view.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/number_lists.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/user_access.h"
#include "features/thermal/texts.h"
#include "features/thermal/ui/thermal_dialogs.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/printing/print_document.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/window_openers.h"

#include <QContextMenuEvent>
#include <QPainter>

#include <map>

namespace {

constexpr int TitleOffset = 1; ///< Zones are numbered from 1.

struct ZoneChoice {
    int device = 0;
    int zone = 0;
};

/// The line zones of the project's cameras that the user has chosen. A single one is taken without a question.
std::vector<ZoneChoice> SelectThermalZones(const CProject& project, std::optional<int> onlyDevice)
{
    constexpr int ZoneWidth = 50, DeviceWidth = 100;
    XCheckBoxSelect dialog(text::SelectZones);
    dialog.columns = {{text::ZoneColumn, ZoneWidth}, {text::Device, DeviceWidth}};
    std::vector<ZoneChoice> offered;
    for (const int device : ThermalCamerasOf(project)) {
        ThermoViewSettings image;
        if ((onlyDevice && device != *onlyDevice) || !CopyDeviceUpdateInfo(device, image))
            continue;
        for (int zone = 0; zone < std::ssize(image.zones); ++zone) {
            if (image.zones[static_cast<std::size_t>(zone)].kind != ZoneKind::Line)
                continue;
            dialog.rows.push_back({.texts = {Format("Z%d", zone + 1), GetDevice(device).name}});
            offered.push_back({device, zone});
        }
    }
    if (offered.size() == 1)
        return offered;
    std::vector<ZoneChoice> chosen;
    if (dialog.DoModal() != IdOk)
        return chosen;
    for (std::size_t row = 0; row < offered.size(); ++row) {
        if (dialog.rows[row].state)
            chosen.push_back(offered[row]);
    }
    return chosen;
}

} // namespace

TVProfileView::TVProfileView(WindowKind kind, ProfileSettings settings, const std::shared_ptr<CProject>& project)
    : XView(kind), m_keepAlive(project)
{
    SetProject(project);
    m_chart.settings = std::move(settings);
    m_chart.SetUp();
    for (const TVPWZoneInfo& line : m_chart.settings.zones) {
        m_cameras.push_back(line.deviceIndex < 0 ? std::nullopt : std::optional(GetDevice(line.deviceIndex).Id()));
    }
    DefineViewCommand(Configure, "Window configuration", NamedIcon("configure"));
    DefineViewCommand(Print, "Print...", LoadIcon(Icon::Print));
    const auto mayUse = [this] { return HasViewRight(); };
    Commands().Handle(
        Configure, [this] { RunBusy([this] { OnWindowConfiguration(); }); }, mayUse);
    Commands().Handle(
        Print, [this] { RunBusy([this] { OnPrint(); }); }, mayUse);
    Commands().Handle(Cmd::Help, [] { OpenManualAtTopic(text::ZoneConfigurationTopic.id); });
    Commands().optionsMenu = {
        {Configure, "Window configuration"}, {Print, "Print..."}, MenuItem::Separator(), {Cmd::Help, "&Help"}};
}

bool TVProfileView::HasViewRight() const
{
    return CheckUserRight(viewKind == WindowKind::ThermalProfile ? Right::OnlineWindows : Right::ImageWindow,
                          m_keepAlive.get());
}

void TVProfileView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    Connected<DockingBars>().HideForView();
    UpdateTitle();
    RefreshFromDevices();
}

void TVProfileView::UpdateTitle()
{
    std::vector<int> numbers;
    for (const TVPWZoneInfo& line : m_chart.settings.zones)
        numbers.push_back(line.zoneIndex);
    const QString zones = JoinIntList(numbers, TitleOffset);
    const QString name = m_keepAlive ? m_keepAlive->Name() + ": " : QString();
    ParentFrame()->setWindowTitle(Format("%s%s   %s", name, text::ZoneProfilesTitle, zones));
}

ThermalProfileSettings TVProfileView::CurrentSettings() const
{
    ThermalProfileSettings settings{.profile = m_chart.settings, .source = source};
    for (const TVPWZoneInfo& line : m_chart.settings.zones)
        settings.devices += line.deviceIndex >= 0 ? GetDevice(line.deviceIndex).name : QString();
    return settings;
}

std::optional<ViewSettings> TVProfileView::LayoutSettings() const
{
    return m_keepAlive ? std::optional<ViewSettings>({CurrentSettings()}) : std::nullopt;
}

void TVProfileView::Feed(const ThermalFrame& frame, const ThermoViewSettings& image)
{
    for (TVPWZoneInfo& line : m_chart.settings.zones) {
        if (line.deviceIndex < 0)
            FeedProfileFrame(line, frame, image);
    }
    update();
}

void TVProfileView::MoveLine(int zoneIndex, const ThermoViewSettings& image)
{
    for (TVPWZoneInfo& line : m_chart.settings.zones) {
        if (line.zoneIndex == zoneIndex && line.deviceIndex < 0)
            line.samples = MakeProfileLine(image, zoneIndex).samples;
    }
}

void TVProfileView::RefreshFromDevices()
{
    struct Camera {
        ThermoViewSettings image;
        ThermalFrame frame;
    };
    std::map<int, Camera> cameras;
    for (TVPWZoneInfo& line : m_chart.settings.zones) {
        if (line.deviceIndex < 0)
            continue;
        const auto [found, isNew] = cameras.try_emplace(line.deviceIndex);
        Camera& camera = found->second;
        if (isNew && CopyDeviceUpdateInfo(line.deviceIndex, camera.image) && camera.image.frameBuffer)
            camera.image.frameBuffer->CopyTo(camera.frame);
        FeedProfileFrame(line, camera.frame, camera.image);
    }
    update();
}

void TVProfileView::FindCameras()
{
    for (std::size_t index = 0; index < m_cameras.size(); ++index) {
        if (!m_cameras[index])
            continue;
        TVPWZoneInfo& line = m_chart.settings.zones[index];
        line.deviceIndex = FindDevice(m_cameras[index]->type, m_cameras[index]->specifier);
        ThermoViewSettings image;
        if (line.deviceIndex >= 0 && CopyDeviceUpdateInfo(line.deviceIndex, image))
            line.samples = MakeProfileLine(image, line.zoneIndex).samples;
    }
}

void TVProfileView::RunBusy(const std::function<void()>& work)
{
    const FrameHold hold(*ParentFrame());
    work();
    update();
}

void TVProfileView::OnWindowConfiguration()
{
    ProfileSettings edited = m_chart.settings;
    if (DialogTVPConfig(edited).DoModal() != IdOk)
        return;
    // The lines went on measuring meanwhile.
    for (std::size_t line = 0; line < std::min(edited.zones.size(), m_chart.settings.zones.size()); ++line)
        edited.zones[line].samples = m_chart.settings.zones[line].samples;
    m_chart.settings = std::move(edited);
    m_chart.SetUp();
}

void TVProfileView::OnPrint()
{
    if (!GetLayoutSelection(m_layout, {.singleFrameOnly = true}))
        return;
    ProfilePage page(m_chart, m_keepAlive.get(), static_cast<int>(viewKind));
    PrintDocument({.name = "ZELK ProfilePrint", .layout = m_layout.get()}, page, MakePrintScope(m_keepAlive.get()));
}

void TVProfileView::OnUpdate(Flags<ProjectViewHint> hints)
{
    using enum ProjectViewHint;
    if (hints.Has(RightsChanged))
        setEnabled(HasViewRight());
    if (hints.HasAny({TitleChanged, NewDataFile, MeasurementStarted}))
        UpdateTitle();
    if (hints.Has(MeasurementStarted))
        FindCameras();
    if (hints.Has(NewValues))
        RefreshFromDevices();
    update();
}

void TVProfileView::OnDraw(QPainter& painter)
{
    painter.fillRect(rect(), Qt::white);
    m_chart.Draw(painter, ToRect(rect()), m_keepAlive.get(), static_cast<int>(viewKind), false);
}

void TVProfileView::contextMenuEvent(QContextMenuEvent* event)
{
    if (!HasViewRight())
        return;
    RunBusy([&] {
        LoadTitledPopupMenu(Commands().optionsMenu, LoadResourceText(text::Options), &Commands())
            ->exec(event->globalPos());
    });
}

void TVProfileView::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (HasViewRight() && m_chart.plotRect.Contains({event->pos().x(), event->pos().y()}))
        RunBusy([this] { OnWindowConfiguration(); });
}

TVProfileView* OpenProfileWindow(const std::shared_ptr<CProject>& project, WindowKind kind, ProfileSettings settings,
                                 const std::optional<QRect>& placement)
{
    MDIFrame* frame = TheWindowRegistry().Open(
        {.kind = kind, .project = project, .placement = placement, .parameters = std::move(settings)});
    return frame ? dynamic_cast<TVProfileView*>(frame->View()) : nullptr;
}

ProfileSettings RestoreProfile(const ThermalProfileSettings& settings, const ThermoViewSettings* image)
{
    ProfileSettings profile = settings.profile;
    profile.zones.clear();
    for (qsizetype index = 0; index < std::ssize(settings.profile.zones); ++index) {
        TVPWZoneInfo line = settings.profile.zones[static_cast<std::size_t>(index)];
        ThermoViewSettings camera;
        const QString device = settings.devices.value(index);
        if (!device.isEmpty())
            line.deviceIndex = FindDeviceByName(device);
        const bool hasCamera = line.deviceIndex >= 0 && CopyDeviceUpdateInfo(line.deviceIndex, camera);
        const ThermoViewSettings* shown = hasCamera ? &camera : device.isEmpty() ? image : nullptr;
        if (!shown)
            continue;
        line.samples = MakeProfileLine(*shown, line.zoneIndex).samples;
        profile.xLast = std::max(profile.xLast, shown->width);
        profile.temperatureUnit = shown->temperatureUnit;
        if (!line.samples.empty())
            profile.zones.push_back(std::move(line));
    }
    return profile;
}

bool HasLineZones(const CProject& project)
{
    return std::ranges::any_of(ThermalCamerasOf(project), [](int device) {
        const ThermoViewSettings* image = GetDeviceSettingsRecord(device);
        return image && image->CountLineZones() > 0;
    });
}

void OpenZoneProfiles(CProject& project, std::optional<int> device)
{
    ProfileSettings profile{.scaling = ProfileScaling::Automatic};
    std::optional<float> low, high;
    for (const auto& [camera, zone] : SelectThermalZones(project, device)) {
        ThermoViewSettings image;
        if (!CopyDeviceUpdateInfo(camera, image))
            continue;
        low = std::min(low.value_or(image.scaleMin), image.scaleMin);
        high = std::max(high.value_or(image.scaleMax), image.scaleMax);
        profile.xLast = std::max(profile.xLast, image.width);
        profile.temperatureUnit = image.temperatureUnit;
        profile.zones.push_back(MakeProfileLine(image, zone));
        profile.zones.back().deviceIndex = camera;
    }
    if (profile.zones.empty())
        return;
    profile.scaleMin = low.value_or(0);
    profile.scaleMax = high.value_or(0);
    OpenProfileWindow(project.shared_from_this(), WindowKind::ThermalProfile, std::move(profile));
}

std::unique_ptr<MDIFrame> MakeProfileFrame(const WindowRequest& request)
{
    const auto* settings = std::any_cast<ProfileSettings>(&request.parameters);
    if (!settings)
        return nullptr;
    auto frame = std::make_unique<MDIFrame>();
    const bool isBatch = request.project && request.project->settings.origin == ProjectOrigin::BatchFile;
    frame->setWindowIcon(LoadIcon(isBatch ? Icon::Database : Icon::Trend));
    frame->SetView(std::make_unique<TVProfileView>(request.kind, *settings, request.project));
    return frame;
}
