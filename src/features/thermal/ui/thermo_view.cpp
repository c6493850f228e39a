#include "features/thermal/ui/thermo_view.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/windows/window_channels.h"
#include "engine/settings/users/user_access.h"
#include "features/thermal/texts.h"
#include "features/thermal/ui/profile_view.h"
#include "features/thermal/ui/thermal_dialogs.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/printing/print_document.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/main/docking_bars.h"

#include <QBoxLayout>
#include <QContextMenuEvent>

namespace {

constexpr float MostZoom = 3;

Right RightFor(WindowKind kind)
{
    switch (kind) {
    case WindowKind::ThermalDevice:
        return Right::HandleDevices;
    case WindowKind::ThermalReplay:
        return Right::ImageWindow;
    default:
        return Right::OnlineWindows;
    }
}

/// The image fills one output area.
class ThermalPage : public PageContent {
public:
    explicit ThermalPage(ThermoImageRenderer renderer) : m_renderer(std::move(renderer))
    {
        m_renderer.frozen = true;
        m_renderer.overlayTexts = ReadOverlayCommands(m_renderer.record, true);
    }

    int Paginate(QPainter&, const OutputArea&, const OutputArea&) override { return 1; }

    bool PrintPage(QPainter& painter, const OutputArea& area, int /*page*/) override
    {
        m_renderer.Draw(painter, ToRect(ScaleToArea(painter, area, ThermoImageRenderer::PageDotsPerInch)),
                        ThermalOutput::Page);
        return true;
    }

    bool NumbersPlainPages() const override { return false; }

private:
    ThermoImageRenderer m_renderer;
};

/// The lines of the image that the user wants to see as profiles. A single one is taken without a question.
std::vector<int> ChooseLineZones(const ThermoViewSettings& record)
{
    constexpr int ZoneWidth = 50;
    XCheckBoxSelect dialog(text::SelectZones);
    dialog.columns = {{text::ZoneColumn, ZoneWidth}};
    for (int zone = 0; zone < std::ssize(record.zones); ++zone) {
        if (record.zones[static_cast<std::size_t>(zone)].kind == ZoneKind::Line)
            dialog.rows.push_back({.texts = {Format("Z%d", zone + 1)}, .value = zone});
    }
    if (dialog.rows.size() == 1)
        return {dialog.rows.front().value};
    std::vector<int> chosen;
    if (dialog.rows.empty() || dialog.DoModal() != IdOk)
        return chosen;
    for (const CheckBoxSelectInfo& row : dialog.rows) {
        if (row.state)
            chosen.push_back(row.value);
    }
    return chosen;
}

} // namespace

