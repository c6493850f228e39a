#include "features/trend/ui/window/graph_controls.h"

#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/charts/screen_layout.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/ui/window/axis_button.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/paint/qt_geometry.h"
#include "workbench/groups/group_manager.h"

#include <QScopedValueRollback>
#include <QScrollBar>
#include <QVBoxLayout>

#include <algorithm>
#include <climits>

namespace {

constexpr int BarSize = GraphLayout::ScrollBarSize;
constexpr int AnalogPage = 10;
constexpr int BlockPage = 10;
constexpr int BlockBarRoom = 100;

void Hide(QWidget* control)
{
    if (control)
        control->hide();
}

} // namespace

GraphControls::GraphControls(GraphView& view) : m_view(view), m_state(view.State()) {}

bool GraphControls::IsShown(int screen) const
{
    return screen < m_state.screenCount && m_state.printPending == PrintPending::None;
}

void GraphControls::PlaceScreenControls()
{
    for (int screen = 0; screen < MaxGraphScreens; ++screen) {
        UpdateScreenScrollBar(screen);
        PlaceGroupTree(screen);
    }
}

void GraphControls::PlaceChartControls()
{
    UpdateTimeScrollBar();
    PlaceAxisControls();
    UpdateEnabled();
}

void GraphControls::UpdateEnabled()
{
    const bool free = !m_view.IsBlocked();
    for (QScrollBar* bar : m_view.findChildren<QScrollBar*>(Qt::FindDirectChildrenOnly))
        bar->setEnabled(free && (!m_longRead || bar->isSliderDown()));
    for (const ScreenControls& screen : m_screens) {
        for (const AxisControls& axis : screen.axes) {
            if (axis.spin)
                axis.spin->setEnabled(free);
        }
    }
}

void GraphControls::SetLongRead(bool longRead)
{
    if (std::exchange(m_longRead, longRead) == longRead)
        return;
    PlaceAxisControls();
    UpdateEnabled();
}

// Scroll bars

QScrollBar* GraphControls::MakeScrollBar(int id, Qt::Orientation orientation)
{
    auto* bar = new QScrollBar(orientation, &m_view);
    SetControlId(*bar, id);
    bar->setTracking(false); // A dragged thumb takes effect when it is released.
    bar->setContextMenuPolicy(Qt::PreventContextMenu);
    bar->setAttribute(Qt::WA_NoMousePropagation);
    bar->setCursor(Qt::ArrowCursor);
    return bar;
}

void GraphControls::UpdateScreenScrollBar(int index)
{
    GraphScreen& screen = m_state.screens[index];
    QScrollBar*& bar = m_screens[index].bar;
    if (m_state.updateFlags.Has(GraphUpdate::ResetScrollBars)) {
        screen.scrollPosition = GraphScreen::NeutralScroll;
        screen.firstDigitalLine = 0;
    }
    if (!m_state.controlsShown || !IsShown(index))
        return Hide(bar);
    if (!bar) {
        bar = MakeScrollBar(IdScreenBar + index, Qt::Vertical);
        QObject::connect(bar, &QScrollBar::actionTriggered, bar, [this, index] { OnScreenScroll(index); });
    }
    bar->setGeometry(screen.screenRect.left, screen.screenRect.top, BarSize, screen.screenRect.Height());
    bar->show();
    if (bar->isSliderDown())
        return;
    if (screen.IsDigital()) {
        SetScrollBarInfo(*bar, 0, CountDigitalChannels(m_state.project) - 1, screen.firstDigitalLine,
                         std::max(screen.visibleLines, 1));
        screen.firstDigitalLine = bar->value();
    } else {
        SetScrollBarInfo(*bar, 0, 2 * GraphScreen::NeutralScroll, screen.scrollPosition, AnalogPage);
    }
}

void GraphControls::OnScreenScroll(int index)
{
    GraphScreen& screen = m_state.screens[index];
    int& position = screen.IsDigital() ? screen.firstDigitalLine : screen.scrollPosition;
    const int wanted = m_screens[index].bar->sliderPosition();
    m_view.RedrawIf(std::exchange(position, wanted) != wanted);
}

