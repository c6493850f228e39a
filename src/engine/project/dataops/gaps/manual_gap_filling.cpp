#include "engine/project/dataops/gaps/manual_gap_filling.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/texts.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/import/data_import.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"

#include <algorithm>

namespace {

/// The files of one device, converted when a project first needs them.
struct SGFDeviceInfo {
    QString serialNumber;
    QStringList files = {};
    QString converted = {};
};

/// A temporary project; empty when the files cannot be read.
QString Convert(const QStringList& files)
{
    return ImportFilesIntoProject({.files = files, .targetProjectPath = MakeTempFileNameWithExt("pro")}).path;
}

std::vector<std::shared_ptr<CProject>> ChooseOpenProjects()
{
    const std::vector<std::shared_ptr<CProject>> open = ProjectDocuments();
    RowsPrompt prompt{.columns = {"#", LoadResourceText(text::GapSourceProject)}, .checkBoxes = true};
    for (const auto& project : open)
        prompt.rows.append({QString::number(prompt.rows.size() + 1), ShownProjectName(*project)});
    std::vector<std::shared_ptr<CProject>> chosen;
    for (const int row : SelectRows(prompt).value_or(QList<int>()))
        chosen.push_back(open.at(row));
    return chosen;
}

QString SerialNumberOfFile(const QString& file)
{
    // Quiet, since the folder may hold any number of other files.
    const QString path = MakeTempFileNameWithExt("pro");
    std::shared_ptr<CProject> imported =
        ImportDataFile(file, path, {IMPORT_HEADER_ONLY, IMPORT_HIDDEN_PROJECT, IMPORT_QUIET});
    if (!imported)
        return {};
    const QString serialNumber = imported->scanDevices.empty() ? QString() : imported->scanDevices.front().serialNumber;
    RemoveProjectDocument(imported);
    RemoveProjectFile(path, true);
    return serialNumber;
}

/// Nothing when cancelled.
std::optional<std::vector<SGFDeviceInfo>> SortFilesByDevice(const QString& folder)
{
    const WaitCursor wait;
    QStringList files;
    GetSpecificFiles(files, folder, "*.*", {.recurse = true});
    BusyWindow progress(text::AnalysingDeviceFiles, static_cast<double>(files.size()));
    std::vector<SGFDeviceInfo> devices;
    for (int done = 0; const QString& file : files) {
        if (!progress.Update(done++))
            return std::nullopt;
        const QString serialNumber = SerialNumberOfFile(file);
        if (serialNumber.isEmpty())
            continue;
        auto device = std::ranges::find(devices, serialNumber, &SGFDeviceInfo::serialNumber);
        if (device == devices.end())
            device = devices.insert(device, {serialNumber});
        device->files.append(file);
    }
    return devices;
}

/// False ends the whole run.
bool FillFromOwnDevices(CProject& project, std::vector<SGFDeviceInfo>& devices, Flags<GapImportOption> options)
{
    for (SGFDeviceInfo& device : devices) {
        if (std::ranges::count(project.scanDevices, device.serialNumber, &ScanDeviceEntry::serialNumber) == 0)
            continue;
        if (device.converted.isEmpty())
            device.converted = Convert(device.files);
        if (!device.converted.isEmpty() &&
            ImportGapData(project, device.converted, GapImportMode::InteractiveWithoutEndMessage, options) ==
                GapImportResult::Refused)
            return false;
    }
    return true;
}

} // namespace

void FillGapsFromProjects(CProject& project, const QStringList& files, Flags<GapImportOption> options)
{
    for (const QString& file : files) {
        if (ImportGapData(project, file, GapImportMode::Interactive, options) == GapImportResult::Refused)
            return;
    }
}

void FillGapsFromDeviceFiles(CProject& project, const QStringList& files, Flags<GapImportOption> options)
{
    const QString converted = files.isEmpty() ? QString() : Convert(files);
    if (converted.isEmpty())
        return;
    ImportGapData(project, converted, GapImportMode::Interactive, options);
    RemoveProjectFile(converted, true);
}

void MultiGapFilling(Flags<GapImportOption> options)
{
    static QString lastFolder;
    const QString folder = SelectFolder({}, lastFolder);
    if (folder.isEmpty())
        return;
    lastFolder = folder;
    const std::vector<std::shared_ptr<CProject>> projects = ChooseOpenProjects();
    auto devices = projects.empty() ? std::nullopt : SortFilesByDevice(folder);
    if (!devices)
        return;
    for (const auto& project : projects) {
        if (!FillFromOwnDevices(*project, *devices, options))
            break;
    }
    for (const SGFDeviceInfo& device : *devices) {
        if (!device.converted.isEmpty())
            RemoveProjectFile(device.converted, true);
    }
    ShowMessage(text::MultiGapFillingFinished, PromptIcon::Information);
}

std::vector<int> GapCapableDevices(const CProject& project)
{
    std::vector<int> devices;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (IsRunningAnywhere(project) && HasDeviceTrait(entry.deviceType, DeviceTrait::KeepsDataInMemory) &&
            IsConfiguredDevice(entry.deviceIndex))
            devices.push_back(entry.deviceIndex);
    }
    return devices;
}

bool RequestGapDownload(const CProject& project, const std::vector<int>& devices, TimeRange range)
{
    if (!project.IsRemoteView())
        return RequestGapDownload(devices, range);
    QByteArray request = FormatBytes("%lf,%lf\n", range.first, range.last);
    for (const int device : devices)
        request += FormatBytes("%d\n", device);
    return Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_FILL_GAPS, {.text = request});
}

bool RequestGapDownload(const std::vector<int>& devices, TimeRange range)
{
    bool taken = false;
    for (const int device : devices) {
        DeviceCommandBlock block(DEV_CMD_FILL_GAP, device);
        block.rangeStart = range.first;
        block.rangeEnd = range.last;
        block.parameter = 1; // at once
        ProcessDeviceCommand(nullptr, block);
        taken |= block.handled;
    }
    return taken;
}
