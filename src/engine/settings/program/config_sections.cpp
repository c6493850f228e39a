#include "engine/settings/program/config_sections.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/number_lists.h"
#include "common/strings/string_lists.h"
#include "engine/settings/stored_lines.h"

#include <algorithm>

namespace {

int TakeCount(TextCursor& cursor)
{
    return LeadingInt(cursor.TakeLine());
}

/// Reads `count` entries, of which the array takes as many as it holds.
template <class Array, class ReadEntry>
void ReadEntries(TextCursor& cursor, int count, Array& entries, ReadEntry readEntry)
{
    for (int index = 0; index < count && !cursor.AtEnd(); ++index) {
        typename Array::value_type surplus = {};
        readEntry(cursor, index < std::ssize(entries) ? entries[index] : surplus);
    }
}

/// The same for sections whose surplus lines are left to the search for the next key.
template <class Array, class ReadEntry>
void ReadFittingEntries(TextCursor& cursor, Array& entries, ReadEntry readEntry)
{
    const int count = std::min<int>(TakeCount(cursor), std::ssize(entries));
    ReadEntries(cursor, count, entries, readEntry);
}

void ReadText(TextCursor& cursor, QString& text)
{
    text = cursor.TakeText();
}

/// A line of a switch, a comma and a text.
QString ReadSwitchedText(TextCursor& cursor, bool& on)
{
    const QString line = cursor.TakeText();
    on = LeadingInt(line) != 0;
    return line.section(',', 1);
}

void ReadToolbarFile(TextCursor& cursor, QString& file)
{
    cursor.SkipLine();
    file = cursor.TakeText();
}

QByteArray FormatDllSlot(const CustomDllSlot& slot)
{
    QByteArray lines = FormatBytes("%d,%d,%d,0,0\n%s\n", slot.active, slot.functions.size(), slot.startupEntries.size(),
                                   OneLine(slot.path));
    for (const DLLFunctionInfo& function : slot.functions) {
        lines +=
            FormatBytes("%s\n%d,%d,0,0\n", OneLine(function.name), function.returnType, function.parameterTypes.size());
        for (const DllParameterType type : function.parameterTypes)
            lines += FormatBytes("%d\n", type);
    }
    for (const DllStartupEntry& entry : slot.startupEntries) {
        lines += FormatBytes("%d,%d,%d,0,0\n%s\n", entry.runAtStartup, entry.parameters.size(), entry.runAtShutdown,
                             OneLine(entry.functionName));
        for (const QString& parameter : entry.parameters)
            lines += OneLine(parameter) + '\n';
    }
    return lines;
}

DLLFunctionInfo ReadDllFunction(TextCursor& cursor)
{
    DLLFunctionInfo function;
    function.name = cursor.TakeText();
    int count = 0;
    ScanNumbers(cursor.TakeLine(), function.returnType, count);
    function.returnType = std::clamp(function.returnType, DllReturnType::None, DllReturnType::String);
    for (int index = 0; index < count && !cursor.AtEnd(); ++index) {
        const auto type = static_cast<DllParameterType>(LeadingInt(cursor.TakeLine()));
        if (index < MaxDllParameters)
            function.parameterTypes.push_back(std::clamp(type, DllParameterType::Double, DllParameterType::String));
    }
    return function;
}

void ReadDllStartupEntry(TextCursor& cursor, DllStartupEntry& entry)
{
    int count = 0;
    ScanNumbers(cursor.TakeLine(), entry.runAtStartup, count, entry.runAtShutdown);
    entry.functionName = cursor.TakeText();
    ReadEntries(cursor, count, entry.parameters, ReadText);
}

void ReadDllSlot(TextCursor& cursor, CustomDllSlot& slot)
{
    int functionCount = 0;
    int entryCount = 0;
    ScanNumbers(cursor.TakeLine(), slot.active, functionCount, entryCount);
    slot.path = cursor.TakeText();
    for (int index = 0; index < functionCount && !cursor.AtEnd(); ++index)
        slot.functions.push_back(ReadDllFunction(cursor));
    ReadEntries(cursor, entryCount, slot.startupEntries, ReadDllStartupEntry);
}

} // namespace

