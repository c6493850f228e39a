#include "engine/settings/explorer/project_tree_settings.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/strings/string_lists.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/settings/program/settings.h"

#include <map>

namespace {

constexpr char Signature[] = "ZELK PV-CONFIG";
constexpr char ItemsKey[] = "\001ITEMS";
constexpr char ItemKey[] = "\001ITEM";
constexpr int DeepestPath = 99;

/// The lines of an entry, counted from its key.
enum ItemLine {
    IdLine = 1,
    ParentLine = 2,
    PathLine = 3,
    KindLine = 4,
    RootLine = 6,
    ItemLines = 7
};

QByteArray TextLine(QString text)
{
    return ToStoredText(text.replace(u'\n', u' ').remove(u'\r')) + '\n';
}

QByteArray FormatEntry(const PVTreeItemInfo& entry)
{
    return FormatStored("%s\n%s\n%s\n", ItemKey, FormatGuid(entry.id), FormatGuid(entry.parentId)) +
           TextLine(entry.path) + FormatStored("%d,0,0,0\n\n%s\n", int(entry.kind), FormatGuid(entry.rootId));
}

PVTreeItemInfo ParseEntry(const QByteArrayList& lines, qsizetype key, bool fromServer)
{
    const auto value = [&](ItemLine line) { return FromStoredText(lines[key + line].split('\r').first().constData()); };
    return {.id = ParseGuid(value(IdLine)),
            .parentId = ParseGuid(value(ParentLine)),
            .rootId = ParseGuid(value(RootLine)),
            .path = value(PathLine),
            .kind = PVNodeKind{LeadingInt(QByteArrayView(lines[key + KindLine]))},
            .fromServer = fromServer};
}

} // namespace

QString GetProjectTreeSettingsPath()
{
    return JoinPath(GetProgramFolders().work, "#pvtree.cfg");
}

void ProjectTreeSettings::Load(const QString& path, bool fromServer)
{
    WriteTrace("Loadfile");
    Parse(ReadFileToBuffer(path), fromServer);
}

void ProjectTreeSettings::Parse(const QByteArray& content, bool fromServer)
{
    entries.clear();
    if (!HasCrcTrailer(content))
        return;
    const QByteArrayList lines = content.chopped(CrcTrailerSize).split('\n');
    if (lines.first() != Signature)
        return;
    qsizetype line = 1;
    while (line < lines.size() && lines[line] != ItemsKey)
        line += 2;
    bool serviceTreeBegun = false;
    for (++line; line + ItemLines <= lines.size() && lines[line] == ItemKey; line += ItemLines) {
        PVTreeItemInfo entry = ParseEntry(lines, line, fromServer);
        serviceTreeBegun |= entry.rootId == ServerRootId && IsServiceClient();
        if (serviceTreeBegun && entry.rootId == StandardRootId)
            continue;
        WriteTrace(entry.path, "P");
        WriteTrace(FormatGuid(entry.id), "ID");
        WriteTrace(FormatGuid(entry.parentId), "PID");
        entries.push_back(std::move(entry));
    }
}

void ProjectTreeSettings::Save() const
{
    std::map<qsizetype, QByteArray> byDepth;
    for (const PVTreeItemInfo& entry : entries) {
        const qsizetype depth = SplitString(entry.path, TreePathSeparator).size();
        const bool serversOwn = entry.fromServer || (entry.rootId == ServerRootId && !IsDataAcquisitionServer());
        if (!serversOwn && depth >= 1 && depth <= DeepestPath)
            byDepth[depth] += FormatEntry(entry);
    }
    QByteArray content = TextLine(Signature) + "\001STANDARD\n" + TextLine(standardCaption) + "\001ZSERV\n" +
                         TextLine(serverCaption) + "\001BM\n" + TextLine(batchCaption) + "\001DB\n" +
                         TextLine(databaseCaption) + TextLine(ItemsKey);
    for (const auto& [depth, blocks] : byDepth)
        content += blocks;
    WriteFileWithCrc(GetProjectTreeSettingsPath(), content, true);
}
