#include "features/value_windows/ui/solo/solo_view.h"

#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/value_windows/ui/live/texts.h"
#include "features/value_windows/ui/solo/solo_dialog.h"
#include "features/value_windows/ui/solo/solo_tiles.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/shared_fonts.h"
#include "workbench/texts.h"

#include <QComboBox>
#include <QListView>
#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr int SelectorHeight = 23;
constexpr int SelectorFontHeight = 15;

} // namespace

SoloView::SoloView(CProject& project, const LiveWindowOptions<SoloViewSettings>* options)
    : LiveView(WindowKind::Solo, project, options ? options->headlines : WindowHeadlines(), text::SoloWindowTitle,
               text::SoloWindowTopic),
      m_channels(project, m_settings), m_selector(new QComboBox(this))
{
    if (options && options->settings.channel < project.channels.Count()) {
        m_settings = options->settings;
    } else {
        m_settings.channel = SoloViewSettings::EmptyTile;
        m_settings.locked = options && options->settings.locked;
    }
    SetControlId(*m_selector, IdSelector);
    m_selector->setModel(&m_channels);
    // Its size is given, and to measure the texts of thousands of channels takes long.
    m_selector->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    if (auto* const list = qobject_cast<QListView*>(m_selector->view()))
        list->setUniformItemSizes(true);
    m_selector->setFont(MakeFont("Tahoma", SelectorFontHeight, LogicalFont::BoldWeight));
    m_selector->setEnabled(!m_settings.locked);
    connect(m_selector, &QComboBox::activated, this, [this] {
        m_settings.tiles.front() = m_settings.channel = m_selector->currentData().toInt();
        update();
    });
    FitTiles();
    AddCommands();
}

void SoloView::AddCommands()
{
    Handle(
        Digital, [this] { m_settings.analog = false; }, [this] { return !m_settings.analog; });
    Handle(
        Analog, [this] { m_settings.analog = true; }, [this] { return m_settings.analog; });
    HandleLock(Lock, [this] {
        m_settings.locked = !m_settings.locked;
        m_selector->setEnabled(!m_settings.locked);
    });
    Handle(NewWindow, [this] { OpenAnother(); });
    Handle(Properties, [this] { EditProperties(); });
    HandleHeadlines(EditHeadlines);
    Commands().optionsMenu = {{Digital, "Digital"},          {Analog, "Analog"},
                              MenuItem::Separator(),         MenuItem::Popup("Set to size", AddSizeCommands()),
                              {Lock, "Lock window"},         {NewWindow, "New window"},
                              {Properties, "Properties..."}, {EditHeadlines, "Headlines..."},
                              MenuItem::Separator(),         {Cmd::Help, "&Help"}};
}

std::vector<MenuItem> SoloView::AddSizeCommands()
{
    constexpr int WidthStep = 100;
    std::vector<MenuItem> items;
    for (const int digitalHeight : {110, 150, 180, 220, 255, 290, 325, 360, 395, 430}) {
        const int number = static_cast<int>(items.size()) + 1;
        items.push_back({FirstSize + number - 1, QString::number(number)});
        Handle(items.back().id, [this, digitalHeight, width = (number + 1) * WidthStep] {
            ParentFrame()->showNormal();
            ParentFrame()->resize(width, m_settings.analog ? width : digitalHeight);
        });
    }
    return items;
}

void SoloView::FillSelector()
{
    m_channels.Update();
    m_selector->setCurrentIndex(std::max(m_channels.RowOf(m_settings.channel), 0));
    m_settings.channel = m_selector->currentData().toInt();
    m_selector->setVisible(HasOneTile());
}

/// New tiles go on after the last one's channel.
void SoloView::FitTiles()
{
    m_settings.grid = m_settings.grid.Bounded();
    FillSelector();
    std::vector<int>& tiles = m_settings.tiles;
    if (HasOneTile() || tiles.empty())
        tiles = {m_settings.channel};
    const int lastChannel = m_project.channels.Count() - 1;
    for (int& tile : tiles)
        tile = std::min(tile, lastChannel);
    while (std::ssize(tiles) < m_settings.grid.Count())
        tiles.push_back(std::min(tiles.back() + 1, lastChannel));
    tiles.resize(m_settings.grid.Count());
}

void SoloView::OnChannelsChanged()
{
    FitTiles();
}

void SoloView::OnUpdate(Flags<ProjectViewHint> hints)
{
    LiveView::OnUpdate(hints);
    // Nobody tells when a script has changed the tag that it shows.
    m_selector->update();
}

void SoloView::resizeEvent(QResizeEvent* /*event*/)
{
    m_selector->setGeometry(0, 0, width(), SelectorHeight);
}

QRect SoloView::TileRect(int index) const
{
    const CellGrid& grid = m_settings.grid;
    const QSize tile(width() / grid.columns, std::max((height() - m_tilesTop) / grid.lines, 1));
    return {QPoint(index % grid.columns * tile.width(), m_tilesTop + index / grid.columns * tile.height()), tile};
}

void SoloView::OnDraw(QPainter& painter)
{
    const auto lighten = [](int part) { return std::min(part + 20, 255); };
    const QColor top = DialogGradientTop();
    FillBackground(painter, {lighten(top.red()), lighten(top.green()), lighten(top.blue())});
    LiveView::OnDraw(painter);
}

void SoloView::DrawScan(QPainter& painter, const HistoryScans& scan)
{
    m_tilesTop = DrawInfoBar(painter, rect().adjusted(0, HasOneTile() ? SelectorHeight : 0, 0, 0)).top();
    for (int index = 0; index < std::ssize(m_settings.tiles); ++index) {
        const int position = m_settings.tiles[index];
        if (const Channel* channel = GetChannel(m_project, position + 1))
            DrawSoloTile(painter, TileRect(index), m_settings, m_project, *channel, scan.Value(0, position));
    }
}

void SoloView::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (IsBlocked() || HasOneTile() || event->button() != Qt::LeftButton)
        return;
    for (int index = 0; index < std::ssize(m_settings.tiles); ++index) {
        if (!TileRect(index).contains(event->position().toPoint()))
            continue;
        return RunBusy([&] {
            const QString title = LoadResourceText(text::GridSourceChannel);
            if (const Channel* channel = SelectChannels(m_project, title, {}, m_settings.tiles[index] + 1))
                m_settings.tiles[index] = channel->number - 1;
        });
    }
}

void SoloView::EditProperties()
{
    DialogSoloWindowSettings dialog(m_project, m_settings);
    if (dialog.DoModal() != IdOk)
        return;
    dialog.FollowChannels();
    m_settings = dialog.settings;
    if (dialog.chosenChannels) {
        m_settings.tiles = *dialog.chosenChannels;
        m_settings.tiles.resize(m_settings.grid.Count(), SoloViewSettings::EmptyTile);
        if (HasOneTile())
            m_settings.channel = m_settings.tiles.front();
    }
    FitTiles();
}

void SoloView::OpenAnother()
{
    constexpr QPoint Offset{30, 30};
    int highest = 0;
    for (const XView* view : FindViews(&m_project, WindowKind::Solo)) {
        if (const auto* solo = dynamic_cast<const SoloView*>(view); solo && !solo->ParentFrame()->IsClosed())
            highest = std::max(highest, solo->m_selector->currentIndex());
    }
    LiveWindowOptions<SoloViewSettings> options{m_settings, {}};
    options.settings.channel = m_selector->itemData(std::min(highest + 1, m_selector->count() - 1)).toInt();
    TheWindowRegistry().Open({WindowKind::Solo, Project(), ParentFrame()->geometry().translated(Offset), options});
}