ThermoView::ThermoView(WindowKind kind, ThermoViewSettings settings, const std::shared_ptr<CProject>& project)
    : XView(kind), m_keepAlive(project), m_canvas(new ImageCanvas(std::move(settings), m_headlines.infoBar)),
      m_area(new QScrollArea)
{
    constexpr int TipMilliseconds = 100;
    SetProject(project);
    if (project)
        m_channelIds = ChannelIds(*project);
    m_canvas->project = project.get();
    m_canvas->onDrawn = [this] { FeedProfiles(); };
    m_canvas->onScaleDoubleClicked = [this] {
        if (!IsLocked())
            RunBusy([this] { EditDisplaySettings(); });
    };
    m_area->setFrameShape(QFrame::NoFrame);
    m_area->setWidget(m_canvas);
    m_area->setWidgetResizable(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(m_area, 1);
    AddCommands();
    m_tipTimer.callOnTimeout([this] {
        if (StandsStill() && HasViewRight())
            m_canvas->UpdatePixelTip();
        const std::optional<OverlayCommands>& texts = m_canvas->renderer.overlayTexts;
        if (texts && texts->refreshSeconds > 0 && m_overlayAge.hasExpired(qint64{1000} * texts->refreshSeconds))
            ReadOverlayTexts();
    });
    m_tipTimer.start(TipMilliseconds);
}

void ThermoView::AddCommands()
{
    const auto zoomBy = [this](float step) {
        return [this, step] {
            m_canvas->renderer.zoom += step;
            UpdateExtent();
        };
    };
    const auto mayZoom = [this] {
        return Record().hasRows && !Record().displayFlags.Has(ThermalDisplayFlag::FitToWindow);
    };
    const auto toggle = [this](ThermalDisplayFlag flag) {
        return [this, flag] {
            Record().displayFlags.Assign(flag, !Record().displayFlags.Has(flag));
            UpdateExtent();
        };
    };
    const auto isOn = [this](ThermalDisplayFlag flag) { return Record().displayFlags.Has(flag); };
    Handle(Zoom, zoomBy(1), [=, this] { return mayZoom() && m_canvas->renderer.zoom < MostZoom; });
    Handle(Unzoom, zoomBy(-1), [=, this] { return mayZoom() && m_canvas->renderer.zoom > 1; });
    Handle(FitToScreen, toggle(ThermalDisplayFlag::FitToWindow),
           [=, this] { return CommandState(Record().hasRows, isOn(ThermalDisplayFlag::FitToWindow)); });
    Handle(ShowZones, toggle(ThermalDisplayFlag::ShowZones),
           [=, this] { return CommandState(!Record().zones.empty(), isOn(ThermalDisplayFlag::ShowZones)); });
    Handle(Configure, [this] { EditDisplaySettings(); });
    Handle(EditHeadlines, [this] { EditTitleAndBar(); });
    Handle(Print, [this] { OnPrint(); });
    Handle(Cmd::Help, [this] {
        if (viewKind == WindowKind::ThermalDevice)
            OpenManualAtTopic(text::ZoneConfigurationTopic.id);
    });
    Commands().Handle(
        ShowProfiles, [this] { RunBusy([this] { OpenProfiles(); }); },
        [this] { return Record().CountLineZones() > 0; });
    Commands().Handle(
        LockWindow, [this] { m_locked = !m_locked; }, [this] { return CommandState(HasViewRight(), m_locked); });
}

void ThermoView::Handle(CommandId id, std::function<void()> handler, std::function<CommandState()> rule)
{
    Commands().Handle(
        id, [this, handler = std::move(handler)] { RunBusy(handler); },
        [this, rule = std::move(rule)] {
            CommandState state = rule ? rule() : CommandState(true);
            state.enabled = state.enabled && !IsLocked();
            return state;
        });
}

void ThermoView::RunBusy(const std::function<void()>& work)
{
    const FrameHold hold(*ParentFrame());
    work();
    m_canvas->update();
}

void ThermoView::SetContent(QWidget* content)
{
    auto* box = static_cast<QVBoxLayout*>(layout());
    if (content->isAncestorOf(m_area))
        box->addWidget(content, 1);
    else
        box->addWidget(content);
}

bool ThermoView::HasViewRight() const
{
    return CheckUserRight(RightFor(viewKind), Project().get());
}

void ThermoView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    if (m_keepAlive && m_keepAlive->IsRemoteView())
        Connected<RemoteClient>().EnsureRemoteProjectSurveillance(*m_keepAlive);
    Connected<DockingBars>().HideForView();
    ReadOverlayTexts();
    UpdateTitle();
    ApplySettings();
}

void ThermoView::ReadOverlayTexts()
{
    m_canvas->renderer.overlayTexts = ReadOverlayCommands(Record(), false);
    m_overlayAge.start();
    m_canvas->update();
}

void ThermoView::UpdateTitle()
{
    FrameTitle title = StandardTitle();
    title.titleTemplate = m_headlines.title;
    ParentFrame()->setWindowTitle(FormatFrameTitle(m_keepAlive.get(), title));
    Connected<FrameHost>().OnUpdateFrameTitle();
}

void ThermoView::ApplySettings()
{
    m_canvas->ApplySettings();
    UpdateExtent();
}

void ThermoView::UpdateExtent()
{
    const bool fitted = Record().displayFlags.Has(ThermalDisplayFlag::FitToWindow) || !Record().hasRows;
    m_canvas->setMinimumSize(fitted ? QSize(0, 0) : m_canvas->renderer.RequiredSize());
    m_canvas->update();
}

ThermalWindowSettings ThermoView::CurrentSettings() const
{
    const ThermoViewSettings& record = Record();
    // The file of the only camera, and one that holds the images of several, do not tell whose window it is.
    const QString file = GetFileNameOfPath(record.sourcePath);
    return {.source = GetFileBaseName(file).endsWith(record.deviceName) ? file : record.deviceName,
            .locked = m_locked,
            .zoom = m_canvas->renderer.zoom,
            .scaleMin = record.scaleMin,
            .scaleMax = record.scaleMax,
            .displayFlags = record.displayFlags,
            .paletteIndex = record.paletteIndex,
            .averagePlus = record.averagePlus,
            .averageMinus = record.averageMinus,
            .identity = m_identity};
}

