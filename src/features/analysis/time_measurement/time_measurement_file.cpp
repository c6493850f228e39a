#include "features/analysis/time_measurement/time_measurement_file.h"

#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "features/analysis/time_measurement/texts.h"

#include <algorithm>

namespace {

constexpr int MaxStoredCommentLength = 31;

/// The comma-separated fields of a line. One that cannot be read leaves its variable as it is.
class MeasurementFields {
public:
    explicit MeasurementFields(const QString& line) : m_fields(line.split(u',')) {}

    template <class Value>
    bool ReadNumber(Value& value)
    {
        bool ok = false;
        const int number = m_fields.value(m_next++).toInt(&ok);
        if (ok)
            value = static_cast<Value>(number);
        return ok;
    }

    bool ReadText(QString& text, int longest)
    {
        const QString field = m_fields.value(m_next++);
        if (!field.isEmpty())
            text = field.left(longest);
        return !field.isEmpty();
    }

    bool ReadCondition(TMCondition& condition)
    {
        return ReadText(condition.operand, MaxTMFieldLength) && ReadNumber(condition.comparison) &&
               ReadText(condition.value, MaxTMFieldLength);
    }

private:
    QStringList m_fields;
    int m_next = 0;
};

void ReadMeasurement(const QString& line, TMInfo& measurement)
{
    MeasurementFields fields(line);
    measurement.comment.clear();
    if (fields.ReadNumber(measurement.active) && fields.ReadCondition(measurement.start) &&
        fields.ReadCondition(measurement.stop))
        fields.ReadText(measurement.comment, MaxStoredCommentLength);
}

QString FormatCondition(const TMCondition& condition)
{
    return Format("%s,%d,%s", condition.operand, static_cast<int>(condition.comparison), condition.value);
}

bool IsWellFormedReference(const QString& text)
{
    bool ok = false;
    if (text.startsWith(u'M') || text.startsWith(u'X'))
        ParseIntValue(text.mid(1), &ok);
    return ok && LeadingInt(text.mid(1)) >= 1;
}

bool NormalizeCondition(TMCondition& condition)
{
    for (QString* text : {&condition.operand, &condition.value})
        *text = text->trimmed().toUpper().replace(u',', u'.');
    bool valueOk = false;
    if (IsChannelReference(condition.value))
        valueOk = IsWellFormedReference(condition.value);
    else if (!condition.value.isEmpty())
        ParseFloatValue(condition.value, &valueOk);
    return valueOk && IsWellFormedReference(condition.operand);
}

} // namespace

std::optional<std::vector<TMInfo>> LoadTimeMeasurements(const QString& path)
{
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content)
        return std::nullopt;
    TextCursor cursor(*content);
    cursor.SkipLine();
    const int count = std::min(LeadingInt(cursor.TakeText()), TimeMeasurementCount);
    std::vector<TMInfo> measurements(TimeMeasurementCount);
    TMInfo carried;
    for (int line = 0; line < count && !cursor.AtEnd(); ++line) {
        ReadMeasurement(cursor.TakeText(), carried);
        measurements[line] = carried;
    }
    return measurements;
}

bool SaveTimeMeasurements(const QString& path, std::span<const TMInfo> measurements)
{
    QByteArray content = FormatBytes("V1.0\r\n%d\r\n", std::ssize(measurements));
    for (const TMInfo& measurement : measurements)
        content += FormatStored("%d,%s,%s,%s,0,0\r\n", int(measurement.active), FormatCondition(measurement.start),
                                FormatCondition(measurement.stop), measurement.comment);
    return WriteWholeFile(path, content);
}

QString SelectTimeMeasurementFile(FileUse use)
{
    return SelectFile(GetProgramFolders().math, text::FilterTimeMeasurements, "tmf", use);
}

bool NormalizeTimeMeasurement(TMInfo& measurement)
{
    return NormalizeCondition(measurement.start) && NormalizeCondition(measurement.stop);
}

bool IsChannelReference(const QString& value)
{
    return !value.isEmpty() && value.front().isLetter();
}
