#include "drivers/dx/ui/dx_download.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_memory.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/devices/connection/communication_test.h"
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

enum TreeImage {
    InternalImage,
    FileImage,
    CardImage
};

struct Download {
    std::vector<DXMemoryFile> files = {}; ///< None when cancelled.
    QString folder = {};                  ///< For the copies.
    bool import = false;
    QStringList received = {};
    bool failed = false;
};

void AddFolder(std::vector<XTreeSelectInfo>& entries, const DXMemoryFolder& folder, TreeImage image)
{
    entries.push_back({.image = image, .text = folder.name});
    for (const DXMemoryFolder& subfolder : folder.folders)
        AddFolder(entries, subfolder, image);
    entries.push_back({.text = XTreeSelectInfo::EndOfSubGroups});
    for (const DXMemoryFile& file : folder.files)
        entries.push_back({.image = FileImage, .text = file.name, .data = file});
    entries.push_back({.text = XTreeSelectInfo::EndOfGroup});
}

Download Choose(const std::vector<DXMemoryFolder>& memories, const QString& caption)
{
    static QString lastFolder;
    std::vector<XTreeSelectInfo> entries;
    for (const DXMemoryFolder& memory : memories) {
        const bool isCard = memory.name == LoadResourceText(text::DXExternalMemory);
        AddFolder(entries, memory, isCard ? CardImage : InternalImage);
    }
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
        lastFolder = GetTempDirectory();
    else if (const QString folder = SelectFolder({}, lastFolder.isEmpty() ? GetProgramFolders().imports : lastFolder);
             folder.isEmpty())
        return {};
    else
        lastFolder = folder;
    choice.folder = lastFolder;
    for (const XTreeSelectInfo& entry : entries) {
        if (entry.flags == XTreeSelectInfo::Chosen)
            choice.files.push_back(std::any_cast<DXMemoryFile>(entry.data));
    }
    return choice;
}

/// Goes on behind a file that the recorder refuses.
void Receive(DXMemory& memory, Download& download)
{
    MessageWindow window({}, text::Downloading);
    int number = 0;
    for (const DXMemoryFile& file : download.files) {
        window.SetText(Format("%s (%d/%d)", file.name, ++number, download.files.size()));
        PumpOneMessage();
        const QString path = PathForFetchedFile(file.name + file.extension, download.folder, download.received);
        if (memory.DXReceiveFile(file, path))
            download.received += path;
        else
            download.failed = true;
        if (!memory.IsAnswering())
            return;
    }
}

Download ChooseAndReceive(const DriverCall& call)
{
    const OpenedDevice opened(call.index, ListingTimeout);
    if (!opened)
        return {};
    DXMemory memory(call.index);
    if (!memory.CheckOutput())
        return {.failed = true};
    const auto memories = [&] {
        MessageWindow window({}, text::ReadingDirectories);
        return memory.List(window);
    }();
    if (!memories)
        return {.failed = true};
    Download download = Choose(*memories, call.device.name);
    // The numbers of display files have to be listed again, right before the first.
    if (!IsLargeDX(call.device.type)) {
        std::ranges::stable_partition(download.files,
                                      [](const DXMemoryFile& file) { return file.kind != MemoryFileKind::Display; });
    }
    Receive(memory, download);
    return download;
}

/// All but the logs, unless there is nothing else.
QStringList Importable(const QStringList& files)
{
    QStringList data = files;
    data.removeIf([](const QString& path) { return path.endsWith(".DTG", Qt::CaseInsensitive); });
    return data.isEmpty() ? files : data;
}

} // namespace

bool DXDownloadMemory(const DriverCall& call)
{
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return false;
    if (!DXDriver::SettingsOf(call.own).administrator) {
        ServiceMessage(text::AdministratorLoginNeeded);
        return false;
    }
    const Download download = ChooseAndReceive(call);
    const auto removeReceived = qScopeGuard([&download] {
        for (const QString& path : download.import ? download.received : QStringList())
            RemoveFile(path);
    });
    if (download.failed)
        ServiceMessage(text::DeviceNotReady);
    else if (download.import && !download.received.isEmpty())
        call.block.text = ImportFetchedFiles(Importable(download.received));
    return !download.failed;
}
