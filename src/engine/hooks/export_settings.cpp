#include "engine/hooks/export_settings.h"

#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/system/program_folders.h"
#include "common/time/locale_settings.h"

#include <QByteArrayList>

namespace {

constexpr char DefaultsFileName[] = "#export.inf";
constexpr char DefaultsFileHeader[] = "#ZELK Export Default Settings";
constexpr int TypeField = 0;
constexpr int SeparatorField = 18;

char CharacterOf(ExportSeparator separator)
{
    return separator == ExportSeparator::Tab ? '\t' : separator == ExportSeparator::Semicolon ? ';' : ',';
}

} // namespace

ExportSettings LoadExportDefaultSettings()
{
    const QByteArray content = ReadFileToBuffer(GetProgramFolders().exports + u'/' + DefaultsFileName);
    TextCursor cursor(content);
    ExportSettings settings;
    if (cursor.TakeLine() != DefaultsFileHeader)
        return settings;
    const QByteArrayList fields = cursor.TakeLine().split(',');
    if (const QByteArray type = fields.value(TypeField); !type.isEmpty())
        settings.type = ExportType{LeadingInt(QByteArrayView(type))};
    settings.separator = ExportSeparator{LeadingInt(QByteArrayView(fields.value(SeparatorField)))};
    return settings;
}

QByteArray FormatExportLine(const ExportSettings& settings, QByteArray text)
{
    const char decimal = TheLocaleSettings().decimalSeparator;
    switch (settings.type) {
    case ExportType::TabSeparated:
        return OemUmlautsToAnsi(text.replace('.', decimal)).replace(';', '\t');
    case ExportType::Ascii:
        return text.replace(';', CharacterOf(settings.separator));
    case ExportType::Csv:
        return text.replace('.', decimal);
    }
    return text;
}
