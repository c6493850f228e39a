#include "features/alarms/ui/online/alarm_columns.h"

#include "engine/acquisition/alarms/texts.h"
#include "engine/project/model/texts.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/texts.h"
#include "features/alarms/ui/online/texts.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "workbench/texts.h"

#include <QHeaderView>

#include <algorithm>

namespace {

constexpr int LeastWidth = 10;
constexpr int GreatestWidth = 10000;
constexpr int ReplacementWidth = 100;

struct ColumnLook {
    const Text& heading;
    int width;
    int narrowWidth; ///< on a small screen
};

/// By `AlarmColumn`.
constexpr ColumnLook Looks[OnlineAlarmWindowState::PartCount] = {
    {text::OnlineAlarmStatusColumn, 100, 95},
    {text::MessageTimeColumn, 300, 290},
    {text::Server, 100, 70},
    {text::Project, 120, 60},
    {text::Channel, 80, 60},
    {text::Tag, 120, 70},
    {text::Comment, 120, 70},
    {text::GridType, 55, 40},
    {text::Unit, 200, 100},
    {text::OnlineAlarmBatchColumn, 200, 100},
    {text::OnlineAlarmInfoColumn, 40, 40},
    {text::Message, 300, 110},
    {text::AlarmLimit, 210, 170},
};

constexpr AlarmColumn FixedColumns[] = {AlarmColumn::Status,  AlarmColumn::Time,    AlarmColumn::Project,
                                        AlarmColumn::Channel, AlarmColumn::Tag,     AlarmColumn::Comment,
                                        AlarmColumn::Type,    AlarmColumn::Message, AlarmColumn::Limit};
/// The frame and a scroll bar.
constexpr int WidthBesideColumns = 40;

const ColumnLook& LookOf(AlarmColumn column)
{
    return Looks[static_cast<std::size_t>(column)];
}

int TotalOf(int ColumnLook::*width)
{
    int total = 0;
    for (const AlarmColumn column : FixedColumns)
        total += LookOf(column).*width;
    return total;
}

/// In a window that fills the main window's width.
int RoomForColumns()
{
    return TheMDIClient() ? TheMDIClient()->viewport()->width() - WidthBesideColumns : GreatestWidth;
}

int DefaultWidth(const ColumnLook& look)
{
    const int wide = TotalOf(&ColumnLook::width);
    const int narrow = TotalOf(&ColumnLook::narrowWidth);
    const int spare = std::clamp(RoomForColumns(), narrow, wide) - narrow;
    return look.narrowWidth + (look.width - look.narrowWidth) * spare / (wide - narrow);
}

struct SavedColumn {
    int order;
    int width;

    bool IsSaved() const { return order >= 0; }
};

SavedColumn SavedOf(AlarmColumn column, const OnlineAlarmWindowState& saved)
{
    const auto& part = saved.parts[static_cast<std::size_t>(column)];
    return {part.first, part.second};
}

} // namespace

void AlarmColumns::AddFixed(const OnlineAlarmWindowState& saved)
{
    std::vector<std::pair<int, int>> indexesByOrder;
    for (const AlarmColumn column : FixedColumns) {
        const int index = m_list.GetColumnCount();
        Insert(column, index, saved);
        const SavedColumn place = SavedOf(column, saved);
        indexesByOrder.emplace_back(place.IsSaved() ? place.order : index, index);
    }
    std::sort(indexesByOrder.begin(), indexesByOrder.end());
    int order = 0;
    for (const auto& [savedOrder, index] : indexesByOrder)
        MoveTo(index, order++);

    // Where not even the narrow columns fit, the limit is worth more than tag and comment.
    const int limitStart = TotalOf(&ColumnLook::narrowWidth) - LookOf(AlarmColumn::Limit).narrowWidth;
    if (!SavedOf(AlarmColumn::Limit, saved).IsSaved() && RoomForColumns() <= limitStart)
        MoveTo(IndexOf(AlarmColumn::Limit), IndexOf(AlarmColumn::Tag));
}

void AlarmColumns::AddOptional(AlarmColumn column, const OnlineAlarmWindowState& saved)
{
    if (IndexOf(column) != Absent)
        return;
    const auto next = std::find_if(m_columns.begin(), m_columns.end(), [column](AlarmColumn c) { return c > column; });
    const int index = static_cast<int>((column == AlarmColumn::Info ? m_columns.end() : next) - m_columns.begin());
    Insert(column, index, saved);
    const SavedColumn place = SavedOf(column, saved);
    MoveTo(index, place.IsSaved() ? place.order : index);
}

void AlarmColumns::Store(OnlineAlarmWindowState& saved) const
{
    std::vector<AlarmColumn> shown;
    for (int order = 0; order < m_list.GetColumnCount(); ++order)
        shown.push_back(m_columns[m_list.horizontalHeader()->logicalIndex(order)]);
    const auto store = [&](AlarmColumn column) {
        const auto place = std::find(shown.begin(), shown.end(), column);
        if (place != shown.end()) {
            saved.parts[static_cast<std::size_t>(column)] = {static_cast<int>(place - shown.begin()),
                                                             m_list.columnWidth(IndexOf(column))};
        }
    };
    // Each order counts only the columns that are there when this one is added again.
    for (const AlarmColumn column : {AlarmColumn::Info, AlarmColumn::Batch, AlarmColumn::Unit, AlarmColumn::Server}) {
        store(column);
        std::erase(shown, column);
    }
    for (const AlarmColumn column : shown)
        store(column);
}

int AlarmColumns::IndexOf(AlarmColumn column) const
{
    const auto found = std::find(m_columns.begin(), m_columns.end(), column);
    return found == m_columns.end() ? Absent : static_cast<int>(found - m_columns.begin());
}

void AlarmColumns::Insert(AlarmColumn column, int index, const OnlineAlarmWindowState& saved)
{
    const ColumnLook& look = LookOf(column);
    int width = DefaultWidth(look);
    if (const SavedColumn place = SavedOf(column, saved); place.IsSaved()) {
        const bool absurd = place.width > GreatestWidth || place.width < -GreatestWidth;
        width = absurd ? ReplacementWidth : std::max(place.width, LeastWidth);
    }
    m_columns.insert(m_columns.begin() + index, column);
    m_list.InsertColumn(index, LoadResourceText(look.heading), Qt::AlignLeft, width);
}

void AlarmColumns::MoveTo(int index, int order)
{
    QHeaderView& header = *m_list.horizontalHeader();
    header.moveSection(header.visualIndex(index), std::min(order, header.count() - 1));
}
