#include "features/value_windows/ui/numeric/num_view.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/log/step_trace.h"
#include "common/system/gui_call.h"
#include "common/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/texts.h"
#include "engine/settings/users/user_access.h"
#include "features/value_windows/ui/numeric/texts.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/fonts.h"
#include "workbench/groups/group_manager.h"
#include "workbench/texts.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>

namespace {

constexpr int TreeMargin = 25;
constexpr int RowsPerWheelNotch = 4;
constexpr std::int64_t MostScrollUnits = 2'000'000'000;
constexpr std::chrono::seconds AutoFileCheckInterval{5};

QString CurrentDataFile(const CProject& project)
{
    const std::scoped_lock lock(AutoFileListLock());
    const QString& selected = project.autoFiles.selected.path;
    return project.settings.autoFile.IsOn() && FileExists(selected) ? selected : project.files.dataFile.Get();
}

NumSource SourceOf(const CProject& project, const NumViewSettings& settings)
{
    if (settings.mode == NumViewMode::ReferenceFile)
        return {.file = GetDerivedFileName(project), .isReferenceFile = true};
    if (settings.range && project.settings.autoFile.IsOn())
        return {.range = settings.range};
    return {.file = CurrentDataFile(project)};
}

/// Where an action of a scroll bar leads; the caller keeps it within the range.
std::int64_t ScrollTarget(int action, std::int64_t now, int page, std::int64_t end, std::int64_t thumb)
{
    switch (action) {
    case QScrollBar::SliderSingleStepAdd:
        return now + 1;
    case QScrollBar::SliderSingleStepSub:
        return now - 1;
    case QScrollBar::SliderPageStepAdd:
        return now + page;
    case QScrollBar::SliderPageStepSub:
        return now - page;
    case QScrollBar::SliderToMinimum:
        return 0;
    case QScrollBar::SliderToMaximum:
        return end;
    default:
        return thumb;
    }
}

std::optional<int> RowActionOf(int key)
{
    switch (key) {
    case Qt::Key_Up:
        return QScrollBar::SliderSingleStepSub;
    case Qt::Key_Down:
        return QScrollBar::SliderSingleStepAdd;
    case Qt::Key_PageUp:
        return QScrollBar::SliderPageStepSub;
    case Qt::Key_PageDown:
        return QScrollBar::SliderPageStepAdd;
    case Qt::Key_Home:
        return QScrollBar::SliderToMinimum;
    case Qt::Key_End:
        return QScrollBar::SliderToMaximum;
    default:
        return std::nullopt;
    }
}

int ColumnActionOf(bool right, Qt::KeyboardModifiers modifiers)
{
    if (modifiers.testFlag(Qt::ShiftModifier))
        return right ? QScrollBar::SliderToMaximum : QScrollBar::SliderToMinimum;
    if (modifiers.testFlag(Qt::ControlModifier))
        return right ? QScrollBar::SliderPageStepAdd : QScrollBar::SliderPageStepSub;
    return right ? QScrollBar::SliderSingleStepAdd : QScrollBar::SliderSingleStepSub;
}

} // namespace

NumView::NumView(CProject& project, const NumViewSettings& settings)
    : XView(WindowKind::Numeric), m_project(project), m_keepAlive(project.shared_from_this()),
      m_table(project, SourceOf(project, settings), settings.look), m_autoFiles(project),
      m_rowBar(new QScrollBar(Qt::Vertical, this)), m_columnBar(new QScrollBar(Qt::Horizontal, this)),
      m_groupsShown(settings.groupManagerShown),
      m_browsing(project.settings.autoFile.IsOn() && settings.mode == NumViewMode::DataFile && !settings.range)
{
    SetProject(m_keepAlive);
    m_table.look.relativeTime |= HasRelativeTimeBase();
    if (settings.jumpTime)
        m_firstRow = m_table.records.FindRecord(*settings.jumpTime);
    // A page may need a long run of formulas, so the thumb counts only where it is let go.
    m_rowBar->setTracking(false);
    connect(m_rowBar, &QScrollBar::actionTriggered, this, &NumView::ScrollRows);
    connect(m_columnBar, &QScrollBar::actionTriggered, this, &NumView::ScrollColumns);
    BuildGroupTree(settings);
    RebuildChannelList();
    AddCommands();
}

void NumView::OnInitialUpdate()
{
    TraceStep("NV1");
    XView::OnInitialUpdate();
    UpdateTitle();
    if (!m_browsing)
        return;
    m_autoFiles.RefreshAutoFileList();
    auto* timer = new QTimer(this);
    timer->callOnTimeout(this, [this] { m_autoFiles.RefreshAutoFileList(); });
    timer->start(AutoFileCheckInterval);
}

NumViewSettings NumView::CurrentSettings() const
{
    return {.look = m_table.look,
            .groupManagerShown = m_groupsShown,
            .groupPath = m_tree ? m_tree->GetChosenItemPath() : QString(),
            .groupSelection = m_tree ? m_tree->GetSelectedChannels(true) : std::vector<int>(),
            .groupSelectionValid = true};
}

