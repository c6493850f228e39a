#include "engine/audit/audit_reader.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/strings/string_helpers.h"
#include "common/time/time_text.h"
#include "platform/file_system.h"

#include <algorithm>

namespace {

constexpr int TimeColumnWidth = 18;
constexpr int DetailIndent = 8;

QString MonthName(TimeValue time)
{
    const TimeFields fields = SplitTimeValue(std::clamp<TimeValue>(time, RuntimeZoneOffset, TimeValueLimit - 1));
    return Format("%d_%02d", fields.year, fields.month);
}

bool IsFileWanted(const QString& fileName, const AuditQuery& query)
{
    const QString name = GetFileBaseName(fileName).toUpper();
    return name >= MonthName(query.from) && name <= MonthName(query.to) && !name.contains(u"TEMP");
}

bool IsRecordWanted(const AuditRecord& record, const AuditQuery& query)
{
    if (record.modified)
        return true;
    return record.time >= query.from && record.time <= query.to &&
           (query.projectFilter.isEmpty() || WildcardMatch(record.project, query.projectFilter, true));
}

QStringList FirstRow(const AuditRecord& record, bool withComputer)
{
    const AuditTexts& texts = record.texts;
    QStringList row{record.modified ? "!!Data modified!!" : FormatDateTime(record.time),
                    texts.userId.isEmpty() ? texts.user : texts.user + Format(" (%s)", texts.userId)};
    if (withComputer)
        row.append(texts.computer);
    return row << AuditActionText(record.action) << record.project;
}

QStringList SecondRow(const AuditRecord& record, qsizetype columns)
{
    QStringList row{QString(), QString(DetailIndent, ' ') + record.texts.text, record.texts.comment};
    row.resize(columns);
    return row;
}

} // namespace

QString AuditFileName(TimeValue time)
{
    return MonthName(time) + ".at";
}

std::optional<std::vector<AuditRecord>> ReadAuditTrail(const AuditQuery& query)
{
    const auto files = platform::ListFolder(MakeAbsolutePath(query.folder), "*." + query.extension);
    if (!files)
        return std::nullopt;
    std::vector<AuditRecord> records;
    for (const platform::FileStatus& file : *files) {
        if (!IsFileWanted(file.name, query))
            continue;
        const auto contents = ReadWholeFile(JoinPath(query.folder, file.name));
        if (!contents)
            return std::nullopt;
        for (AuditRecord& record : DecodeAuditRecords(*contents)) {
            if (IsRecordWanted(record, query))
                records.push_back(std::move(record));
        }
    }
    return records;
}

AuditTable MakeAuditTable(const std::vector<AuditRecord>& records, bool withComputer)
{
    AuditTable table;
    table.columnWidths.resize(static_cast<std::size_t>(FirstRow({}, withComputer).size()));
    table.columnWidths.front() = TimeColumnWidth;
    for (const AuditRecord& record : records) {
        const QStringList first = FirstRow(record, withComputer);
        // The second row's texts run on over the empty cells beside them, so they widen no column.
        for (std::size_t column = 0; const QString& cell : first) {
            int& width = table.columnWidths[column++];
            width = std::max(width, static_cast<int>(cell.size()));
        }
        table.rows.push_back(first);
        table.rows.push_back(SecondRow(record, first.size()));
    }
    return table;
}
