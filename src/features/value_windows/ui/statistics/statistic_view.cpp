#include "features/value_windows/ui/statistics/statistic_view.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/manual.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/runtime/printouts.h"
#include "engine/settings/users/user_access.h"
#include "features/analysis/statistics/statistic_cells.h"
#include "features/analysis/statistics/texts.h"
#include "features/value_windows/paint/statistics/statistic_table.h"
#include "features/value_windows/ui/statistics/statistic_options_dialog.h"
#include "features/value_windows/ui/statistics/statistic_printing.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/style/icons.h"
#include "workbench/groups/group_manager.h"

#include <QScrollBar>
#include <QWheelEvent>

#include <algorithm>
#include <numeric>

namespace {

constexpr int TreeMargin = 25;
constexpr int FontHeight = -12;
constexpr int ThinWeight = 100;
constexpr QColor TimeGrey{0x80, 0x80, 0x80};

QFont TableFont()
{
    return MakeFont("Verdana", FontHeight, ThinWeight);
}

} // namespace

StatisticView::StatisticView(CProject& project, MultiFramePrintJob job, QString dataFile,
                             const StatViewSettings& settings)
    : XView(WindowKind::Statistics), m_project(project.shared_from_this()), m_job(std::move(job)),
      m_resultSources(ChannelSources(project)), m_channelIds(ChannelIds(project)), m_dataFile(std::move(dataFile)),
      m_filter(project.channels.Count()), m_groupManagerShown(settings.groupManagerShown),
      m_rowBar(new QScrollBar(Qt::Vertical, this)), m_columnBar(new QScrollBar(Qt::Horizontal, this))
{
    SetProject(m_project);
    setFocusPolicy(Qt::ClickFocus);
    m_columnBar->setPageStep(1);
    for (QScrollBar* bar : {m_rowBar, m_columnBar})
        connect(bar, &QScrollBar::valueChanged, this, [this] { update(); });
    BuildStatisticColumns(project, m_job, settings.switches.value_or(GetStatisticDefaults()));

    // The chosen channels go where the user can see and change them: into the tree if it is shown.
    std::vector<int> chosen = settings.channels;
    ValidateChannelNumbers(project, chosen);
    FillGroupTree(settings.groupPath, chosen);
    std::iota(m_filter.begin(), m_filter.end(), 1);
    m_filterActive = !chosen.empty() && !IsTreeShown();
    if (m_filterActive) {
        m_filter = chosen;
        std::ranges::for_each(m_filter, [](int& position) { ++position; });
        std::ranges::sort(m_filter);
    }
    AddCommands();
    Arrange();
}

void StatisticView::AddCommands()
{
    DefineViewCommand(EditOptions, "Statistic options...", LoadIcon(Icon::Settings));
    DefineViewCommand(Export, "&Export...", LoadIcon(Icon::Export));
    DefineViewCommand(ShowGroups, "&Group Manager", LoadIcon(Icon::Group));
    DefineViewCommand(Print, "&Print...", LoadIcon(Icon::Print));
    const auto mayOutput = [this] { return CheckUserRight(Right::ExportPrint, m_project.get()); };
    const auto toggleTree = [this] {
        m_groupManagerShown = !m_groupManagerShown;
        Arrange();
    };
    Commands().Handle(EditOptions, [this] { ChooseOptions(); });
    Commands().Handle(
        Export, [this] { ExportStatistics(); }, mayOutput);
    Commands().Handle(ShowGroups, toggleTree, [this] { return CommandState(m_tree != nullptr, IsTreeShown()); });
    Commands().Handle(
        Print, [this] { PrintShownChannels(); }, mayOutput);
    Commands().Handle(Cmd::Help, [] { OpenManualAtTopic(text::StatisticsTopic.id); });
    Commands().optionsMenu = {{EditOptions},         {Export}, {ShowGroups},
                              MenuItem::Separator(), {Print},  {Cmd::Help, "&Help"}};
}

QString StatisticView::Title() const
{
    FrameTitle title{.windowKind = text::StatisticTitle};
    if (m_project->IsMeasuring() && !m_job.readProjectFiles)
        title.extra = GetFileTitleAfterTilde(m_dataFile, true);
    return FormatFrameTitle(m_project.get(), title);
}

StatViewSettings StatisticView::CurrentSettings() const
{
    StatViewSettings settings{.groupManagerShown = IsTreeShown(),
                              .groupPath = m_tree ? m_tree->GetChosenItemPath() : QString(),
                              .range = m_job.range,
                              .captured = true};
    bool someHidden = false;
    for (const Channel& channel : m_project->channels) {
        if (IsChannelShown(channel))
            settings.channels.push_back(channel.number - 1);
        else
            someHidden |= IsStatisticChannel(channel);
    }
    if (!someHidden)
        settings.channels.clear();
    return settings;
}

