#include "engine/settings/startup/last_settings.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/system/program_state.h"
#include "engine/settings/published.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/stored_lines.h"

namespace {

constexpr char SettingsKey[] = "\002SETTINGS:";
constexpr char LoginNameKey[] = "\002LASTLOGINNAME:";
constexpr char PrintSelectionsKey[] = "\002CFGPRINT:";
constexpr char SortModesKey[] = "\002SORTMODE:";
constexpr char DisplayModesKey[] = "-ISPLAYMODE:";
constexpr char StatisticKey[] = "\002STATISTIC:";
constexpr char AlarmWindowKey[] = "*OV:";
constexpr char MainWindowKey[] = "\002SCREEN:";
constexpr char ToolbarsKey[] = "\002TOOLBARS:";
constexpr char ConfigurationWindowKey[] = "\002PCWINDOW:";
constexpr char DeviceManagerWindowKey[] = "-MWINDOW:";
constexpr char LastProjectKey[] = "\002LLP:";
constexpr char SettingsPageKey[] = "\002LSP:";

Published<LastSettingsInfo>& PublishedLastSettings()
{
    static Published<LastSettingsInfo> settings;
    return settings;
}

QString RectText(const Rect& rect)
{
    return Format("%d,%d,%d,%d", rect.left, rect.top, rect.right, rect.bottom);
}

QByteArray FormatPrintSelections(const std::vector<std::uint8_t>& selections)
{
    QByteArray lines = FormatBytes("%d\r\n", selections.size());
    for (const std::uint8_t selection : selections)
        lines += FormatBytes("%d\n", selection);
    return lines;
}

QByteArray FormatAlarmWindow(const OnlineAlarmWindowState& window)
{
    QByteArray lines =
        FormatBytes("%d,%d,%s,0,0,0,0,0\n", window.displayMode, window.parts.size(), RectText(window.rect));
    for (const auto& part : window.parts)
        lines += FormatBytes("%d,%d,0,0\r\n", part.first, part.second);
    return lines;
}

QByteArray FormatLastSettings(const LastSettingsInfo& s)
{
    QByteArray text = "#ZELK LASTSETTINGS\r\n";
    const auto add = [&text](const char* key, const QByteArray& lines) { text += key + ('\n' + lines); };
    const SortModes& sort = s.sortModes;
    const auto& statistic = s.statisticOptions;

    add(SettingsKey, FormatBytes("%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0,0,0,0\r\n", s.smartQuit, s.userToolbarActive,
                                 s.kioskParts, s.saveThreadWriteTest, s.processWindowHidden, s.batchDatabaseSplitter,
                                 s.navigatorBarSize, s.projectBarSize, s.trendPrintOption, s.language));
    add(LoginNameKey, OneLine(s.lastLoginName) + "\r\n");
    add(PrintSelectionsKey, FormatPrintSelections(s.configurationPrintSelections));
    add(SortModesKey,
        FormatBytes("%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0,0,0,0,0,0,0,0,0,0\r\n", sort.eventLog, sort.auditTrail,
                    sort.alarmActionLog, sort.adminLog, sort.alarmHistory, sort.messageWindow,
                    s.onlineAlarmWindow.displayMode, sort.deviceManager, s.onlineAlarmWindow.sortMode));
    add(DisplayModesKey,
        FormatBytes("%d,%d,0,0,0,0,0,0,0,0,0,0,0,0,0,0\r\n", s.daqManagerDisplayMode, s.deviceManagerDisplayMode));
    add(StatisticKey, FormatBytes("%d,%d,%d,%d,%d,%d,0,0,0,0,0,0,0,0,0,0,0,0,0,0\r\n", statistic[0], statistic[1],
                                  statistic[2], statistic[3], statistic[4], statistic[5]));
    add(AlarmWindowKey, FormatAlarmWindow(s.onlineAlarmWindow));
    add(MainWindowKey, FormatBytes("%d,%d,%s,0,0,0,0,0,0\r\n", s.mainWindow.flags, s.mainWindow.showState,
                                   RectText(s.mainWindow.normalRect)));
    add(ToolbarsKey, FormatBytes("%d,0,0,0\n", s.userToolbarStyle));
    add(ConfigurationWindowKey, FormatBytes("%s\r\n", RectText(s.projectConfigurationWindow)));
    add(DeviceManagerWindowKey, FormatBytes("%s\r\n", RectText(s.deviceManagerWindow)));
    add(LastProjectKey, OneLine(s.lastProject) + "\r\n");
    add(SettingsPageKey, FormatBytes("%d\r\n", s.lastSettingsPage));
    return text;
}

/// A line of numbers that ends with a rectangle.
template <class... Fields>
void ScanRectLine(TextCursor& cursor, Rect& rect, Fields&... before)
{
    ScanNumbers(cursor.TakeLine(), before..., rect.left, rect.top, rect.right, rect.bottom);
}

void ReadPrintSelections(TextCursor& cursor, std::vector<std::uint8_t>& selections)
{
    selections.clear();
    for (int left = LeadingInt(cursor.TakeLine()); left > 0 && !cursor.AtEnd(); --left)
        selections.push_back(static_cast<std::uint8_t>(LeadingInt(cursor.TakeLine())));
}

void ReadSortModes(TextCursor& cursor, SortModes& sort, OnlineAlarmWindowState& alarms)
{
    ScanNumbers(cursor.TakeLine(), sort.eventLog, sort.auditTrail, sort.alarmActionLog, sort.adminLog,
                sort.alarmHistory, sort.messageWindow, alarms.displayMode, sort.deviceManager, alarms.sortMode);
    if (alarms.sortMode == 0)
        alarms.sortMode = 1;
}

void ReadAlarmWindow(TextCursor& cursor, OnlineAlarmWindowState& window)
{
    int count = 0;
    ScanRectLine(cursor, window.rect, window.displayMode, count);
    for (int index = 0; index < std::min(count, OnlineAlarmWindowState::PartCount); ++index)
        ScanNumbers(cursor.TakeLine(), window.parts[index].first, window.parts[index].second);
}

void ReadKey(const QByteArray& key, TextCursor& cursor, LastSettingsInfo& s)
{
    auto& statistic = s.statisticOptions;
    if (key == SettingsKey)
        ScanNumbers(cursor.TakeLine(), s.smartQuitRestart, s.userToolbarActive, s.kioskParts, s.saveThreadWriteTest,
                    s.processWindowHidden, s.batchDatabaseSplitter, s.navigatorBarSize, s.projectBarSize,
                    s.trendPrintOption, s.language);
    else if (key == LoginNameKey)
        s.lastLoginName = cursor.TakeText();
    else if (key == PrintSelectionsKey)
        ReadPrintSelections(cursor, s.configurationPrintSelections);
    else if (key == SortModesKey)
        ReadSortModes(cursor, s.sortModes, s.onlineAlarmWindow);
    else if (key == DisplayModesKey)
        ScanNumbers(cursor.TakeLine(), s.daqManagerDisplayMode, s.deviceManagerDisplayMode);
    else if (key == StatisticKey)
        ScanNumbers(cursor.TakeLine(), statistic[0], statistic[1], statistic[2], statistic[3], statistic[4],
                    statistic[5]);
    else if (key == AlarmWindowKey)
        ReadAlarmWindow(cursor, s.onlineAlarmWindow);
    else if (key == MainWindowKey)
        ScanRectLine(cursor, s.mainWindow.normalRect, s.mainWindow.flags, s.mainWindow.showState);
    else if (key == ToolbarsKey)
        ScanNumbers(cursor.TakeLine(), s.userToolbarStyle);
    else if (key == ConfigurationWindowKey)
        ScanRectLine(cursor, s.projectConfigurationWindow);
    else if (key == DeviceManagerWindowKey)
        ScanRectLine(cursor, s.deviceManagerWindow);
    else if (key == LastProjectKey)
        s.lastProject = cursor.TakeText();
    else if (key == SettingsPageKey)
        ScanNumbers(cursor.TakeLine(), s.lastSettingsPage);
}

void ReadLastSettings(LastSettingsInfo& settings)
{
    settings.onlineAlarmWindow.parts = {};
    QByteArray content = ReadFileToBuffer(GetProgramPath(ProgramPath::LastSettings));
    if (!VerifyBufferCrc(content, CrcCheck::Strict) && !IsMasterControlOn())
        return;
    StripCrcTrailerFromBuffer(content);
    TextCursor cursor(content);
    cursor.SkipLine();
    while (!cursor.AtEnd())
        ReadKey(cursor.TakeLine(), cursor, settings);
    // A service goes on with what "Smart quit" left, so its companion restores nothing, either.
    if (IsServiceMode() || IsServiceClient())
        settings.smartQuitRestart = false;
}

} // namespace

std::shared_ptr<const LastSettingsInfo> LastSettings()
{
    return PublishedLastSettings().Snapshot();
}

void ChangeLastSettings(const std::function<void(LastSettingsInfo&)>& change)
{
    PublishedLastSettings().Change(change);
}

void LoadLastSettings()
{
    Guarded("CZelkApp::LoadLastSettings", [] { ChangeLastSettings(ReadLastSettings); });
}

void SaveLastSettings()
{
    if (IsServiceMode())
        return;
    Guarded("CZelkApp::SaveLastSettings", [] {
        const QString path = GetProgramPath(ProgramPath::LastSettings);
        if (WriteFileWithCrc(path, FormatLastSettings(*LastSettings()), true))
            WriteTrace(path);
    });
}
