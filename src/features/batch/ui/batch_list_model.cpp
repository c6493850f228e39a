#include "features/batch/ui/batch_list_model.h"

#include "common/time/time_text.h"
#include "toolkit/style/icons.h"

#include <QColor>
#include <QIcon>

#include <algorithm>

namespace {

constexpr std::array Headings{"Batch name", "Batch", "Number", "Unit", "Start", "End", "State", "Batch info", "File"};
constexpr QColor DamagedText(160, 0, 0);

QString TimeText(TimeValue time)
{
    return time > 0 && time < TimeValueLimit ? FormatDateTime(time) : QString();
}

QString InfoText(const BatchFileInfo& record)
{
    QStringList pairs;
    for (const BatchFileIDInfo& identifier : record.identifiers)
        pairs += identifier.name + ": " + identifier.value;
    return pairs.join("; ");
}

QString TextOf(const BatchFileInfo& record, int column)
{
    switch (column) {
    case BatchListModel::NameColumn:
        return record.name;
    case BatchListModel::BatchColumn:
        return record.batchText;
    case BatchListModel::NumberColumn:
        return record.lotNumber;
    case BatchListModel::UnitColumn:
        return record.unit;
    case BatchListModel::StartColumn:
        return TimeText(record.startTime);
    case BatchListModel::EndColumn:
        return TimeText(record.endTime);
    case BatchListModel::StateColumn:
        return record.damaged ? QStringLiteral("DAMAGED") : QString();
    case BatchListModel::InfoColumn:
        return InfoText(record);
    default:
        return record.path;
    }
}

/// What a row is sorted by. Made once for each, as a text takes longer than a comparison.
struct SortKey {
    double number = 0;
    QString text = {};

    bool operator<(const SortKey& other) const
    {
        return number != other.number ? number < other.number : text.compare(other.text, Qt::CaseInsensitive) < 0;
    }
};

SortKey SortKeyOf(const BatchFileInfo& record, int column)
{
    if (column == BatchListModel::StartColumn)
        return {record.startTime};
    if (column == BatchListModel::EndColumn)
        return {record.endTime};
    const auto length = column == BatchListModel::NumberColumn ? record.lotNumber.size() : 0;
    return {static_cast<double>(length), TextOf(record, column)};
}

} // namespace

void BatchListModel::SetRecords(std::shared_ptr<const BatchDatabaseContent> content,
                                std::vector<const BatchFileInfo*> rows)
{
    std::vector<std::pair<SortKey, const BatchFileInfo*>> keys;
    keys.reserve(rows.size());
    for (const BatchFileInfo* row : rows)
        keys.emplace_back(SortKeyOf(*row, m_sortColumn), row);
    std::ranges::stable_sort(keys, [this](const auto& one, const auto& other) {
        return m_sortOrder == Qt::AscendingOrder ? one.first < other.first : other.first < one.first;
    });
    std::ranges::transform(keys, rows.begin(), [](const auto& key) { return key.second; });
    beginResetModel();
    m_rows = std::move(rows);
    m_content = std::move(content);
    endResetModel();
}

void BatchListModel::sort(int column, Qt::SortOrder order)
{
    m_sortColumn = column;
    m_sortOrder = order;
    SetRecords(m_content, m_rows);
}

int BatchListModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_rows.size());
}

QVariant BatchListModel::data(const QModelIndex& index, int role) const
{
    const BatchFileInfo& record = Record(index.row());
    if (role == Qt::DisplayRole || (role == Qt::ToolTipRole && index.column() >= InfoColumn))
        return TextOf(record, index.column());
    if (role == Qt::DecorationRole && index.column() == NameColumn)
        return LoadIcon(record.damaged ? Icon::Warning : Icon::Database);
    return role == Qt::ForegroundRole && record.damaged ? QVariant(DamagedText) : QVariant();
}

QVariant BatchListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    return orientation == Qt::Horizontal && role == Qt::DisplayRole ? QString(Headings.at(section)) : QVariant();
}
