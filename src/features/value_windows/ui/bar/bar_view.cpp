#include "features/value_windows/ui/bar/bar_view.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/value_format.h"
#include "common/prompts.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/value_windows/paint/gauge_limits.h"
#include "features/value_windows/ui/bar/bar_dialogs.h"
#include "features/value_windows/ui/live/texts.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/shared_fonts.h"

#include <QMouseEvent>
#include <QPainter>

namespace {

QString HeaderText(const Channel& channel, BarHeader header)
{
    switch (header) {
    case BarHeader::Name:
        return GetSourceName(channel);
    case BarHeader::Tag:
        return channel.settings.tag;
    case BarHeader::Comment:
        return channel.settings.comment;
    default:
        return QString::number(channel.number);
    }
}

QString BarValueText(const Channel& channel, ScanChannelInfo info)
{
    constexpr int Width = 11;
    if (!info.IsValid())
        return IsStatusNoData(info.status) ? "------" : "******";
    return FormatMeasurementValue(info.value, Width, channel.settings.decimals, GetFormatFlags(channel))
        .ToString()
        .trimmed();
}

} // namespace

BarView::BarView(CProject& project, const LiveWindowOptions<BarViewSettings>* options)
    : LiveView(WindowKind::Bar, project, options ? options->headlines : WindowHeadlines(), text::BarWindowTitle,
               text::BarWindowTopic)
{
    constexpr int DefaultColumns = 10;
    if (options)
        m_settings = options->settings;
    else
        m_settings.grid.columns = std::min(project.channels.Count(), DefaultColumns);
    RebuildGrid();

    Handle(ConfigureWindow, [this] { EditWindow(); });
    Handle(ConfigureItem, [] { ServiceMessage(text::BarItemHint); });
    Handle(CopyItemSettings, [this] { CopyItem(); });
    HandleLock(Lock, [this] { m_settings.locked = !m_settings.locked; });
    HandleRestoreToolBar(RestoreToolBar);
    HandleHeadlines(EditHeadlines);
    Commands().optionsMenu = {{ConfigureWindow, "&Window configuration"},
                              {ConfigureItem, "&Item configuration"},
                              {CopyItemSettings, "Copy item settings..."},
                              MenuItem::Separator(),
                              {Lock, "Lock window"},
                              {RestoreToolBar, "Restore toolbar"},
                              {EditHeadlines, "Headlines..."},
                              MenuItem::Separator(),
                              {Cmd::Help, "&Help"}};
}

/// New cells go on after the highest channel shown.
void BarView::RebuildGrid()
{
    m_settings.grid = m_settings.grid.Bounded();
    std::vector<BarViewItemInfo>& items = m_settings.items;
    if (std::ssize(items) > m_settings.grid.Count())
        items.resize(m_settings.grid.Count());
    int highest = 0;
    for (const BarViewItemInfo& item : items)
        highest = std::max(highest, item.channel);
    while (std::ssize(items) < m_settings.grid.Count() && highest < m_project.channels.Count())
        items.push_back({.channel = ++highest});
}

void BarView::OnChannelsChanged()
{
    RebuildGrid();
}

QRect BarView::CellRect(int index) const
{
    const CellGrid& grid = m_settings.grid;
    const QSize cell(width() / grid.columns, (height() - m_gridTop) / grid.lines);
    return {QPoint(index % grid.columns * cell.width(), m_gridTop + index / grid.columns * cell.height()),
            cell - QSize(1, 1)};
}

BarGauge BarView::MakeGauge(const BarViewItemInfo& item, const Channel& channel, ScanChannelInfo info) const
{
    const ChannelSettings& settings = channel.settings;
    BarGauge gauge;
    gauge.flags.Set(BarGaugeFlag::NoBackground);
    gauge.flags.Assign(BarGaugeFlag::Logarithmic, settings.display.Has(DisplayFlag::Logarithmic));
    gauge.flags.Assign(BarGaugeFlag::NoMarks, item.flags.Has(BarItemFlag::NoAlarmLevels));
    gauge.flags.Assign(BarGaugeFlag::FromZero, item.flags.Has(BarItemFlag::FromZero));
    gauge.scaleMin = static_cast<float>(settings.displayLow);
    gauge.scaleMax = static_cast<float>(settings.displayHigh);
    gauge.value = info.value;
    gauge.status = static_cast<int>(info.Status());
    gauge.name = HeaderText(channel, item.header);
    gauge.valueText = BarValueText(channel, info);
    if (!item.flags.Has(BarItemFlag::NoUnit))
        gauge.valueText += u' ' + settings.unit;
    gauge.barColor =
        GetStatusColor(channel, info.status, m_settings.useChannelColor ? settings.color : m_settings.barColor);
    gauge.nameFontSize = m_settings.headerFontSize;
    gauge.valueFontSize = m_settings.valueFontSize;
    SetBarGaugeAlarmBands(gauge, m_project, channel);
    return gauge;
}

