#include "features/batch/ui/batch_control_view.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/texts.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/menus/help_topic.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/style/icons.h"

#include <QHeaderView>
#include <QMainWindow>
#include <QTableWidget>

#include <algorithm>

namespace {

constexpr std::chrono::seconds RefreshInterval{1};
constexpr int RowHeight = 30;
constexpr int MostRowsShownAtFirst = 6;

struct UnitLook {
    const char* state;
    Icon lamp;
};

UnitLook LookOf(const BatchSessionInfo& session, int unit)
{
    const std::shared_ptr<CProject> project = session.units[unit].project.lock();
    const bool isLocal = !session.remoteConnection;
    if (isLocal && !project)
        return {"No project", Icon::LampRed};
    if (!isLocal && !Connected<RemoteClient>().IsServerConnected(*session.remoteConnection))
        return {"Offline", Icon::LampRed};
    if (session.GetRecordingBatchOfUnit(unit) != NoBatch && isLocal && !project->IsMeasuring())
        return {"Interrupted", Icon::LampRed};
    if (session.GetRunningBatchOfUnit(unit) != NoBatch)
        return {"Running", Icon::LampGreen};
    if (session.GetStateThreeBatchOfUnit(unit) != NoBatch)
        return {"Finished", Icon::LampYellow};
    if (session.GetWaitingBatchOfUnit(unit) != NoBatch)
        return {"Prepared", Icon::LampYellow};
    return {"No batch", Icon::LampGrey};
}

/// The clock may have been changed since, and a server's may have another time zone.
double SecondsSinceStart(const BatchUnitInfo& unit, const BatchInfo& batch)
{
    const std::shared_ptr<CProject> project = unit.project.lock();
    const TimeValue now = project ? GetProjectClock(*project) : GetLocalTimeSeconds();
    const bool isMeasurement = project && IsNearlyEqual(project->run.startTime, batch.startTime);
    return std::max(isMeasurement ? GetMeasurementSeconds(*project) : now - batch.startTime, 0.0);
}

} // namespace

BatchControlView::BatchControlView(QMainWindow& mainFrame)
    : QDockWidget(&mainFrame), m_mainFrame(mainFrame), m_table(new QTableWidget(this))
{
    SetControlId(*this, IdBar);
    SetControlId(*m_table, IdTable);
    setFeatures(NoDockWidgetFeatures);
    toggleViewAction()->setVisible(false);
    const QStringList headings{"Unit", "State", "Batch", "Start", "Duration",   "Next batch",
                               "",     "",      "",      "",      "Information"};
    constexpr std::array Widths{130, 105, 170, 145, 80, 150, 90, 80, 80, 100};
    m_table->setColumnCount(static_cast<int>(headings.size()));
    m_table->setHorizontalHeaderLabels(headings);
    for (int column = 0; column < std::ssize(Widths); ++column)
        m_table->setColumnWidth(column, Widths[column]);
    m_table->horizontalHeader()->setStretchLastSection(true);
    m_table->horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    m_table->verticalHeader()->setDefaultSectionSize(RowHeight);
    m_table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    m_table->setSelectionMode(QAbstractItemView::NoSelection);
    m_table->setWordWrap(false);
    setWidget(m_table);
    setProperty(HelpTopicProperty, text::BatchFilesTopic.id);
    hide();
    m_timer.callOnTimeout([this] { UpdateUnit(AllUnits); });
}

void BatchControlView::Show(bool shown)
{
    setVisible(shown);
    if (!shown)
        return m_timer.stop();
    const auto session = TheBatchManager().Snapshot();
    setWindowTitle(Format("Batch manager: %s", session->name));
    UpdateUnit(AllUnits);
    Dock(*session);
    m_timer.start(RefreshInterval);
}

void BatchControlView::Dock(const BatchSessionInfo& session)
{
    constexpr std::array Sides{Qt::TopDockWidgetArea, Qt::BottomDockWidgetArea, Qt::LeftDockWidgetArea,
                               Qt::RightDockWidgetArea};
    constexpr int RowsForTitleAndHeader = 2;
    const Qt::DockWidgetArea side = Sides[std::clamp<int>(session.barSide, 0, Sides.size() - 1)];
    const bool isBeside = side == Qt::LeftDockWidgetArea || side == Qt::RightDockWidgetArea;
    const int rows = std::min(m_table->rowCount(), MostRowsShownAtFirst) + RowsForTitleAndHeader;
    const int size = isBeside ? m_mainFrame.width() / 2 : rows * RowHeight;
    const Qt::Orientation direction = isBeside ? Qt::Horizontal : Qt::Vertical;

    setMinimumSize(0, 0);
    setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    m_mainFrame.addDockWidget(side, this, direction);
    m_mainFrame.resizeDocks({this}, {size}, direction);
    if (session.barFixed)
        isBeside ? setFixedWidth(size) : setFixedHeight(size);
}

