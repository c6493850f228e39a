#include "features/screens/item_files.h"

#include "common/files/file_content.h"
#include "common/files/files.h"

#include <algorithm>

namespace {

bool EmbedsFiles(const SWItemInfo& item)
{
    return item.type == SWItemType::Button || !item.flags.Has(SWFlag::NotEmbedded);
}

void SetEmbeddedData(SWItemInfo& item, std::vector<QByteArray> contents)
{
    const bool none = std::ranges::all_of(contents, &QByteArray::isEmpty);
    item.embeddedData = none ? std::vector<QByteArray>() : std::move(contents);
}

} // namespace

QStringList FileNamesOf(const SWItemInfo& item)
{
    switch (item.type) {
    case SWItemType::Bitmap:
    case SWItemType::Video:
        return {item.text};
    case SWItemType::Button:
        return item.strings.mid(0, 1);
    case SWItemType::MultiBitmap:
        return item.strings;
    default:
        return {};
    }
}

QByteArray EmbeddedFileOf(const SWItemInfo& item, int index)
{
    return index >= 0 && index < std::ssize(item.embeddedData) ? item.embeddedData[index] : QByteArray();
}

void KeepEmbeddedFiles(SWItemInfo& edited, const SWItemInfo& before)
{
    const QStringList oldNames = FileNamesOf(before);
    std::vector<QByteArray> contents;
    for (const QString& name : FileNamesOf(edited))
        contents.push_back(EmbeddedFileOf(before, static_cast<int>(oldNames.indexOf(name))));
    SetEmbeddedData(edited, std::move(contents));
}

std::optional<QString> FindMissingFile(const SWItemInfo& item)
{
    const QStringList names = FileNamesOf(item);
    for (int index = 0; index < names.size(); ++index) {
        const bool embedded = EmbedsFiles(item) && !EmbeddedFileOf(item, index).isEmpty();
        if (!embedded && (names[index].isEmpty() || !FileExists(names[index])))
            return names[index];
    }
    return std::nullopt;
}

void EmbedFiles(SWItemInfo& item)
{
    const QStringList names = EmbedsFiles(item) ? FileNamesOf(item) : QStringList();
    std::vector<QByteArray> contents;
    for (int index = 0; index < names.size(); ++index) {
        const QByteArray present = names[index].isEmpty() ? QByteArray() : ReadFileToBuffer(names[index]);
        contents.push_back(present.isEmpty() ? EmbeddedFileOf(item, index) : present);
    }
    SetEmbeddedData(item, std::move(contents));
}
