#include "features/scripting/methods/methods.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/strings/number_lists.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "common/time/time_text.h"
#include "engine/settings/program/settings.h"
#include "features/scripting/methods/script_texts.h"
#include "features/vbscript/values/dates.h"

#include <QRegularExpression>

namespace script {

namespace {

template <QString ProgramFolders::*Folder>
QString ProgramFolder()
{
    return GetProgramFolders().*Folder;
}

template <QString FolderSettings::*Folder>
QString ConfiguredFolder()
{
    return Settings()->folders.*Folder;
}

template <char LocaleSettings::*Separator>
QString SystemCharacter()
{
    return QChar::fromLatin1(TheLocaleSettings().*Separator);
}

int GetSystemDateType()
{
    return static_cast<int>(TheLocaleSettings().dateOrder);
}

OleDate GetUTC()
{
    return OleDate::Of(GetTimeSecondsUtc() + RuntimeZoneOffset);
}

QString ToolsFormatTime(OleDate time, const QString& format, int)
{
    return ExpandTimePlaceholders(OleDateToTimeValue(time.days), format);
}

/// Ends before the first conversion that one number cannot serve.
template <class Number>
QString FormatNumber(const QString& format, Number value, int)
{
    static const QRegularExpression sound(
        R"(^(?:[^%]++|%%)*+(?:%[-+ #0]*+\d{0,3}(?:\.\d{0,3})?(?:hh?|ll?|L|I32|I64)?[diouxXceEfFgGaA](?:[^%]++|%%)*+)?)");
    return Format(sound.match(format).captured(), value);
}

OleDate ToolsCombineDateTime(OleDate date, OleDate time)
{
    return {vbs::JoinDate(vbs::SplitDate(date.days).date(), vbs::SplitDate(time.days, true).time())};
}

/// Each byte becomes a letter.
QString ToolsToUTF8(const QString& text, int)
{
    return FromCodePage(text.toUtf8());
}

QString ToolsFromUTF8(const QString& text, int)
{
    return DecodeWebText(text);
}

vbs::Value ToolsStringToList(CProject&, const QString& list, int count, int)
{
    std::vector<std::uint8_t> selection;
    ParseRangeList(list, selection, std::clamp(count, 0, INT16_MAX + 1));
    std::vector<std::int16_t> positions;
    for (const unsigned number : NonZeroByteIndices(selection))
        positions.push_back(static_cast<std::int16_t>(number - 1));
    return ScriptArray(positions);
}

int GetNumberOfLinesInFile(const QString& file, int)
{
    const QByteArray content = ReadWholeFile(file).value_or(QByteArray());
    return static_cast<int>(QByteArrayView(content.constData()).count('\n'));
}

constexpr ScriptMethod Table[] = {
    Method<ProgramFolder<&ProgramFolders::exports>>("GetExportDirectory"),
    Method<ProgramFolder<&ProgramFolders::program>>("GetExeDirectory"),
    Method<ProgramFolder<&ProgramFolders::work>>("GetWorkDirectory"),
    Method<ProgramFolder<&ProgramFolders::projects>>("GetProjectDirectory"),
    Method<ProgramFolder<&ProgramFolders::layouts>>("GetLayoutDirectory"),
    Method<ProgramFolder<&ProgramFolders::setups>>("GetSetupDirectory"),
    Method<ProgramFolder<&ProgramFolders::math>>("GetMathDirectory"),
    Method<ProgramFolder<&ProgramFolders::imports>>("GetImportDirectory"),
    Method<ProgramFolder<&ProgramFolders::batchSessions>>("GetBatchSessionDirectory"),
    Method<ProgramFolder<&ProgramFolders::batchDatabase>>("GetBatchDatabaseDirectory"),
    Method<ConfiguredFolder<&FolderSettings::batchExternalStorage>>("GetExternalStorageDirectory"),
    Method<ConfiguredFolder<&FolderSettings::templates>>("GetTemplateDirectory"),
    Method<SystemCharacter<&LocaleSettings::dateSeparator>>("GetSystemDateChar"),
    Method<SystemCharacter<&LocaleSettings::timeSeparator>>("GetSystemTimeChar"),
    Method<SystemCharacter<&LocaleSettings::decimalSeparator>>("GetSystemDecimalChar"),
    Method<FormatNumber<double>>("ToolsFormatDouble"),
    Method<FormatNumber<int>>("ToolsFormatInteger"),
    SCRIPT_METHOD(ToolsToUTF8),
    SCRIPT_METHOD(ToolsFromUTF8),
    SCRIPT_METHOD(GetSystemDateType),
    SCRIPT_METHOD(GetUTC),
    SCRIPT_METHOD(ToolsFormatTime),
    SCRIPT_METHOD(ToolsCombineDateTime),
    SCRIPT_METHOD(ToolsStringToList),
    SCRIPT_METHOD(GetNumberOfLinesInFile),
};

} // namespace

ScriptMethods ToolMethods()
{
    return Table;
}

} // namespace script