bool StatisticView::IsChannelShown(const Channel& channel) const
{
    return IsStatisticChannel(channel) && (!IsTreeShown() || TestBit(m_tree->Selection(), channel.number - 1)) &&
           (!m_filterActive || std::ranges::binary_search(m_filter, channel.number));
}

std::vector<const Channel*> StatisticView::CollectShownChannels() const
{
    std::vector<const Channel*> shown;
    for (const Channel* channel : SortedChannels(*m_project)) {
        if (IsChannelShown(*channel))
            shown.push_back(channel);
    }
    return shown;
}

void StatisticView::ChooseOptions()
{
    StatisticPrintOptions preset = GetStatisticDefaults();
    preset.selectedChannels = m_filterActive;
    preset.channels = m_filter;
    preset.printer = m_job.printerName;
    const ProjectUse use(*m_project);
    const QPointer<StatisticView> alive = this;
    DialogStatisticOptions dialog(*m_project, DialogStatisticOptions::Mode::Window, preset);
    if (dialog.DoModal() != IdOk || !alive)
        return;
    SetStatisticDefaults(dialog.options);
    m_filterActive = dialog.options.selectedChannels;
    m_filter = dialog.options.channels;
    std::ranges::sort(m_filter);
    m_job.printerName = dialog.options.printer;
    m_job.decimalOption = dialog.options.decimals;
    BuildStatisticColumns(*m_project, m_job, dialog.options);
    Arrange();
}

void StatisticView::ExportStatistics()
{
    std::vector<const Channel*> channels = CollectShownChannels();
    std::ranges::sort(channels, {}, &Channel::number);
    // Before the dialog, during which the window may be closed.
    const QByteArray content = FormatStatisticExport(*m_project, m_job, channels, LoadExportDefaultSettings());
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = text::ExportStatisticsTitle,
                                     .startFolder = GetProgramFolders().exports,
                                     .description = text::FilterExcelFiles,
                                     .pattern = "*.xls",
                                     .defaultExtension = "xls",
                                     .initialName = m_project->Name()});
    if (!path.isEmpty() && !WriteWholeFile(path, content))
        ServiceMessage(text::OperationFailed);
}

void StatisticView::PrintShownChannels()
{
    const QPointer<StatisticView> alive = this;
    PageLayoutPtr layout = m_printLayout;
    if (!GetLayoutSelection(layout, {m_project.get(), PrintLayoutSlot::Statistic}) || !alive)
        return;
    m_printLayout = layout;

    // Copies, for the window may be closed while the script runs or the dialog is open.
    const std::shared_ptr<CProject> project = m_project;
    MultiFramePrintJob job = m_job;
    job.channelSelection.clear();
    for (const Channel& channel : project->channels)
        job.channelSelection.push_back(IsChannelShown(channel));
    const QString dataFile = job.readProjectFiles ? QString() : m_dataFile;
    AnnouncePrintout(*project, job.range, PrintoutCode::StatisticWindow);
    PrintStatistics(*project, job, MakePrintScope(nullptr).printId, dataFile, layout.get(), std::nullopt);
}

void StatisticView::FillGroupTree(const QString& path, const std::vector<int>& checked)
{
    if (m_tree)
        m_tree->onSelectionChanged = {};
    if (!HasChannelGroups(*m_project)) {
        if (GroupManager* tree = std::exchange(m_tree, nullptr))
            tree->deleteLater();
        return;
    }
    if (!m_tree) {
        m_tree = new GroupManager(*m_project, GroupTreeKind::Selecting, this);
        SetControlId(*m_tree, IdGroupTree);
    }
    m_tree->Fill();
    m_tree->SelectItemByPath(path);
    if (!checked.empty())
        m_tree->CheckChannels(checked);
    m_tree->onSelectionChanged = [this] {
        m_rowBar->setValue(0);
        Arrange();
    };
}

std::vector<StatisticView::ChannelSource> StatisticView::ChannelSources(const CProject& project)
{
    std::vector<ChannelSource> sources;
    sources.reserve(project.channels.Count());
    for (const Channel& channel : project.channels) {
        const ChannelSettings& settings = channel.settings;
        sources.push_back({DeviceOf(channel), channel.IsStored() ? settings.inputName : QString(), settings.formula});
    }
    return sources;
}

void StatisticView::FollowChannels()
{
    const std::optional<ChannelRenumbering> renumber = ::FollowChannels(m_channelIds, *m_project);
    if (!renumber)
        return;
    m_channelIds = ChannelIds(*m_project);
    std::ranges::transform(m_filter, m_filter.begin(), *renumber);
    std::erase(m_filter, 0);
    std::ranges::sort(m_filter);
    for (ChannelSource& source : m_resultSources) {
        if (!source.formula.isEmpty())
            source.formula = RewriteChannelReferences(source.formula, *renumber);
    }
}

