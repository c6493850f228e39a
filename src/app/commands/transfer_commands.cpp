#include "app/commands/commands.h"

#include "app/commands/texts.h"
#include "app/core/device_download.h"
#include "app/core/documents.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/hooks/data_export.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/import/data_import.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/texts.h"
#include "features/import/card/memory_card.h"
#include "workbench/main/command_lock.h"
#include "workbench/texts.h"

#include <algorithm>

namespace {

struct DownloadSource {
    int device = 0;
    bool inUse = false;
};

bool IsOneOf(DeviceType type, std::initializer_list<DeviceType> types)
{
    return std::ranges::count(types, type) > 0;
}

/// The driver's own answer holds; else the device's family decides.
std::optional<DownloadSource> AsDownloadSource(int index)
{
    using enum DeviceType;
    DeviceCommandBlock block(DEV_CMD_MEMORY_IMPORT, index);
    ProcessDeviceCommand(nullptr, block);
    if (block.handled)
        return block.parameter != 0 ? std::optional(DownloadSource{index, block.secondParameter != 0}) : std::nullopt;

    const DeviceInterfaceData& device = GetDevice(index);
    const DeviceType family = GetDeviceFamily(device.type);
    if (IsOneOf(family, {OPUS20, GX20, MW100, OPUS300, PMS}) ||
        (family == W750 && device.interfaceType == InterfaceType::ETHERNET))
        return DownloadSource{index, false};
    if (IsOneOf(family, {DA100, DX100, FX100, DX200, DX1000, DX2000, CX1000, CX2000, DL708, KE2700, XL100, SAVERIS,
                         HLNT, TR7, PWX700}) ||
        IsOneOf(device.type, {IDL100, Model34970A}))
        return DownloadSource{index, device.inUse};
    return std::nullopt;
}

std::optional<DownloadSource> ChooseDownloadSource()
{
    QList<DownloadSource> sources;
    QStringList names;
    for (int index = 0; index < DeviceCount(); ++index) {
        const DeviceInterfaceData& device = GetDevice(index);
        if (const auto source = device.active ? AsDownloadSource(index) : std::nullopt) {
            sources += *source;
            names += device.comment.isEmpty() ? device.name : Format("%s (%s)", device.name, device.comment);
        }
    }
    if (sources.isEmpty()) {
        ServiceMessage(text::NoDownloadDevice);
        return std::nullopt;
    }
    const int row = RunSelectionWindow(names, text::SelectCaption);
    return row < 0 ? std::nullopt : std::optional(sources[row]);
}

void DownloadMemory()
{
    const std::optional<DownloadSource> source = ChooseDownloadSource();
    if (!source)
        return;
    if (source->inUse) {
        ServiceMessage(text::DeviceInUse);
        return;
    }
    const ServiceDeviceStatus service = Connected<RemoteClient>().IsCompanionConnected()
                                            ? Connected<RemoteCommands>().ZClientGetDeviceStatus().value(source->device)
                                            : ServiceDeviceStatus();
    if (service.downloading) {
        ServiceMessage(text::AutomaticDownloadRunning);
        return;
    }
    const CommandLock lock;
    DeviceCommandBlock block(DEV_CMD_DOWNLOAD, source->device);
    block.parameter = service.status;
    RunDeviceDownload(block);
}

void ImportAndOpen(const ImportFilesRequest& request, AuditAction action)
{
    const ImportFilesResult result = ImportFilesIntoProject(request);
    if (result.failed)
        ServiceMessage(text::OperationFailed);
    if (const std::shared_ptr<CProject> project = result.path.isEmpty() ? nullptr : OpenDocumentFile(result.path))
        TheAuditTrail().LogProjectAction(action, project.get());
}

void ImportDeviceFormat()
{
    const QStringList files = SelectImportFiles();
    const std::optional<QString> baseProject = files.isEmpty() ? std::nullopt : AskImportMode();
    if (!baseProject)
        return;
    const CommandLock lock;
    ImportAndOpen({.files = files, .baseProjectPath = *baseProject}, AuditAction::DataImported);
}

void OnMcImport()
{
    const CommandLock lock;
    const bool ranThrough = Guarded("CMainFrame::OnMcImport", [] {
        if (const QString file = DownloadFromMemoryCard(); !file.isEmpty())
            ImportAndOpen({.files = {file}}, AuditAction::MemoryCardImported);
    });
    if (!ranThrough)
        ServiceMessage(text::DeviceNotReady);
}

void ImportAsciiFormat()
{
    const CommandLock lock;
    if (const QString path = ImportAsciiFileAndOpen(); !path.isEmpty())
        OpenDocumentFile(path);
}

void ExportChannelData(CProject& project)
{
    const CommandLock lock;
    if (Connected<DataExport>().ExportProjectData(project, ExportSource::RecordedData))
        TheAuditTrail().LogProjectAction(AuditAction::ChannelDataExported, &project);
}

void ExportLimitExceedings(CProject& project)
{
    const CommandLock lock;
    if (Connected<DataExport>().ExportLimitExceedings(project))
        TheAuditTrail().LogProjectAction(AuditAction::LimitExceedingsExported, &project);
}

} // namespace

void HandleTransferCommands()
{
    HandleCommand(Cmd::DownloadMemory, DownloadMemory);
    HandleCommand(Cmd::ImportDeviceFormat, ImportDeviceFormat);
    HandleCommand(Cmd::ImportMemoryCard, OnMcImport);
    HandleCommand(Cmd::ImportAscii, ImportAsciiFormat);
    if (IsConnected<DataExport>()) {
        HandleProjectCommand(Cmd::ExportChannelData, ExportChannelData);
        HandleProjectCommand(Cmd::ExportLimitExceedings, ExportLimitExceedings);
        HandleProjectCommand(Cmd::ExportReferenceFile, [](CProject& project) {
            Connected<DataExport>().ExportProjectData(project, ExportSource::ReferenceFile);
        });
    }
}
