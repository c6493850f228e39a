#include "engine/hooks/export_settings.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/time/locale_settings.h"

namespace {

constexpr char DefaultsFileHeader[] = "#ZELK Export Default Settings";

QString DefaultsFile()
{
    return JoinPath(GetProgramFolders().exports, "#export.inf");
}

} // namespace

ExportSettings LoadExportDefaultSettings()
{
    const QByteArray content = ReadFileToBuffer(DefaultsFile());
    TextCursor cursor(content);
    ExportSettings s;
    if (cursor.TakeLine() != DefaultsFileHeader)
        return s;

    ExportHeaderItems& items = s.items;
    bool hasInvalidText = false;
    int headerLineCount = 0;
    ScanNumbers(cursor.TakeLine(), s.type, s.index, items.number, items.comment, s.scansPerRow, items.projectInfo,
                items.tag, items.formula, items.referenceValue, items.batchInfo, items.unit, s.headerLayout,
                hasInvalidText, s.invalidOutput, s.invalidValue, items.device, items.name, s.reduction, s.separator,
                items.userColumns, items.dataHeader, s.events, headerLineCount, items.displayRange);
    s.index = std::max(s.index, ExportIndex::DateAndTime);
    s.scansPerRow = std::clamp(s.scansPerRow, 1, ExportSettings::MaxScansPerRow);
    if (hasInvalidText)
        s.invalidText = cursor.TakeText();
    else
        s.invalidValue = ExportSettings().invalidValue;
    cursor.SkipLine();
    cursor.SkipLine();
    while (s.headerLines.size() < headerLineCount && !cursor.AtEnd())
        s.headerLines.append(cursor.TakeText());
    return s;
}

bool SaveExportDefaultSettings(const ExportSettings& s)
{
    const ExportHeaderItems& items = s.items;
    QByteArray content = FormatStored(
        "%s\n%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,1,%d,%f,%d,%d,%d,%d,%d,%d,%d,%d,%d,0\n%s\n\n\n", DefaultsFileHeader,
        s.type, s.index, items.number, items.comment, s.scansPerRow, items.projectInfo, items.tag, items.formula,
        items.referenceValue, items.batchInfo, items.unit, s.headerLayout, s.invalidOutput, s.invalidValue,
        items.device, items.name, s.reduction, s.separator, items.userColumns, items.dataHeader, s.events,
        s.headerLines.size(), items.displayRange, s.invalidText);
    for (const QString& line : s.headerLines)
        content += ToStoredText(line) + '\n';
    EnsureDirectoryExists(DefaultsFile(), true);
    return WriteWholeFile(DefaultsFile(), content);
}

QString GetExportFileExtension(ExportType type)
{
    return type == ExportType::Ascii ? "txt" : type == ExportType::Csv ? "csv" : "xls";
}

char GetExportSeparator(const ExportSettings& settings)
{
    if (settings.type != ExportType::Ascii)
        return settings.type == ExportType::TabSeparated ? '\t' : ';';
    return settings.separator == ExportSeparator::Tab         ? '\t'
           : settings.separator == ExportSeparator::Semicolon ? ';'
                                                              : ',';
}

char GetExportDecimalPoint(const ExportSettings& settings)
{
    const bool local = settings.type == ExportType::TabSeparated || settings.type == ExportType::Csv;
    return local ? TheLocaleSettings().decimalSeparator : '.';
}

QByteArray ApplyExportSeparator(const ExportSettings& settings, QByteArray text)
{
    return text.replace(';', GetExportSeparator(settings));
}

QByteArray FormatExportLine(const ExportSettings& settings, QByteArray text)
{
    text.replace('.', GetExportDecimalPoint(settings));
    return ApplyExportSeparator(settings, std::move(text));
}