QByteArray FormatReplacements(const ProgramFolders& folders)
{
    QByteArray lines = FormatBytes("%d\r\n", folders.useReplacements);
    for (const W_FileReplacementInfo& pair : folders.replacements)
        lines += FormatBytes("#%s,%s\r\n", OneLine(pair.from), OneLine(pair.to));
    return lines;
}

void ReadReplacements(TextCursor& cursor, ProgramFolders& folders)
{
    folders.useReplacements = LeadingInt(cursor.TakeLine()) != 0;
    for (W_FileReplacementInfo& pair : folders.replacements) {
        const QString line = cursor.TakeText().mid(1);
        pair = {line.section(',', 0, 0), line.section(',', 1)};
    }
}

QByteArray FormatServerConnections(const BaseConfigInfo& settings)
{
    QByteArray lines = FormatBytes("%d\r\n", settings.remote.connections.size());
    for (const ZServConnection& server : settings.remote.connections) {
        lines += FormatBytes("%d,%s\t%s\t%s\r\n", server.enabled, OneLine(server.computer),
                             OneLine(server.originalPath), OneLine(server.replacementPath));
    }
    return lines;
}

void ReadServerConnections(TextCursor& cursor, BaseConfigInfo& settings)
{
    const bool isClient = settings.general.operationMode != OperationMode::DataAcquisitionServer;
    ReadFittingEntries(cursor, settings.remote.connections, [isClient](TextCursor& lines, ZServConnection& server) {
        bool enabled = false;
        const QStringList texts = SplitString(ReadSwitchedText(lines, enabled), '\t');
        server = {enabled && isClient, texts.value(0), texts.value(1), texts.value(2)};
    });
}

QByteArray FormatBatchManager(const BatchSettings& batch)
{
    return FormatBytes("%d,%d,%d,0,0,0\r\n%s\n", batch.managerMenu, batch.loadSessionAtStart, batch.startSession,
                       OneLine(batch.sessionFile));
}

void ReadBatchManager(TextCursor& cursor, BatchSettings& batch)
{
    ScanNumbers(cursor.TakeLine(), batch.managerMenu, batch.loadSessionAtStart, batch.startSession);
    batch.sessionFile = cursor.TakeText();
}

QByteArray FormatUserToolbar(const UserToolbarSettings& toolbar)
{
    QByteArray lines = FormatBytes("%d,%d,0,0,0\r\n", toolbar.scripts.size(), toolbar.images.size());
    for (const auto* files : {&toolbar.scripts, &toolbar.images}) {
        for (const QString& file : *files)
            lines += FormatBytes("0,0,0\n%s\n", OneLine(file));
    }
    return lines;
}

void ReadUserToolbar(TextCursor& cursor, UserToolbarSettings& toolbar)
{
    int scriptCount = 0;
    int imageCount = 0;
    ScanNumbers(cursor.TakeLine(), scriptCount, imageCount);
    ReadEntries(cursor, std::min(scriptCount, UserToolbarSettings::ButtonCount), toolbar.scripts, ReadToolbarFile);
    ReadEntries(cursor, std::min(imageCount, UserToolbarSettings::ButtonCount), toolbar.images, ReadToolbarFile);
}

QByteArray FormatDllSlots(const CustomDllSlots& dllSlots)
{
    QByteArray lines = FormatBytes("%d,0,0,0,0\r\n", dllSlots.size());
    for (const CustomDllSlot& slot : dllSlots)
        lines += FormatDllSlot(slot);
    return lines;
}

void ReadDllSection(TextCursor& cursor, CustomDllSlots& dllSlots)
{
    for (CustomDllSlot& slot : dllSlots)
        slot.functions.clear();
    ReadFittingEntries(cursor, dllSlots, ReadDllSlot);
}

QByteArray FormatMessageGroups(const MessageSettings& messages)
{
    QByteArray lines = FormatBytes("%d,1,0,0\n", messages.groups.size());
    for (const MessageGroupInfo& group : messages.groups) {
        lines += FormatBytes("%d,0,0\n%s\n%s\n%s\n", group.reserved, OneLine(group.output), OneLine(group.email),
                             OneLine(group.script));
    }
    return lines;
}

