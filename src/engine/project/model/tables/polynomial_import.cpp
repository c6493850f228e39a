#include "engine/project/model/tables/polynomial_import.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/system/program_folders.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/code_page.h"

#include <algorithm>

namespace {

constexpr int MaxFieldLength = 80;
constexpr float DefaultRangeLimit = 100;

QString SettingsPath()
{
    return JoinPath(GetProgramFolders().work, "#PolyImport.inf");
}

/// Without its end, which is consumed too.
QByteArrayView TakeLine(QByteArrayView& rest, int endOfLine)
{
    const auto* end = std::find(rest.begin(), rest.end(), static_cast<char>(endOfLine));
    const QByteArrayView line(rest.begin(), end);
    rest = rest.sliced(std::min(line.size() + 1, rest.size()));
    return line;
}

QByteArray CleanField(QByteArray field, bool decimalComma)
{
    field.truncate(MaxFieldLength);
    for (const char lineBreak : {'\r', '\n'}) {
        if (field.contains(lineBreak))
            field.truncate(field.indexOf(lineBreak));
    }
    return decimalComma ? field.replace(',', '.') : field;
}

/// As the rows are that a table has below its last one.
bool IsBlank(QByteArrayView line, int delimiter)
{
    return line.toByteArray().replace(static_cast<char>(delimiter), ' ').trimmed().isEmpty();
}

void ImportLine(QByteArrayView line, const PolynomialImportSettings& settings, PolynomialRecord& record)
{
    using Settings = PolynomialImportSettings;
    ResetToCoefficients(record, 1);
    const QList<QByteArray> fields = line.toByteArray().split(static_cast<char>(settings.delimiter));
    for (int column = 0; column < std::min<qsizetype>(fields.size(), Settings::ColumnCount); ++column) {
        const QByteArray field = CleanField(fields[column], settings.decimalComma);
        const int power = settings.columns[column] - Settings::FirstCoefficient;
        if (settings.columns[column] == Settings::Comment) {
            record.comment = FromCodePage(field).left(PolynomialRecord::MaxCommentLength);
        } else if (power >= 0 && power < PolynomialRecord::MaxCoefficients) {
            record.coefficients[power] = static_cast<float>(LeadingDouble(field));
            record.coefficientCount = std::max(record.coefficientCount, power + 1);
        }
    }
}

} // namespace

PolynomialImportSettings LoadPolynomialImportSettings()
{
    PolynomialImportSettings settings;
    const QByteArray content = ReadFileToBuffer(SettingsPath());
    if (content.isEmpty() || !(IsMasterControlOn() || VerifyBufferCrc(content, CrcCheck::Full)))
        return settings;
    QByteArrayView rest = content;
    ScanNumbers(TakeLine(rest, '\n'), settings.linesToSkip, settings.charactersToSkip, settings.decimalComma,
                settings.endOfLine, settings.delimiter, settings.firstPolynomial, settings.lastPolynomial);
    for (int& column : settings.columns)
        ScanNumbers(TakeLine(rest, '\n'), column);
    return settings;
}

bool SavePolynomialImportSettings(const PolynomialImportSettings& settings)
{
    QByteArray content = FormatBytes("%d,%d,%d,%d,%d,%d,%d,0,0,0\n", settings.linesToSkip, settings.charactersToSkip,
                                     int{settings.decimalComma}, settings.endOfLine, settings.delimiter,
                                     settings.firstPolynomial, settings.lastPolynomial);
    for (const int column : settings.columns)
        content += FormatBytes("%d\n", column);
    return WriteFileWithCrc(SettingsPath(), content, true);
}

int ImportPolynomials(QByteArrayView content, const PolynomialImportSettings& settings,
                      std::span<PolynomialRecord> records)
{
    for (int line = 0; line < settings.linesToSkip; ++line)
        TakeLine(content, settings.endOfLine);
    int imported = 0;
    const int last = std::min(settings.lastPolynomial, static_cast<int>(records.size()));
    for (int number = std::max(settings.firstPolynomial, 1); number <= last; ++number) {
        content = content.sliced(std::clamp<qsizetype>(settings.charactersToSkip, 0, content.size()));
        if (content.isEmpty())
            break;
        const QByteArrayView line = TakeLine(content, settings.endOfLine);
        if (IsBlank(line, settings.delimiter))
            continue;
        ImportLine(line, settings, records[number - 1]);
        ++imported;
    }
    return imported;
}

void ResetToCoefficients(PolynomialRecord& record, int count)
{
    record.pairCount = 0;
    record.coefficientCount = count;
    record.coefficients = {};
    for (PolynomialPair& range : std::span(record.pairs).first(2)) {
        range.x = -DefaultRangeLimit;
        range.y = DefaultRangeLimit;
    }
}