void GraphControls::ScrollScreens(bool up)
{
    for (const ScreenControls& screen : m_screens) {
        if (screen.bar && !screen.bar->isHidden() && screen.bar->isEnabled())
            screen.bar->triggerAction(up ? QScrollBar::SliderSingleStepSub : QScrollBar::SliderSingleStepAdd);
    }
}

void GraphControls::UpdateTimeScrollBar()
{
    const bool wanted = !m_state.online || m_state.IsProfile() || m_state.showHistory;
    Hide(m_blockBar && !m_state.IsProfile() ? m_blockBar : nullptr);
    if (!wanted || !m_state.controlsShown || !IsShown(0))
        return Hide(m_timeBar);
    if (!m_timeBar) {
        m_timeBar = MakeScrollBar(IdTimeBar, Qt::Horizontal);
        QObject::connect(m_timeBar, &QScrollBar::actionTriggered, m_timeBar,
                         [this](int action) { OnTimeScroll(action); });
    }
    const bool withBlocks = m_state.IsProfile() && !m_state.online;
    const int top = m_view.height() - BarSize;
    const int width = m_state.screens.front().screenRect.right - (withBlocks ? BlockBarRoom : 0);
    m_timeBar->setGeometry(0, top, width, BarSize);
    m_timeBar->show();
    if (const TimeScrollInfo info = GetTimeScrollInfo(m_state); !m_timeBar->isSliderDown())
        SetScrollBarInfo(*m_timeBar, 0, info.maximum, info.position, info.page);
    if (withBlocks)
        UpdateBlockScrollBar(width + 1, top);
}

void GraphControls::UpdateBlockScrollBar(int left, int top)
{
    if (!m_blockBar) {
        m_blockBar = MakeScrollBar(IdBlockBar, Qt::Horizontal);
        m_blockBar->setPageStep(BlockPage);
        QObject::connect(m_blockBar, &QScrollBar::actionTriggered, m_blockBar, [this] {
            m_state.profileBlock = m_blockBar->sliderPosition();
            m_view.RedrawScreens();
        });
    }
    m_blockBar->setGeometry(left, top, BlockBarRoom - 1, BarSize);
    m_blockBar->setMaximum(static_cast<int>(std::clamp<std::int64_t>(m_state.fileBlocks - 1, 0, INT_MAX)));
    if (!m_blockBar->isSliderDown())
        m_blockBar->setValue(static_cast<int>(m_state.profileBlock));
    m_blockBar->show();
}

void GraphControls::OnTimeScroll(int action)
{
    const bool byLine = action == QScrollBar::SliderSingleStepAdd || action == QScrollBar::SliderSingleStepSub;
    m_view.RedrawIf(byLine ? ScrollDivisions(m_state, action == QScrollBar::SliderSingleStepAdd ? 1 : -1)
                           : ScrollToPosition(m_state, m_timeBar->sliderPosition()));
    m_timeBar->setSliderPosition(GetTimeScrollInfo(m_state).position);
}

// Value axes

void GraphControls::PlaceAxisControls()
{
    for (int index = 0; index < MaxGraphScreens; ++index) {
        const GraphScreen& screen = m_state.screens[index];
        const bool hasControls = m_state.controlsShown && IsShown(index) && !m_longRead && !screen.IsDigital() &&
                                 !screen.chart.curves.empty();
        for (int slot = 0; slot < MaxValueAxes; ++slot) {
            AxisControls& axis = m_screens[index].axes[slot];
            if (!hasControls || slot >= screen.chart.layout.axesShown) {
                Hide(axis.spin);
                Hide(axis.button);
                continue;
            }
            if (!axis.spin)
                axis = MakeAxisControls(index, slot);
            axis.spin->setGeometry(ToQRect(GetAxisSpinRect(m_state, index, slot)));
            axis.button->setGeometry(ToQRect(GetAxisButtonRect(m_state, index, slot)));
            axis.spin->show();
            axis.button->show();
        }
    }
}

