#include "features/value_windows/ui/text/text_view.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/change/channel_watch.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/settings/users/user_access.h"
#include "engine/texts.h"
#include "features/value_windows/ui/live/texts.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/printing/print_document.h"
#include "workbench/dialogs/font_choice.h"
#include "workbench/groups/group_manager.h"
#include "workbench/texts.h"

#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QWheelEvent>

namespace {

constexpr int TreeMargin = 25;

void EndTrialMeasurement(CProject& project)
{
    BatchSession& session = Connected<BatchSession>();
    const bool isUnit = project.batch.linked && session.IsLoaded();
    if (project.IsRemoteView()) {
        Connected<RemoteClient>().ZClientSendMessage(project.remote.serverConnection, ZSERV_MSG_CLOSE_PROJECT_WINDOWS,
                                                     {.projectGuid = project.settings.serverGuid});
        project.run.kind.Clear(RunKind::Test);
        if (isUnit)
            session.UpdateUnit(project.batch.unitIndex);
        SyncDeviceStatusFromService();
    } else if (project.IsMeasuring() && isUnit) {
        session.StopBatch(project.batch.unitIndex, BatchTrigger::User);
    } else if (project.IsMeasuring()) {
        TheDAManager().RemoveProject(project);
        Connected<RemoteServer>().ZServNotifyProjectClients(project, ZClientMessage::ZCLIENT_MSG_MEASUREMENT_STOPPED);
    }
}

std::vector<MenuItem> OptionsMenu()
{
    using enum TextView::Command;
    return {MenuItem::Popup("Tags", {{TagsOff, "Off"}, {ShortTags, "Short tags"}, {FullTags, "Full tags"}}),
            MenuItem::Popup("Comments",
                            {{CommentsOff, "Off"}, {ShortComments, "Short comments"}, {FullComments, "Full comments"}}),
            {DeviceName, "Device name"},
            MenuItem::Separator(),
            {Font, "&Font"},
            {UseChannelColor, "Use channel color"},
            {Lock, "Lock window"},
            {RestoreToolBar, "Restore toolbar"},
            {ShowGroups, "&Group Manager"},
            {EditHeadlines, "Headlines..."},
            MenuItem::Separator(),
            {Print, "&Print"},
            {Cmd::Help, "&Help"}};
}

/// One scan on paper, as the table showed it.
class TextPages : public PageContent {
public:
    TextPages(CProject& project, const TextTable& table, const TextViewSettings& settings, HistoryScans scan,
              int screenDotsPerInch)
        : m_use(project), m_channels(project), m_settings(settings), m_table(table, m_settings),
          m_scan(std::move(scan)), m_dotsPerInch(screenDotsPerInch)
    {
    }

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override
    {
        const auto capacity = [&](const OutputArea& area) {
            const PainterState state(painter);
            return m_table.Measure(painter, Prepare(painter, area)).Capacity();
        };
        m_paging = {capacity(first), capacity(following)};
        return m_paging.PageCount(m_table.Count());
    }

    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override
    {
        if (m_channels.WereReplaced())
            return false;
        const QScopedValueRollback color(m_settings.textColor, area.plainPage ? m_settings.textColor : area.textColor);
        // A copy, so that no page widens a column and holds fewer channels than were counted.
        TextTable(m_table).Draw(painter, Prepare(painter, area), m_scan, static_cast<int>(m_paging.FirstRowOf(page)),
                                TextTable::Target::Page);
        return true;
    }

    bool MayPause() const override { return true; }

private:
    QRect Prepare(QPainter& painter, const OutputArea& area) const
    {
        const QRect rect = ScaleToArea(painter, area, m_dotsPerInch);
        if (area.plainPage)
            painter.setFont(MakeFont(m_settings.font));
        return rect;
    }

    const ProjectUse m_use;
    const ChannelWatch m_channels;
    TextViewSettings m_settings;
    TextTable m_table;
    HistoryScans m_scan;
    int m_dotsPerInch;
    RowPaging m_paging;
};

} // namespace

TextView::TextView(CProject& project, const LiveWindowOptions<TextViewSettings>* options)
    : LiveView(WindowKind::Text, project, options ? options->headlines : WindowHeadlines(), text::GridPlainText,
               text::TextWindowTopic),
      m_settings(options ? options->settings : TextViewSettings()), m_scrollBar(new QScrollBar(Qt::Vertical, this))
{
    m_settings.groupManagerShown &= HasChannelGroups(project);
    m_scrollBar->setRange(0, 0);
    connect(m_scrollBar, &QScrollBar::valueChanged, this, [this] { update(); });
    FillGroupTree(m_settings);
    RebuildChannelList();
    AddCommands();
}