void StatisticView::MatchResultsToChannels()
{
    const std::vector<ChannelSource> before = std::exchange(m_resultSources, ChannelSources(*m_project));
    if (m_resultSources == before && m_job.results.size() == before.size())
        return;
    // Of channels that are alike, the first gets the first result.
    constexpr qsizetype None = -1;
    QHash<ChannelSource, qsizetype> places;
    places.reserve(std::ssize(before));
    std::vector<qsizetype> nextAlike(std::min<std::size_t>(before.size(), m_job.results.size()));
    for (qsizetype position = std::ssize(nextAlike) - 1; position >= 0; --position) {
        nextAlike[position] = places.value(before[position], None);
        places.insert(before[position], position);
    }
    std::vector<ChannelStatistic> results;
    results.reserve(m_resultSources.size());
    for (const ChannelSource& source : m_resultSources) {
        const auto place = places.find(source);
        const bool known = place != places.end() && *place != None;
        results.push_back(known ? m_job.results[*place] : ChannelStatistic());
        if (known)
            *place = nextAlike[*place];
    }
    m_job.results = std::move(results);
}

void StatisticView::OnUpdate(Flags<ProjectViewHint> hints)
{
    using enum ProjectViewHint;
    if (hints.HasAny({DataChanged, SettingsChanged})) {
        FollowChannels();
        MatchResultsToChannels();
        BuildStatisticColumns(*m_project, m_job, GetStatisticDefaults());
    }
    if (hints.Has(SettingsChanged)) {
        std::vector<int> checked = m_tree ? m_tree->GetSelectedChannels(true) : std::vector<int>();
        ValidateChannelNumbers(*m_project, checked);
        FillGroupTree(m_tree ? m_tree->GetChosenItemPath() : QString(), checked);
    }
    if (hints.Has(RightsChanged))
        setEnabled(CheckUserRight(Right::Statistic, m_project.get()));
    if (MDIFrame* frame = ParentFrame())
        frame->setWindowTitle(Title());
    Arrange();
}

StatisticTable StatisticView::Table() const
{
    const QFontMetrics metrics(TableFont(), this);
    return {*m_project,
            m_job,
            {.cell = {metrics.horizontalAdvance(u'0') + 1, metrics.height()},
             .heading = m_job.scanCount > 0 ? StatisticRangeLine(*m_project, m_job, m_job.scanned)
                                            : Format("%s: %d", text::StatisticCounts, 0),
             .timeColor = TimeGrey,
             .linesToBottom = true,
             .skippedColumns = m_columnBar->value()}};
}

QRect StatisticView::TableArea() const
{
    const int tree = IsTreeShown() ? m_project->settings.groupManager.variableWidth + TreeMargin : 0;
    return rect().adjusted(0, 0, -tree - m_rowBar->sizeHint().width(), -m_columnBar->sizeHint().height());
}

void StatisticView::Arrange()
{
    const QRect area = TableArea();
    const int barLeft = width() - m_rowBar->sizeHint().width();
    m_rowBar->setGeometry(barLeft, 0, width() - barLeft, area.height());
    m_columnBar->setGeometry(0, area.height(), barLeft, height() - area.height());
    if (m_tree) {
        m_tree->setGeometry(area.width(), 0, barLeft - area.width(), area.height());
        m_tree->setVisible(m_groupManagerShown);
    }
    const int rows = Table().RowsIn(area);
    m_rowBar->setPageStep(rows);
    m_rowBar->setMaximum(std::max(static_cast<int>(CollectShownChannels().size()) - std::max(rows, 1), 0));
    // The number stays, and at least one column beside it.
    m_columnBar->setMaximum(static_cast<int>(m_job.columns.size()) - 2);
    update();
}

void StatisticView::OnDraw(QPainter& painter)
{
    const QRect area = TableArea();
    painter.fillRect(area, Qt::white);
    painter.setFont(TableFont());
    const StatisticTable table = Table();
    const std::vector<const Channel*> channels = CollectShownChannels();
    const std::span remaining = std::span(channels).subspan(std::min<std::size_t>(m_rowBar->value(), channels.size()));
    table.Draw(painter, area, remaining.first(std::min<std::size_t>(table.RowsIn(area), remaining.size())));
}

void StatisticView::contextMenuEvent(QContextMenuEvent* event)
{
    const FrameHold hold(*ParentFrame());
    LoadTitledPopupMenu(Commands().optionsMenu, LoadResourceText(text::Options), &Commands())->exec(event->globalPos());
}

void StatisticView::resizeEvent(QResizeEvent* /*event*/)
{
    Arrange();
}

void StatisticView::wheelEvent(QWheelEvent* event)
{
    m_rowBar->setValue(m_rowBar->value() - m_wheel.Take(*event));
}