bool NumView::HasViewRight() const
{
    return CheckUserRight(Right::NumericDisplay, &m_project);
}

void NumView::UpdateTitle()
{
    const NumSource& source = m_table.records.Source();
    FrameTitle title{.windowKind = source.isReferenceFile ? text::ReferenceMeasurementsTitle : text::OfflineDataTitle};
    if (m_project.settings.autoFile.IsOn())
        title.extra = GetFileTitleAfterTilde(source.file, true);
    ParentFrame()->setWindowTitle(FormatFrameTitle(&m_project, title));
    Connected<FrameHost>().OnUpdateFrameTitle();
}

void NumView::BuildGroupTree(const NumViewSettings& choice)
{
    if (m_tree)
        m_tree->onSelectionChanged = {};
    if (!HasChannelGroups(m_project)) {
        m_groupsShown = false;
        if (m_tree)
            std::exchange(m_tree, nullptr)->deleteLater();
        return;
    }
    if (!m_tree) {
        m_tree = new GroupManager(m_project, GroupTreeKind::Selecting, this);
        SetControlId(*m_tree, IdGroupTree);
    }
    m_tree->FillWithChoice(choice.groupPath, choice.groupSelectionValid ? choice.groupSelection : std::vector<int>());
    m_tree->onSelectionChanged = [this] {
        RebuildChannelList();
        Redraw();
        setFocus();
    };
}

void NumView::RebuildChannelList()
{
    m_channels = m_table.ShownChannels(m_tree ? m_tree->Selection() : BitBuffer());
    m_firstColumn = 0;
}

void NumView::OnUpdate(Flags<ProjectViewHint> hints)
{
    using enum ProjectViewHint;
    if (hints.Has(RightsChanged))
        setEnabled(HasViewRight());
    if (hints.HasAny({DataChanged, SettingsChanged})) {
        BuildGroupTree(CurrentSettings());
        RebuildChannelList();
        m_firstRow = 0;
    }
    if (hints.HasAny({DataChanged, SettingsChanged, RecordedDataChanged})) {
        ++m_dataChanges;
        m_selector.Clear();
        m_table.records.Update();
        Redraw();
    }
    update();
}

QRect NumView::TableArea() const
{
    const int tree = m_groupsShown ? m_project.settings.groupManager.variableWidth + TreeMargin : 0;
    return rect().adjusted(0, 0, -tree - m_rowBar->sizeHint().width(), -m_columnBar->sizeHint().height());
}

NumCells NumView::Cells() const
{
    return m_table.MeasureCells(QFontMetrics(MakeFont(m_table.look.font), this), TableArea().size());
}

void NumView::PlaceControls()
{
    const QRect table = TableArea();
    const int barWidth = m_rowBar->sizeHint().width();
    m_rowBar->setGeometry(table.width(), 0, barWidth, table.height());
    m_columnBar->setGeometry(0, table.height(), table.width(), height() - table.height());
    if (m_tree) {
        m_tree->setGeometry(rect().adjusted(table.width() + barWidth, 0, 0, 0));
        m_tree->setVisible(m_groupsShown);
    }
}

std::int64_t NumView::ScrollScale(std::int64_t recordCount)
{
    std::int64_t scale = 1;
    while (recordCount / scale > MostScrollUnits)
        scale *= 2;
    return scale;
}

void NumView::UpdateScrollBars(const NumCells& cells)
{
    const std::int64_t count = m_table.records.Count();
    const std::int64_t scale = ScrollScale(count);
    // The blank row that this leaves shows that the data end there.
    if (m_firstRow > count - cells.rows)
        m_firstRow = std::max<std::int64_t>(count - cells.rows + 1, 0);
    m_rowBar->setRange(0, static_cast<int>(std::max<std::int64_t>(count - cells.rows, 0) / scale));
    m_rowBar->setPageStep(cells.rows);
    m_rowBar->setValue(static_cast<int>(m_firstRow / scale));

    m_columnBar->setRange(0, std::max(static_cast<int>(m_channels.size()) - cells.columns, 0));
    m_firstColumn = std::clamp(m_firstColumn, 0, m_columnBar->maximum());
    m_columnBar->setPageStep(cells.columns);
    m_columnBar->setValue(m_firstColumn);
}

void NumView::Redraw()
{
    update();
    if (!m_closing)
        m_table.records.ReadAlarms();
    m_page = {.origin = m_table.records.Times().first};
    if (m_closing)
        return;
    PlaceControls();
    const NumCells cells = Cells();
    UpdateScrollBars(cells);
    for (int column = m_firstColumn; column < std::ssize(m_channels) && column < m_firstColumn + cells.columns;
         ++column) {
        // The hint that the channels have changed comes only with the next tick.
        if (m_channels[column] < m_project.channels.Count())
            m_page.positions.push_back(m_channels[column]);
    }
    Guarded("NumTable::Paint", [&] {
        auto rows = m_table.records.ReadRows({m_firstRow, cells.rows}, m_page.positions);
        if (!rows)
            return CloseForMissingFile();
        const bool lacksFirst = rows->empty() || rows->front().record > m_firstRow;
        if (const std::int64_t deleted = lacksFirst ? m_table.records.DropDeleted() : 0; deleted > 0) {
            if (m_table.records.Count() == 0)
                return CloseForMissingFile();
            m_firstRow = std::max<std::int64_t>(m_firstRow - deleted, 0);
            m_selector.Clear();
            return Redraw();
        }
        m_page.rows = std::move(*rows);
    });
}