void TextView::AddCommands()
{
    const auto toggle = [this](CommandId id, bool& option, std::function<bool()> possible = {}) {
        const auto flip = [this, &option] {
            option = !option;
            PlaceControls();
        };
        Handle(
            id, flip, [&option] { return option; }, std::move(possible));
    };
    HandleColumn(m_settings.tags, m_tagsAdapt, {TagsOff, ShortTags, FullTags},
                 [this] { return m_table.LongestTag() > 0; });
    HandleColumn(m_settings.comments, m_commentsAdapt, {CommentsOff, ShortComments, FullComments},
                 [this] { return m_table.LongestComment() > 0; });
    toggle(DeviceName, m_settings.deviceColumn);
    toggle(UseChannelColor, m_settings.useChannelColor);
    toggle(ShowGroups, m_settings.groupManagerShown, [this] { return m_tree != nullptr; });
    Handle(Font, [this] { ChooseFont(); });
    Handle(Print, [this] { PrintWithDialog(); });
    Handle(Cmd::Help, [] { OpenManualAtTopic(text::TextWindowTopic.id); });
    HandleLock(Lock, [this] {
        m_settings.locked = !m_settings.locked;
        PlaceControls();
    });
    HandleRestoreToolBar(RestoreToolBar);
    HandleHeadlines(EditHeadlines);
    Commands().optionsMenu = OptionsMenu();
}

void TextView::HandleColumn(TextColumnMode& mode, bool& adapts, std::array<CommandId, 3> ids,
                            std::function<bool()> hasTexts)
{
    for (const TextColumnMode choice : {TextColumnMode::Off, TextColumnMode::Short, TextColumnMode::Full}) {
        const bool shown = choice != TextColumnMode::Off;
        const auto choose = [&mode, &adapts, choice, shown] {
            mode = choice;
            adapts = shown;
        };
        Handle(
            ids[static_cast<int>(choice)], choose, [&mode, choice] { return mode == choice; },
            [shown, hasTexts] { return !shown || hasTexts(); });
    }
}

void TextView::ChooseFont()
{
    if (ChooseFontAndColor(m_settings.font, m_settings.textColor))
        m_settings.pointSize = TenthsOfPoints(m_settings.font, logicalDpiY());
}

TextViewSettings TextView::CurrentSettings() const
{
    TextViewSettings settings = m_settings;
    settings.groupPath = m_tree ? m_tree->GetChosenItemPath() : QString();
    settings.groupSelection = m_tree ? m_tree->GetSelectedChannels(true) : std::vector<int>();
    settings.groupSelectionValid = true;
    return settings;
}

void TextView::FillGroupTree(const TextViewSettings& choice)
{
    if (!HasChannelGroups(m_project)) {
        if (GroupManager* tree = std::exchange(m_tree, nullptr)) {
            tree->onSelectionChanged = {};
            tree->deleteLater();
        }
        return;
    }
    if (!m_tree) {
        m_tree = new GroupManager(m_project, GroupTreeKind::Selecting, this);
        SetControlId(*m_tree, IdGroupTree);
    }
    m_tree->onSelectionChanged = {};
    m_tree->FillWithChoice(choice.groupPath, choice.groupSelectionValid ? choice.groupSelection : std::vector<int>());
    m_tree->onSelectionChanged = [this] {
        m_scrollBar->setValue(0);
        RebuildChannelList();
    };
}

void TextView::RebuildChannelList()
{
    m_table.RebuildChannelList(m_tree ? &m_tree->Selection() : nullptr);
    if (m_tagsAdapt)
        m_settings.tags =
            TextTable::SuitableMode(std::max(m_settings.tags, TextColumnMode::Short), m_table.LongestTag());
    if (m_commentsAdapt)
        m_settings.comments =
            TextTable::SuitableMode(std::max(m_settings.comments, TextColumnMode::Short), m_table.LongestComment());
    PlaceControls();
    update();
}

void TextView::OnChannelsChanged()
{
    FillGroupTree(CurrentSettings());
    RebuildChannelList();
}

