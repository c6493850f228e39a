#include "drivers/kit/ui/memory_download.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/devices/texts.h"
#include "engine/ftp/texts.h"
#include "engine/project/import/fetched_files.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/files/texts.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/style/icons.h"

#include <QScopeGuard>

namespace {

constexpr double ListingTimeout = 60;
constexpr qsizetype MostFilesNamed = 10;

enum TreeImage {
    InternalImage,
    FileImage,
    CardImage
};

struct Download {
    std::vector<MemoryFile> files = {}; ///< None when cancelled.
    QString folder = {};                ///< For the copies.
    bool import = false;
    QStringList received = {};
    QStringList failed = {};
    bool notStored = false; ///< One of them, so that the instrument is not to blame.
    bool cancelled = false; ///< While they came.
};

void AddFolder(std::vector<XTreeSelectInfo>& entries, const MemoryFolder& folder, TreeImage image)
{
    entries.push_back({.image = image, .text = folder.name});
    for (const MemoryFolder& subfolder : folder.folders)
        AddFolder(entries, subfolder, image);
    entries.push_back({.text = XTreeSelectInfo::EndOfSubGroups});
    for (const MemoryFile& file : folder.files)
        entries.push_back({.image = FileImage, .text = file.label.isEmpty() ? file.name : file.label, .data = file});
    entries.push_back({.text = XTreeSelectInfo::EndOfGroup});
}

Download Choose(const std::vector<MemoryFolder>& memories, const QString& caption)
{
    static QString lastFolder;
    std::vector<XTreeSelectInfo> entries;
    for (const MemoryFolder& memory : memories)
        AddFolder(entries, memory, memory.isCard ? CardImage : InternalImage);
    entries.push_back({.text = XTreeSelectInfo::EndOfSubGroups});
    entries.push_back({.text = XTreeSelectInfo::EndOfGroup});

    XTreeSelect dialog(caption);
    dialog.entries = &entries;
    dialog.images = {LoadIcon(Icon::Folder), LoadIcon(Icon::File), NamedIcon("media-flash-sd-mmc")};
    dialog.multiSelectionKeys = {MultiSelectKey::Shift, MultiSelectKey::Control};
    dialog.okText = text::ImportCaption;
    dialog.secondButtonText = text::Copy;
    const int result = dialog.DoModal();
    if (result == IdCancel)
        return {};

    Download choice{.import = result == IdOk};
    if (choice.import)
        choice.folder = GetTempDirectory();
    else if (const QString folder = SelectFolder({}, lastFolder.isEmpty() ? GetProgramFolders().imports : lastFolder);
             folder.isEmpty())
        return {};
    else
        choice.folder = lastFolder = folder;
    for (const XTreeSelectInfo& entry : entries) {
        if (entry.flags == XTreeSelectInfo::Chosen)
            choice.files.push_back(std::any_cast<MemoryFile>(entry.data));
    }
    return choice;
}

/// Goes on behind a file that fails. One that an instrument leaves unanswered takes long, so the user can end it all.
void Receive(const ReceiveMemoryFile& receive, Download& download)
{
    const PaintedWaits waits(text::Downloading);
    BusyWindow window({}, static_cast<double>(download.files.size()));
    int number = 0;
    for (const MemoryFile& file : download.files) {
        window.Update(number, Format("%s (%d/%d)", file.name, number + 1, download.files.size()));
        ++number;
        FileTransfer result = FileTransfer::Complete;
        const auto fetch = [&](const QString& path) {
            result = receive(file, path);
            return result == FileTransfer::Complete;
        };
        const QString path = StoreFetchedFile(file.name + file.extension, download.folder, download.received, fetch);
        if (!path.isEmpty())
            download.received += path;
        download.cancelled = waits.WasCancelled();
        if (download.cancelled)
            return;
        if (path.isEmpty()) {
            download.failed += file.name;
            download.notStored |= result == FileTransfer::NotStored;
        }
    }
}

void ReportFailed(const Download& download)
{
    QStringList lines = download.failed.first(std::min(download.failed.size(), MostFilesNamed));
    if (download.failed.size() > MostFilesNamed)
        lines += "...";
    ServiceMessageText(
        Format("%s\n%s", download.notStored ? text::OperationFailed : text::DeviceNotReady, lines.join('\n')));
}

/// All but the logs, unless there is nothing else.
QStringList Importable(const QStringList& files)
{
    QStringList data = files;
    data.removeIf([](const QString& path) { return path.endsWith(".DTG", Qt::CaseInsensitive); });
    return data.isEmpty() ? files : data;
}

} // namespace

bool DownloadMemoryFiles(const DriverCall& call, const ListMemory& list, const ReceiveMemoryFile& receive)
{
    Download download;
    {
        const OpenedDevice opened(call.index, ListingTimeout);
        const auto memories = [&]() -> std::optional<std::vector<MemoryFolder>> {
            if (!opened)
                return std::nullopt;
            const PaintedWaits waits(text::ReadingDirectories);
            BusyWindow window({}, 1);
            std::optional<std::vector<MemoryFolder>> found = list(window);
            download.cancelled = waits.WasCancelled();
            return found;
        }();
        if (download.cancelled)
            return true;
        if (!memories) {
            ServiceMessage(text::DeviceNotReady);
            return false;
        }
        download = Choose(*memories, call.device.name);
        Receive(receive, download);
    }
    const auto removeReceived = qScopeGuard([&download] {
        for (const QString& path : download.import ? download.received : QStringList())
            RemoveFile(path);
    });
    if (download.cancelled)
        return true;
    if (!download.failed.isEmpty())
        ReportFailed(download);
    if (download.import && !download.received.isEmpty())
        call.block.text = ImportFetchedFiles(Importable(download.received));
    return download.failed.isEmpty();
}