std::optional<ViewSettings> ThermoView::LayoutSettings() const
{
    if (viewKind != WindowKind::Thermal && viewKind != WindowKind::ThermalReplay)
        return std::nullopt;
    return ViewSettings{CurrentSettings(), m_headlines};
}

void ThermoView::Restore(const ThermalWindowSettings& settings, const WindowHeadlines& headlines)
{
    ThermoViewSettings& record = Record();
    m_headlines = headlines;
    m_locked = settings.locked;
    m_identity = settings.identity.isNull() ? m_identity : settings.identity;
    m_canvas->renderer.zoom = std::clamp(settings.zoom, 1.0f, MostZoom);
    record.scaleMin = settings.scaleMin;
    record.scaleMax = settings.scaleMax;
    record.displayFlags = settings.displayFlags;
    record.paletteIndex = settings.paletteIndex;
    record.averagePlus = settings.averagePlus;
    record.averageMinus = settings.averageMinus;
}

void ThermoView::EditDisplaySettings()
{
    if (DialogTVSettings(Record()).DoModal() == IdOk)
        ApplySettings();
}

void ThermoView::EditTitleAndBar()
{
    GraphInfoBar& bar = m_headlines.infoBar;
    DialogWindowSettings dialog;
    dialog.titleBarText = m_headlines.title;
    dialog.infoBarText = bar.text;
    dialog.headFont = bar.font;
    dialog.textColor = bar.textColor;
    dialog.backgroundColor = bar.backColor;
    if (dialog.DoModal() != IdOk)
        return;
    m_headlines.title = dialog.titleBarText;
    bar = {dialog.infoBarText, dialog.headFont, dialog.textColor, dialog.backgroundColor};
    UpdateTitle();
}

void ThermoView::OnPrint()
{
    if (!GetLayoutSelection(m_layout, {.singleFrameOnly = true}))
        return;
    ThermalPage page(m_canvas->renderer);
    PrintDocument({.name = "ZELK Thermoprint", .layout = m_layout.get()}, page, MakePrintScope(m_keepAlive.get()));
}

void ThermoView::OpenProfiles()
{
    const std::vector<int> zones = ChooseLineZones(Record());
    if (zones.empty())
        return;
    ProfileSettings profile{.scaleMin = std::trunc(Record().scaleMin),
                            .scaleMax = std::trunc(Record().scaleMax),
                            .scaling = ProfileScaling::Automatic,
                            .xLast = Record().width,
                            .temperatureUnit = Record().temperatureUnit};
    for (const int zone : zones)
        profile.zones.push_back(MakeProfileLine(Record(), zone));
    if (TVProfileView* view = OpenProfileWindow(m_keepAlive, WindowKind::ThermalWindowProfile, std::move(profile)))
        Link(*view);
}

void ThermoView::Link(TVProfileView& profile)
{
    profile.source = m_identity;
    m_profiles.emplace_back(&profile);
    FeedProfiles();
}

bool ThermoView::HasProfiles() const
{
    return std::ranges::any_of(m_profiles, [](const auto& profile) { return profile && !profile->IsClosed(); });
}

void ThermoView::MoveProfileLine(int zone)
{
    for (const QPointer<TVProfileView>& profile : m_profiles) {
        if (profile)
            profile->MoveLine(zone, Record());
    }
}

void ThermoView::FeedProfiles()
{
    std::erase_if(m_profiles, [](const auto& profile) { return !profile || profile->IsClosed(); });
    for (const QPointer<TVProfileView>& profile : m_profiles)
        profile->Feed(ShownFrame(), Record());
}

void ThermoView::Shutdown()
{
    m_tipTimer.stop();
    for (const QPointer<TVProfileView>& profile : std::exchange(m_profiles, {})) {
        if (profile && !profile->IsClosed())
            profile->ParentFrame()->ForceClose();
    }
}

void ThermoView::OnUpdate(Flags<ProjectViewHint> hints)
{
    using enum ProjectViewHint;
    if (hints.Has(RightsChanged))
        setEnabled(HasViewRight());
    if (m_keepAlive && hints.HasAny({DataChanged, SettingsChanged})) {
        if (const auto renumbering = FollowChannels(m_channelIds, *m_keepAlive))
            RenumberChannels(m_headlines, *renumbering);
        m_channelIds = ChannelIds(*m_keepAlive);
    }
    if (hints.HasAny({TitleChanged, NewDataFile, MeasurementStarted}))
        UpdateTitle();
    m_canvas->update();
}