void BatchControlView::AddRow(int unit)
{
    m_table->insertRow(unit);
    for (int column = 0; column < m_table->columnCount(); ++column)
        m_table->setItem(unit, column, new QTableWidgetItem);
    const auto addButton = [&](Column column, const char* caption, Icon icon, std::function<void()> action) {
        auto* button = new XButton(caption);
        button->setIcon(LoadIcon(icon));
        SetControlId(*button, ButtonId(unit, column));
        connect(button, &QAbstractButton::clicked, this, std::move(action));
        m_table->setCellWidget(unit, column, button);
    };
    addButton(PrepareColumn, "Prepare", Icon::Edit, [unit] { TheBatchManager().ConfigureUnitBatch(unit); });
    addButton(StartButtonColumn, "Start", Icon::Start,
              [unit] { TheBatchManager().StartBatch(unit, BatchTrigger::User); });
    addButton(StopColumn, "Stop", Icon::Stop, [unit] { TheBatchManager().StopBatch(unit, BatchTrigger::User); });
    addButton(MessageColumn, "Message", Icon::Mail, [unit] { TheBatchManager().SendUnitMessage(unit); });
}

void BatchControlView::UpdateUnit(int wanted)
{
    if (isHidden())
        return;
    const auto session = TheBatchManager().Snapshot();
    const int count = static_cast<int>(session->units.size());
    m_table->setRowCount(std::min(m_table->rowCount(), count));
    for (int unit = 0; unit < count; ++unit) {
        const bool isNew = unit == m_table->rowCount();
        if (isNew)
            AddRow(unit);
        if (isNew || wanted < 0 || wanted == unit) {
            FillRow(*session, unit);
            EnableButtons(*session, unit);
        }
    }
}

void BatchControlView::FillRow(const BatchSessionInfo& session, int unit)
{
    const auto cell = [&](Column column) { return m_table->item(unit, column); };
    const BatchUnitInfo& info = session.units[unit];
    const BatchInfo* running = session.Batch(session.GetRecordingBatchOfUnit(unit));
    const BatchInfo* waiting = session.Batch(session.GetWaitingBatchOfUnit(unit));
    cell(UnitColumn)->setText(info.name);
    cell(UnitColumn)->setToolTip(info.projectName);
    cell(UnitColumn)->setBackground(info.colour < 0 ? QBrush() : QBrush(ToQColor(static_cast<Color>(info.colour))));
    if (const UnitLook look = LookOf(session, unit); cell(StateColumn)->text() != QLatin1String(look.state)) {
        cell(StateColumn)->setText(look.state);
        cell(StateColumn)->setIcon(LoadIcon(look.lamp));
    }
    cell(BatchColumn)->setText(running ? running->name : QString());
    cell(StartColumn)->setText(running ? FormatDateTime(running->startTime) : QString());
    cell(DurationColumn)->setText(running ? FormatDuration(SecondsSinceStart(info, *running)) : QString());
    cell(NextColumn)->setText(waiting ? waiting->name : QString());

    QStringList texts{info.text};
    QFont font = m_table->font();
    for (const int batch : session.GetUnitBatches(unit)) {
        for (const BatchTextInfo& note : session.batches[batch].texts) {
            texts += note.text;
            font.setBold(font.bold() || note.marked);
        }
    }
    texts.removeAll(QString());
    cell(TextColumn)->setText(texts.join(" | "));
    cell(TextColumn)->setFont(font);
}

void BatchControlView::EnableButtons(const BatchSessionInfo& session, int unit)
{
    const std::shared_ptr<CProject> project = session.units[unit].project.lock();
    const auto enable = [&](Column column, Right right, bool possible) {
        m_table->cellWidget(unit, column)
            ->setEnabled(possible && !IsLoginRequired() && CheckUserRight(right, project.get()));
    };
    const bool isRecording = session.GetRecordingBatchOfUnit(unit) != NoBatch;
    const bool hasProject = project || session.remoteConnection;
    enable(PrepareColumn, Right::SetupBatch, true);
    enable(StartButtonColumn, Right::StartBatch, hasProject && !isRecording);
    enable(StopColumn, Right::StopBatch, hasProject && isRecording);
    enable(MessageColumn, Right::SendBatchMessage, project && !session.remoteConnection && project->IsMeasuring());
}