void ReadMessageGroups(TextCursor& cursor, MessageSettings& messages)
{
    ReadEntries(cursor, TakeCount(cursor), messages.groups, [](TextCursor& lines, MessageGroupInfo& group) {
        group.reserved = LeadingInt(lines.TakeLine());
        group.output = lines.TakeText();
        group.email = lines.TakeText();
        group.script = lines.TakeText();
    });
}

QByteArray FormatGlobalSchedulers(const std::vector<GSInfo>& schedulers)
{
    QByteArray lines = FormatBytes("%d,0\r\n", schedulers.size());
    for (const GSInfo& scheduler : schedulers) {
        lines += FormatBytes("%d,%d,0,0\n%s\n\n\n", scheduler.active, scheduler.type, OneLine(scheduler.fileName));
        lines += scheduler.schedule.Format();
    }
    return lines;
}

void ReadGlobalSchedulers(TextCursor& cursor, std::vector<GSInfo>& schedulers)
{
    schedulers.clear();
    for (int left = TakeCount(cursor); left > 0 && !cursor.AtEnd(); --left) {
        GSInfo& scheduler = schedulers.emplace_back();
        ScanNumbers(cursor.TakeLine(), scheduler.active, scheduler.type);
        scheduler.fileName = cursor.TakeText();
        cursor.SkipLine();
        cursor.SkipLine();
        scheduler.schedule.Parse(cursor);
        // Parsing leaves the interval at its default of a minute.
        scheduler.schedule.Reset(scheduler.schedule.lastRun, false);
    }
}

QByteArray FormatProjectSearchPaths(const RemoteSettings& remote)
{
    QByteArray lines = FormatBytes("%d,0\r\n", remote.searchPaths.size());
    for (const QString& path : remote.searchPaths)
        lines += OneLine(path) + '\n';
    return lines;
}

void ReadProjectSearchPaths(TextCursor& cursor, RemoteSettings& remote)
{
    ReadFittingEntries(cursor, remote.searchPaths, ReadText);
}

QByteArray FormatLayoutSearchPaths(const QStringList& paths)
{
    QByteArray lines = FormatBytes("%d,0\r\n", paths.size());
    for (const QString& path : paths)
        lines += OneLine(path) + '\n';
    return lines;
}

void ReadLayoutSearchPaths(TextCursor& cursor, QStringList& paths)
{
    paths.clear();
    for (int left = TakeCount(cursor); left > 0 && !cursor.AtEnd(); --left)
        paths += cursor.TakeText();
}

QByteArray FormatLogNumbers(const std::vector<int>& numbers)
{
    return FormatBytes("%s\r\n", JoinIntList(numbers));
}

void ReadLogNumbers(TextCursor& cursor, std::vector<int>& numbers)
{
    // A negative number selects a trace that is otherwise never written.
    numbers = ParseIntList(cursor.TakeText(), 0, INT_MAX, INT_MIN);
    std::erase(numbers, 0);
}

QByteArray FormatCloudConnections(const BaseConfigInfo& settings)
{
    QByteArray lines = FormatBytes("%d\r\n", settings.cloudConnections.size());
    for (const CloudInfo& cloud : settings.cloudConnections)
        lines += FormatBytes("%d,%s\r\n", cloud.active, OneLine(cloud.url));
    return lines;
}

void ReadCloudConnections(TextCursor& cursor, BaseConfigInfo& settings)
{
    settings.cloudConnections = {};
    ReadFittingEntries(cursor, settings.cloudConnections,
                       [](TextCursor& lines, CloudInfo& cloud) { cloud.url = ReadSwitchedText(lines, cloud.active); });
}

QByteArray FormatSqlConnections(const BaseConfigInfo& settings)
{
    QByteArray lines = FormatBytes("%d\r\n", settings.sqlConnections.size());
    for (const SQLInfo& sql : settings.sqlConnections)
        lines += FormatBytes("%d,0,0,0\r\n%s\r\n", sql.active, OneLine(sql.connectionString));
    return lines;
}

void ReadSqlConnections(TextCursor& cursor, BaseConfigInfo& settings)
{
    settings.sqlConnections = {};
    ReadFittingEntries(cursor, settings.sqlConnections, [](TextCursor& lines, SQLInfo& sql) {
        sql.active = LeadingInt(lines.TakeLine()) != 0;
        sql.connectionString = lines.TakeText();
    });
}