void ThermoView::contextMenuEvent(QContextMenuEvent* event)
{
    if (!HasViewRight())
        return;
    RunBusy([&] {
        LoadTitledPopupMenu(Commands().optionsMenu, LoadResourceText(text::Options), &Commands())
            ->exec(event->globalPos());
    });
}

ThermoFrame::ThermoFrame(std::unique_ptr<ThermoView> view, int controlsHeight, int leastWidth, QWidget* toolBar)
    : m_thermo(*view)
{
    constexpr int LeastImageHeight = 200, ImageSides = 180, AreaMargin = 10;
    constexpr QSize LeastSize(200, 250), Borders(12, 30);
    const bool isBatch = view->Project() && view->Project()->settings.origin == ProjectOrigin::BatchFile;
    setWindowIcon(LoadIcon(isBatch ? Icon::Database : Icon::Image));
    const ThermoViewSettings& record = view->Record();
    if (record.height > 1) {
        const QSize area = TheMDIClient() ? TheMDIClient()->viewport()->size() : QSize(1000, 700);
        const QSize wanted(std::max(leastWidth, record.width + ImageSides),
                           std::max(record.height, LeastImageHeight) + controlsHeight);
        resize((wanted.boundedTo(area - QSize(0, AreaMargin)).expandedTo(LeastSize) + Borders).boundedTo(area));
    }
    if (toolBar)
        AddBar(toolBar);
    SetView(std::move(view));
}

Flags<FrameLock> ThermoFrame::Locks() const
{
    return m_thermo.IsLocked() ? Flags{FrameLock::Move, FrameLock::Resize} : Flags<FrameLock>();
}

void ThermoFrame::closeEvent(QCloseEvent* event)
{
    const bool wasClosed = IsClosed();
    MDIFrame::closeEvent(event);
    if (event->isAccepted() && !wasClosed)
        m_thermo.Shutdown();
}

void DefineThermalCommands()
{
    using enum ThermoView::Command;
    const auto define = [](CommandId id, const char* caption, const char* icon) {
        DefineViewCommand(id, caption, NamedIcon(icon));
    };
    define(Zoom, "Zoom", "zoom-in");
    define(Unzoom, "Unzoom", "zoom-out");
    define(FitToScreen, "Fit to screen", "zoom-fit-best");
    define(PauseImage, "Pause/Continue image update", "media-playback-pause");
    define(ShowProfiles, "Profile window", "office-chart-line");
    define(Configure, "Window configuration", "configure");
    define(EditHeadlines, "Headlines...", "format-text-bold");
    define(LockWindow, "Lock window", "object-locked");
    define(SetAverage, "Set new average value", "office-chart-area");
    define(GotoTime, "Goto time scan", "go-jump");
    define(Print, "&Print", "document-print");
    define(AddRectangle, "Add rectangle zone", "draw-rectangle");
    define(AddLine, "Add line zone", "draw-line");
    define(DeleteZone, "Delete item", "edit-delete");
    define(DuplicateZone, "Duplicate zone", "edit-copy");
    define(ShowZones, "Show/hide zones", "view-visible");
    define(UseScaledValues, "Use scaled values", "measure");
    define(FocusNearer, "Focus nearer", "go-previous");
    define(FocusFarther, "Focus farer", "go-next");
    define(AutoFocus, "Auto focus", "crosshairs");

    if (!IsConnected<FrameHost>())
        return;
    const auto addBar = [](const char* name, const QList<WindowKind>& kinds, std::initializer_list<CommandId> ids) {
        auto* bar = new XToolBar(LoadResourceText(text::ImageWindow));
        bar->setObjectName(name);
        for (const CommandId id : ids)
            bar->addAction(TheCommandRegistry().CreateAlias(id, {}, bar));
        Connected<FrameHost>().AddViewToolBar(bar, kinds);
    };
    addBar("ThermoToolbar", {WindowKind::Thermal, WindowKind::ThermalAlarm},
           {Zoom, Unzoom, FitToScreen, ShowZones, PauseImage, ShowProfiles, Configure, Print});
    addBar("ThermoToolbar2", {WindowKind::ThermalReplay},
           {Zoom, Unzoom, FitToScreen, ShowZones, ShowProfiles, GotoTime, Configure, Print});
}