GraphControls::AxisControls GraphControls::MakeAxisControls(int screen, int slot)
{
    const AxisControls axis{new QWidget(&m_view), new AxisButton(AxisButton::Sign::List, &m_view)};
    SetControlId(*axis.spin, IdAxisSpin + screen * MaxValueAxes + slot);
    SetControlId(*axis.button, IdAxisButton + screen * MaxValueAxes + slot);
    QObject::connect(axis.button, &QAbstractButton::clicked, axis.button,
                     [=, this] { m_view.RunBusy([=, this] { OnAxisButton(screen, slot); }); });

    auto* column = new QVBoxLayout(axis.spin);
    column->setContentsMargins({});
    column->setSpacing(0);
    for (const bool forward : {true, false}) {
        auto* arrow = new AxisButton(forward ? AxisButton::Sign::Up : AxisButton::Sign::Down, axis.spin);
        column->addWidget(arrow);
        QObject::connect(arrow, &QAbstractButton::clicked, arrow, [=, this] {
            if (CycleAxisSlot(m_state, screen, slot, forward))
                m_view.RedrawAxisSlots(screen);
        });
    }
    return axis;
}

void GraphControls::OnAxisButton(int screen, int slot)
{
    const Channel* channel = SelectChannels(m_state.project, {}, ShownChannels(m_state, screen), 1);
    if (channel && SetAxisSlot(m_state, screen, slot, channel->number))
        m_view.RedrawAxisSlots(screen);
}

// Group trees

void GraphControls::PlaceGroupTree(int index)
{
    const GraphScreen& screen = m_state.screens[index];
    GroupManager*& tree = m_screens[index].tree;
    const Flags<GraphUpdate> changes = m_state.updateFlags;
    if (tree && changes.HasAny({GraphUpdate::Channels, GraphUpdate::RefillGroups}) &&
        !changes.Has(GraphUpdate::KeepGroups))
        RefillGroupTree(index);
    if (!tree && index < m_state.screenCount && HasChannelGroups(m_state.project))
        CreateGroupTree(index);
    if (!tree || !IsShown(index) || !m_state.groupManagerShown || screen.IsDigital())
        return Hide(tree);
    tree->setGeometry(m_view.width() - screen.treePanelWidth, screen.screenRect.top, screen.treePanelWidth,
                      screen.screenRect.Height());
    tree->show();
}

void GraphControls::CreateGroupTree(int screen)
{
    auto* tree = m_screens[screen].tree = new GroupManager(m_state.project, GroupTreeKind::Selecting, &m_view);
    SetControlId(*tree, IdGroupTree);
    tree->setAttribute(Qt::WA_NoMousePropagation);
    tree->setCursor(Qt::ArrowCursor);
    tree->Fill();
    if (m_state.windowKind == GraphWindowKind::AlarmGraph) {
        // The state's list would go before whatever the user ticks.
        m_state.channelList.clear();
        tree->CheckChannels(BitsToIntList(AlarmChannels(m_state.project), m_state.channelCount));
    } else if (m_state.openSettings && screen < m_state.openSettings->screenCount) {
        const GraphScreenSettings& saved = m_state.openSettings->screens[screen];
        tree->SelectItemByPath(saved.groupPath);
        if (!saved.channels.empty())
            tree->CheckChannels(saved.channels);
    }
    TakeGroupSelection(screen);
    tree->onSelectionChanged = [this, screen] { OnGroupSelectionChanged(screen); };
}

/// The user's choice stays with its channels.
void GraphControls::RefillGroupTree(int screen)
{
    const QScopedValueRollback refilling(m_refilling, true);
    GroupManager& tree = *m_screens[screen].tree;
    const QString path = tree.GetSelectedItemPath();
    const bool hadChoice = std::ranges::any_of(tree.Selection(), [](std::uint8_t bits) { return bits != 0; });
    std::vector<int> chosen = tree.GetSelectedChannels(true);
    tree.Fill();
    // It was all of them, or none of those is left.
    if (hadChoice && chosen.empty())
        chosen = tree.GetSelectedChannels();
    tree.SelectItemByPath(path);
    tree.CheckChannels(chosen);
    TakeGroupSelection(screen);
}

void GraphControls::TakeGroupSelection(int screen)
{
    m_state.screens[screen].groupSelection = m_screens[screen].tree->Selection();
    m_state.screens[screen].groupPath = m_screens[screen].tree->GetSelectedItemPath();
}

void GraphControls::OnGroupSelectionChanged(int screen)
{
    if (m_refilling)
        return;
    TakeGroupSelection(screen);
    if (m_state.IsProfile())
        ClearXRanges(m_state);
    BuildVisibleAxes(m_state, screen);
    m_view.RedrawScreens();
}
