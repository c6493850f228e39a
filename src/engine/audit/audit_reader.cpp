#include "engine/audit/audit_reader.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/strings/string_helpers.h"
#include "common/time/time_text.h"
#include "platform/file_system.h"

#include <QSet>

#include <algorithm>

namespace {

/// No record holds it elsewhere.
constexpr char AuditRecordStart = '\x02';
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

/// Most records have the user, the computer and the project of others. One copy of each text is enough.
class SharedTexts {
public:
    void Share(AuditRecord& record)
    {
        AuditTexts& texts = record.texts;
        for (QString* text :
             {&record.project, &texts.text, &texts.comment, &texts.user, &texts.userId, &texts.computer})
            *text = *m_texts.insert(*text);
    }

private:
    QSet<QString> m_texts;
};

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

std::optional<std::vector<AuditRecord>> ReadAuditTrail(const AuditQuery& query, const WorkReport& report)
{
    constexpr qsizetype BytesPerReport = 1 << 18;
    auto files = platform::ListFolder(MakeAbsolutePath(query.folder), "*." + query.extension);
    if (!files)
        return std::nullopt;
    std::erase_if(*files, [&](const platform::FileStatus& file) { return !IsFileWanted(file.name, query); });
    std::vector<AuditRecord> records;
    SharedTexts texts;
    double filesRead = 0;
    for (const platform::FileStatus& file : *files) {
        const auto contents = ReadWholeFile(JoinPath(query.folder, file.name));
        if (!contents)
            return std::nullopt;
        const qsizetype size = contents->size();
        for (qsizetype start = 0, end = 0; start < size; start = end) {
            if (report)
                report((filesRead + static_cast<double>(start) / size) / files->size());
            end = contents->indexOf(AuditRecordStart, start + BytesPerReport);
            end = end < 0 ? size : end;
            for (AuditRecord& record : DecodeAuditRecords(contents->sliced(start, end - start))) {
                if (!IsRecordWanted(record, query))
                    continue;
                texts.Share(record);
                records.push_back(std::move(record));
            }
        }
        ++filesRead;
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
