#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/flags.h"
#include "common/format.h"
#include "common/strings/identifiers.h"
#include "common/time/time_text.h"
#include "features/batch/batch_windows.h"
#include "features/batch/database/batch_db_manager.h"

namespace script {

namespace {

bool BDBOpen(const QString& path, int)
{
    return OpenBatchDatabase(path);
}

bool BDBChangeBatchName(const QString& path, const QString& name, const QString& newName, int)
{
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(path);
    if (!database || !database->RenameBatch(name, newName))
        return false;
    Connected<BatchWindows>().RefreshDatabaseWindow();
    return true;
}

enum class TreePart : int {
    FileName = 0x1, ///< in place of the batch's name
    Directory = 0x2,
    Times = 0x4,
    Name = 0x8,
};

QString TreeEntry(const BatchFileInfo& record, Flags<TreePart> parts)
{
    QString entry = parts.Has(TreePart::Directory) ? record.directory + '\n' : QString();
    entry += parts.Has(TreePart::FileName) ? record.path : record.name;
    if (parts.Has(TreePart::Times))
        entry += ExpandTimePlaceholders(record.startTime, "\n$D$M$Y $H$I$S;") +
                 ExpandTimePlaceholders(record.endTime, "$D$M$Y $H$I$S;$D$M$Y $H$I$S");
    return parts.Has(TreePart::Name) ? entry + '\n' + record.name : entry;
}

vbs::Value BDBGetTree(const QString& path, const QString&, int bits)
{
    const auto parts = Flags<TreePart>::FromRaw(bits);
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(path);
    if (!database)
        return {};
    QStringList entries;
    QStringList withoutDirectory;
    const auto content = database->Content();
    for (const BatchFileInfo& record : content->records) {
        if (!record.damaged)
            (parts.Has(TreePart::Directory) && record.directory.isEmpty() ? withoutDirectory : entries) +=
                TreeEntry(record, parts);
    }
    return ScriptArray(entries + withoutDirectory);
}

QString BatchFindDBBatch(const QString& path, const QString& pattern, const QString&, int)
{
    const std::shared_ptr<BatchDBManager> database = GetBatchDBManager(path);
    const std::vector<BatchFileInfo> found = database ? database->FindBatches(pattern) : std::vector<BatchFileInfo>();
    if (found.empty())
        return {};
    const BatchFileInfo& record = found.front();
    QString description = Format("%s\n%s\n%s%s\n", record.name, record.path, FormatGuid(record.guid), record.batchText);
    for (const BatchFileIDInfo& entry : record.identifiers)
        description += Format("%d\t%s\t%s\n", entry.flag, entry.name, entry.value);
    return description;
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(BDBOpen),
    SCRIPT_METHOD(BDBChangeBatchName),
    SCRIPT_METHOD(BDBGetTree),
    SCRIPT_METHOD(BatchFindDBBatch),
};

} // namespace

ScriptMethods BatchDatabaseMethods()
{
    return Methods;
}

} // namespace script
