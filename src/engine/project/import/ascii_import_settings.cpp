#include "engine/project/import/ascii_import_settings.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "common/time/locale_settings.h"
#include "engine/project/import/text_lines.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/code_page.h"

#include <QStringList>

namespace {

constexpr int VersionWithScript = 4;
constexpr int LeastResultLines = 22;
constexpr double MillisecondsPerSecond = 1000;

QString FormatStartTime(TimeValue time)
{
    if (time == 0)
        return "0000.00.00 00.00.00.000";
    const TimeFields at = SplitTimeValue(time + 0.5 / MillisecondsPerSecond);
    return Format("%04d.%02d.%02d %02d.%02d.%02d.%03d", at.year, at.month, at.day, at.hour, at.minute, at.second,
                  static_cast<int>(at.fraction * MillisecondsPerSecond));
}

void ParseStartTime(const QString& line, TimeValue& time)
{
    if (line.startsWith(u'0'))
        return;
    TimeFields at;
    int milliseconds = 0;
    const int count = ScanSeparatedIntegers(
        ToCodePage(line), {&at.year, &at.month, &at.day, &at.hour, &at.minute, &at.second, &milliseconds});
    at.fraction = milliseconds / MillisecondsPerSecond;
    if (count > 0 && MakeTimeValue(at) != InvalidTimeValue)
        time = MakeTimeValue(at);
}

} // namespace

AsciiImportSettings PresetAsciiImportSettings()
{
    AsciiImportSettings settings;
    if (TheLocaleSettings().decimalSeparator == ',')
        settings.decimalChar = DecimalChar::Comma;
    if (TheLocaleSettings().dateOrder == DateOrder::MonthDayYear)
        std::swap(settings.fieldKinds[0], settings.fieldKinds[1]);
    return settings;
}

QByteArray FormatAsciiImportSettings(const AsciiImportSettings& settings)
{
    QByteArray text = FormatBytes("#%d\r\n%d,%d,%d,", VersionWithScript, settings.delimiter, settings.endOfLine,
                                  settings.decimalChar);
    for (const TimeFieldKind kind : settings.fieldKinds)
        text += FormatBytes("%d,", kind);
    text += FormatBytes("%d,%d,0\n%d,%d,", settings.headerLines, settings.startChar, int{settings.useDateTime},
                        settings.lineSkip);
    for (const int skip : settings.fieldSkips)
        text += FormatBytes("%d,", skip);
    return text + FormatStored("%lf,1,0,0\n%s\n", settings.sampleRate, settings.scriptPath);
}

void ParseAsciiImportSettings(AsciiImportSettings& settings, TextCursor& text)
{
    const bool hasScript = text.Peek() == '#' && LeadingInt(text.TakeLine().mid(1)) >= VersionWithScript;
    auto& kinds = settings.fieldKinds;
    auto& skips = settings.fieldSkips;
    settings.startChar = 0;
    ScanNumbers(text.TakeLine(), settings.delimiter, settings.endOfLine, settings.decimalChar, kinds[0], kinds[1],
                kinds[2], kinds[3], kinds[4], kinds[5], settings.headerLines, settings.startChar);
    ScanNumbers(text.TakeLine(), settings.useDateTime, settings.lineSkip, skips[0], skips[1], skips[2], skips[3],
                skips[4], skips[5], settings.sampleRate);
    if (hasScript)
        settings.scriptPath = text.TakeText();
}

bool WriteAsciiImportSettings(const AsciiImportSettings& settings, const QString& path)
{
    return WriteFileWithCrc(path, FormatAsciiImportSettings(settings), true);
}

void ReadAsciiImportSettings(AsciiImportSettings& settings, const QString& path)
{
    const QByteArray content = ReadFileToBuffer(path);
    if (content.isEmpty() || !(IsMasterControlOn() || VerifyBufferCrc(content, CrcCheck::Full)))
        return;
    TextCursor text(content);
    ParseAsciiImportSettings(settings, text);
}

QString FormatAsciiImportParameters(const QString& filePath, const QString& projectPath,
                                    const AsciiImportSettings& settings)
{
    QString text = filePath + u'\n' + projectPath + u'\n';
    text += Format("%d\n%d\n%lf\n%d\n%d\n", settings.headerLines, int{settings.useDateTime}, settings.sampleRate,
                   settings.decimalChar, settings.lineSkip);
    for (int field = 0; field < AsciiImportSettings::TimeFieldCount; ++field)
        text += Format("%d\n%d\n", settings.fieldKinds[field], settings.fieldSkips[field]);
    return text + Format("%d\n%d\n%s\n%d\n", settings.delimiter, settings.endOfLine,
                         FormatStartTime(settings.startTime), settings.startChar);
}

void ApplyAsciiImportScriptResult(const QString& text, QString& filePath, AsciiImportSettings& settings)
{
    QStringList lines = QString(text).remove(u'\r').split(u'\n');
    if (lines.last().isEmpty())
        lines.removeLast();
    if (lines.size() < LeastResultLines)
        return;
    const auto takeInt = [&lines] { return LeadingInt(lines.takeFirst()); };
    filePath = lines.takeFirst();
    lines.removeFirst(); // The project has its path by now.
    settings.headerLines = takeInt();
    settings.useDateTime = takeInt() != 0;
    settings.sampleRate = LeadingDouble(lines.takeFirst());
    settings.decimalChar = static_cast<DecimalChar>(takeInt());
    settings.lineSkip = takeInt();
    for (int field = 0; field < AsciiImportSettings::TimeFieldCount; ++field) {
        settings.fieldKinds[field] = static_cast<TimeFieldKind>(takeInt());
        settings.fieldSkips[field] = takeInt();
    }
    settings.delimiter = takeInt();
    settings.endOfLine = takeInt();
    ParseStartTime(lines.takeFirst(), settings.startTime);
    if (!lines.isEmpty())
        settings.startChar = takeInt();
}