void BarView::OnDraw(QPainter& painter)
{
    FillBackground(painter, DialogGradientTop());
    LiveView::OnDraw(painter);
}

void BarView::DrawScan(QPainter& painter, const HistoryScans& scan)
{
    m_gridTop = DrawInfoBar(painter, rect()).top();
    std::vector<BarGauge> gauges;
    for (int index = 0; index < std::ssize(m_settings.items); ++index) {
        const BarViewItemInfo& item = m_settings.items[index];
        if (item.channel > m_project.channels.Count())
            break;
        if (const Channel* channel = GetChannel(m_project, item.channel)) {
            gauges.push_back(MakeGauge(item, *channel, scan.Value(0, item.channel - 1)));
            gauges.back().rect = ToRect(CellRect(index));
        }
    }
    std::vector<BarGauge> fixed;
    std::ranges::transform(gauges, std::back_inserter(fixed), &BarGauge::FixedPart);
    painter.setClipRect(rect().adjusted(0, m_gridTop, 0, 0));
    m_fixedParts.Show(painter, *this, std::move(fixed), [this](QPainter& picture, const std::vector<BarGauge>& parts) {
        FillBackground(picture, DialogGradientTop());
        for (const BarGauge& part : parts)
            part.Draw(picture, 0, 0, 1, BarGaugePart::Fixed);
    });
    for (const BarGauge& gauge : gauges)
        gauge.Draw(painter, 0, 0, 1, BarGaugePart::Live);
}

void BarView::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (IsBlocked() || event->button() != Qt::LeftButton)
        return;
    for (int index = 0; index < std::ssize(m_settings.items); ++index) {
        if (!CellRect(index).contains(event->position().toPoint()))
            continue;
        return RunBusy([&] {
            BarViewItemInfo item = m_settings.items[index];
            EditedChannels channels(m_project);
            if (BarGraphItemDialog(m_project, item).DoModal() != IdOk)
                return;
            if (const auto renumber = channels.TakeRenumbering())
                item.channel = (*renumber)(item.channel);
            m_settings.items[index] = item;
        });
    }
}

void BarView::EditWindow()
{
    BarViewSettings edited = m_settings;
    BarGraphConfigDialog dialog(m_project, edited);
    if (dialog.DoModal() != IdOk)
        return;
    BarViewItemInfo pattern;
    if (!dialog.groupChannels.empty())
        BarGraphItemDialog(m_project, pattern, true).DoModal();
    dialog.FollowChannels();
    m_settings = edited;
    if (!dialog.groupChannels.empty())
        TakeGroup(dialog.groupChannels, pattern);
    RebuildGrid();
}

void BarView::TakeGroup(const std::vector<int>& positions, const BarViewItemInfo& pattern)
{
    std::vector<Channel*> channels;
    for (const int position : positions) {
        Channel* channel = GetChannel(m_project, position + 1);
        if (channel && std::ssize(channels) < m_settings.grid.Count())
            AddChannelSorted(channels, channel);
    }
    m_settings.items.clear();
    for (const Channel* channel : channels)
        m_settings.items.push_back({channel->number, pattern.header, pattern.flags});
}

void BarView::CopyItem()
{
    QStringList entries;
    std::vector<BarViewItemInfo> offered;
    for (const BarViewItemInfo& item : m_settings.items) {
        if (const Channel* channel = GetChannel(m_project, item.channel)) {
            entries += Format("%03d: %s", channel->number, channel->settings.tag);
            offered.push_back(item);
        }
    }
    const int source = RunSelectionWindow(entries, text::CopyFromBarItem);
    std::vector<std::uint8_t> marks(m_settings.items.size());
    if (source < 0 || !ShowSelectLinesDialog(marks, static_cast<int>(marks.size())).applied)
        return;
    for (std::size_t index = 0; index < std::min(marks.size(), m_settings.items.size()); ++index) {
        if (marks[index]) {
            m_settings.items[index].header = offered[source].header;
            m_settings.items[index].flags = offered[source].flags;
        }
    }
}
