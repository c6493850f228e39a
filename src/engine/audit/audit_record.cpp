#include "engine/audit/audit_record.h"

#include "common/format.h"
#include "common/numbers/crc16.h"
#include "common/strings/hex_text.h"

#include <QList>

#include <utility>

namespace {

constexpr char RecordStart = '\x02';
constexpr qsizetype CheckLength = sizeof ",0000\r\n" - 1;

enum HeadField {
    TimeField,
    ActionField,
    FlagsField,
    UserField,
    UserIdField,
    ProjectField
};

/// The lines that may follow a record's first, each announced by a bit of its flags.
struct FurtherLine {
    int flag;
    QString AuditTexts::*text;
};
constexpr FurtherLine FurtherLines[] = {
    {0x1, &AuditTexts::text}, {0x2, &AuditTexts::computer}, {0x4, &AuditTexts::comment}};

QByteArray Sealed(const QByteArray& content)
{
    return content + FormatBytes(",%04X\r\n", ComputeCrc16(content));
}

struct Line {
    QByteArray content;
    bool intact = false;
};

Line Unseal(const QByteArray& stored)
{
    const QByteArray content = stored.left(std::max<qsizetype>(stored.size() - CheckLength, 0));
    return {content, Sealed(content) == stored};
}

/// A start character also ends a line, so that a torn record does not take the next one with it.
class LineReader {
public:
    explicit LineReader(const QByteArray& contents) : m_contents(contents) {}

    bool AtEnd() const { return m_position == m_contents.size(); }
    bool AtRecordEnd() const { return AtEnd() || m_contents[m_position] == RecordStart; }

    Line Next()
    {
        const qsizetype start = m_position++;
        while (!AtRecordEnd() && m_contents[m_position - 1] != '\n')
            ++m_position;
        return Unseal(m_contents.sliced(start, m_position - start));
    }

private:
    const QByteArray& m_contents;
    qsizetype m_position = 0;
};

AuditRecord ReadRecord(LineReader& lines)
{
    const Line head = lines.Next();
    const QList<QByteArray> fields = head.content.mid(1).split(',');
    const QString project = UnscrambleFromHex(fields.value(ProjectField));

    AuditRecord record;
    record.modified = !head.intact || !head.content.startsWith(RecordStart);
    record.time = fields.value(TimeField).toDouble();
    record.action = static_cast<AuditAction>(fields.value(ActionField).toInt());
    record.project = project.section('\t', 0, 0);
    record.projectGuid = QUuid::fromString(project.section('\t', 1));
    record.texts.user = UnscrambleFromHex(fields.value(UserField));
    record.texts.userId = UnscrambleFromHex(fields.value(UserIdField));

    const int flags = fields.value(FlagsField).toInt();
    for (const auto& [flag, text] : FurtherLines) {
        if ((flags & flag) == 0)
            continue;
        const Line line = lines.AtRecordEnd() ? Line() : lines.Next();
        record.texts.*text = UnscrambleFromHex(line.content);
        record.modified |= !line.intact;
    }
    while (record.modified && !lines.AtRecordEnd())
        lines.Next();
    return record;
}

} // namespace

QByteArray EncodeAuditRecord(const AuditRecord& record)
{
    int flags = 0;
    QByteArray furtherLines;
    for (const auto& [flag, text] : FurtherLines) {
        if ((record.texts.*text).isEmpty())
            continue;
        flags |= flag;
        furtherLines += Sealed(ScrambleToHex(record.texts.*text));
    }
    QString project = QString(record.project).replace('\t', ' ');
    if (!record.projectGuid.isNull())
        project += '\t' + record.projectGuid.toString().toUpper();
    return Sealed(RecordStart + FormatBytes("%.3f,%d,%d,%s,%s,%s", record.time, record.action, flags,
                                            ScrambleToHex(record.texts.user), ScrambleToHex(record.texts.userId),
                                            ScrambleToHex(project))) +
           furtherLines;
}

std::vector<AuditRecord> DecodeAuditRecords(const QByteArray& contents)
{
    std::vector<AuditRecord> records;
    for (LineReader lines(contents); !lines.AtEnd();)
        records.push_back(ReadRecord(lines));
    return records;
}