void NumView::CloseForMissingFile()
{
    m_closing = true;
    PostToGuiThread(*this, [this, expected = m_deleting] {
        MDIFrame& frame = *ParentFrame();
        if (frame.IsClosed())
            return;
        frame.ForceClose();
        // Not from here, since the view is deleted while the message shows.
        if (!expected)
            PostToGuiThread(*qApp, [] { ServiceMessage(text::RecordedFileGone); });
    });
}

void NumView::OnDraw(QPainter& painter)
{
    painter.fillRect(rect(), Qt::white);
    painter.setFont(MakeFont(m_table.look.font));
    if (std::ranges::all_of(m_page.positions, [this](int position) { return position < m_project.channels.Count(); }))
        m_table.Paint(painter, TableArea(), m_page);
}

void NumView::ScrollToRow(std::int64_t row)
{
    if (HasViewRight())
        m_firstRow = std::max<std::int64_t>(std::min(row, m_table.records.Count() - Cells().rows), 0);
    Redraw();
}

void NumView::ScrollRows(int action)
{
    const std::int64_t count = m_table.records.Count();
    const int thumb = m_rowBar->sliderPosition();
    ScrollToRow(ScrollTarget(action, m_firstRow, Cells().rows, count,
                             thumb == m_rowBar->maximum() ? count : thumb * ScrollScale(count)));
}

void NumView::ScrollColumns(int action)
{
    if (HasViewRight())
        m_firstColumn = static_cast<int>(ScrollTarget(action, m_firstColumn, Cells().columns, m_columnBar->maximum(),
                                                      m_columnBar->sliderPosition()));
    Redraw();
}

void NumView::resizeEvent(QResizeEvent* /*event*/)
{
    Redraw();
}

void NumView::wheelEvent(QWheelEvent* event)
{
    constexpr int AnglePerRow = QWheelEvent::DefaultDeltasPerStep / RowsPerWheelNotch;
    m_wheelRest += event->angleDelta().y();
    if (const int rows = m_wheelRest / AnglePerRow; rows != 0)
        ScrollToRow(m_firstRow - rows);
    m_wheelRest %= AnglePerRow;
}

void NumView::keyPressEvent(QKeyEvent* event)
{
    const int key = event->key();
    if (const std::optional<int> action = RowActionOf(key))
        ScrollRows(*action);
    else if (key == Qt::Key_Left || key == Qt::Key_Right)
        ScrollColumns(ColumnActionOf(key == Qt::Key_Right, event->modifiers()));
    else if (key == Qt::Key_Delete)
        TheCommandRegistry().Execute(DeleteRows, &Commands());
    else if (key == Qt::Key_Escape)
        ParentFrame()->close();
    else
        XView::keyPressEvent(event);
}

const NumRow& NumView::NearestRow(int y) const
{
    const NumCells cells = Cells();
    const int last = static_cast<int>(m_page.rows.size()) - 1;
    return m_page.rows[std::clamp((y - cells.headerHeight) / cells.rowHeight, 0, last)];
}

void NumView::mousePressEvent(QMouseEvent* event)
{
    const NumCells cells = Cells();
    const QRect rows(0, cells.headerHeight, TableArea().width(),
                     static_cast<int>(m_page.rows.size()) * cells.rowHeight);
    if (event->button() != Qt::LeftButton || m_page.rows.empty() || !rows.contains(event->pos()))
        return;
    const NumRow& row = NearestRow(event->pos().y());
    const bool extend = event->modifiers().testFlag(Qt::ShiftModifier);
    if (!extend || !m_table.selection)
        m_firstClicked = row;
    m_selector.Press(row.record, extend);
    update();
}

void NumView::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (!m_table.selection)
        mousePressEvent(event);
}

void NumView::mouseMoveEvent(QMouseEvent* event)
{
    if (m_page.rows.empty() || !event->buttons().testFlag(Qt::LeftButton))
        return;
    m_selector.DragTo(NearestRow(event->pos().y()).record);
    update();
}

void NumView::mouseReleaseEvent(QMouseEvent* /*event*/)
{
    m_selector.Release();
}

void NumView::contextMenuEvent(QContextMenuEvent* event)
{
    const FrameHold hold(*ParentFrame());
    LoadTitledPopupMenu(Commands().optionsMenu, LoadResourceText(text::Options), &Commands())->exec(event->globalPos());
}