QRect TextView::TableArea() const
{
    const int tree =
        m_tree && m_settings.groupManagerShown ? m_project.settings.groupManager.variableWidth + TreeMargin : 0;
    return rect().adjusted(0, 0, -tree - m_scrollBar->sizeHint().width(), 0);
}

void TextView::PlaceControls()
{
    const int left = TableArea().width();
    const int barWidth = m_scrollBar->sizeHint().width();
    m_scrollBar->setGeometry(width() - barWidth, 0, barWidth, height());
    if (!m_tree)
        return;
    m_tree->setGeometry(left, 0, width() - barWidth - left, height());
    m_tree->setVisible(m_settings.groupManagerShown);
    m_tree->setEnabled(!m_settings.locked);
}

void TextView::resizeEvent(QResizeEvent* /*event*/)
{
    PlaceControls();
}

void TextView::wheelEvent(QWheelEvent* event)
{
    m_scrollBar->setValue(m_scrollBar->value() - m_wheel.Take(*event));
}

FrameTitle TextView::StandardTitle() const
{
    FrameTitle title = LiveView::StandardTitle();
    if (m_project.run.kind.Has(RunKind::Test))
        title.windowKind = text::TestMeasurementTitle;
    else if (m_project.run.kind.Has(RunKind::Reference))
        title.windowKind = text::ReferenceMeasurementTitle;
    return title;
}

QString TextView::StatusLine() const
{
    if (m_project.settings.origin != ProjectOrigin::Local)
        return {};
    if (m_project.run.kind.Has(RunKind::Test)) {
        const std::scoped_lock lock(m_project.history.lock);
        return Format("%s: %1.3lf s", text::CompleteMeasurementTime, m_project.run.schedule.cycleTime);
    }
    if (m_project.run.kind.Has(RunKind::Reference))
        return Format("%s: %d / %d", text::ReferenceMeasurementTitle, m_project.run.scanCount.load(),
                      m_project.settings.zeroMeasurement.scanCount);
    return {};
}

void TextView::DrawScan(QPainter& painter, const HistoryScans& scan)
{
    painter.fillRect(rect(), Qt::white);
    QRect area = DrawInfoBar(painter, TableArea());
    painter.setFont(MakeFont(m_settings.font));
    const QString status = StatusLine();
    if (!status.isEmpty())
        area.adjust(0, 0, 0, -GetTextHeight(painter));
    const int pageSize = m_table.Measure(painter, area).Capacity();
    m_scrollBar->setPageStep(pageSize);
    m_scrollBar->setMaximum(std::max(m_table.Count() - pageSize, 0));
    painter.setClipRect(rect().adjusted(0, area.top(), 0, 0));
    m_labels.Show(painter, *this, m_table.Labels(painter, area, m_scrollBar->value()),
                  [this](QPainter& picture, const TextTableLabels& labels) {
                      picture.fillRect(rect(), Qt::white);
                      TextTable::DrawLabels(picture, labels);
                  });
    if (!status.isEmpty()) {
        painter.setPen(ToQColor(m_settings.textColor));
        TextOutString(painter, 1, area.bottom() + 1, status);
    }
    if (!m_table.Draw(painter, area, scan, m_scrollBar->value(), TextTable::Target::Window))
        update();
}

std::shared_ptr<PageContent> TextView::PrintedScan()
{
    std::optional<HistoryScans> scan = NewestScan();
    return scan ? std::make_shared<TextPages>(m_project, m_table, m_settings, std::move(*scan), logicalDpiY())
                : nullptr;
}

void TextView::PrintWithDialog()
{
    const QPointer<TextView> alive = this;
    PageLayoutPtr layout = m_printLayout;
    if (!GetLayoutSelection(layout, {&m_project, PrintLayoutSlot::OnlineText, true}) || !alive)
        return;
    m_printLayout = layout;
    PrintDocument({.name = ParentFrame()->windowTitle(), .layout = layout.get()}, MakePrintScope(&m_project),
                  [&] { return alive ? PrintedScan() : nullptr; });
}

bool TextView::MayClose()
{
    if (!m_project.run.kind.HasAny({RunKind::Test, RunKind::Reference}))
        return LiveView::MayClose();
    const auto holds = [this](Right right) { return CheckUserRight(right, &m_project); };
    if (!holds(Right::TestMeasurement) && !holds(Right::ReferenceMeasurement) && !holds(Right::StopMeasurement))
        return false;
    EndTrialMeasurement(m_project);
    return true;
}
