#include "engine/project/import/data_import.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/import/texts.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/tokens/variables.h"
#include "engine/settings/program/settings.h"

namespace {

bool DoOriginsFit(ProjectOrigin imported, ProjectOrigin base)
{
    using enum ProjectOrigin;
    return imported == base || imported == FileImport || imported == DeviceDownload ||
           (imported == Local && base == DeviceDownload);
}

QString SerialNumberOf(const CProject& project)
{
    return project.scanDevices.empty() ? QString() : project.scanDevices.front().serialNumber;
}

std::optional<Text> FindObjection(const CProject& imported, const CProject& base)
{
    if (imported.layout.storedChannelCount != base.layout.storedChannelCount ||
        !DoOriginsFit(imported.settings.origin, base.settings.origin))
        return text::BaseProjectNotCompatible;
    if (Settings()->auditTrailFlags.Has(AuditTrailFlag::ImportOnlySameSerialNumber) &&
        SerialNumberOf(imported) != SerialNumberOf(base))
        return text::ImportSerialNumberMismatch;
    return std::nullopt;
}

void TakeDescription(CProject& base, const CProject& imported)
{
    ProjectDescription& description = base.settings.description;
    for (int line = 0; line < ProjectCommentCount; ++line) {
        if (const QString& comment = imported.settings.description.comments[line]; !comment.isEmpty())
            description.comments[line] = comment;
    }
    description.additionalInfo = imported.settings.description.additionalInfo;
    base.settings.importInfo = imported.settings.importInfo;
    for (const ProjectVariableInfo& variable : imported.variables.list)
        SetVariable(base, variable.name, variable.value, variable.flags);
    if (!base.scanDevices.empty())
        base.scanDevices.front().serialNumber = SerialNumberOf(imported);
}

/// All that says how the imported data file is to be read.
void TakeRecording(CProject& base, const CProject& imported)
{
    ProjectSettings& settings = base.settings;
    settings.interval = imported.settings.interval;
    const IndexMode channelOrder = settings.format.indexMode;
    settings.format = imported.settings.format;
    settings.format.indexMode = channelOrder;
    settings.measurementStarts.times = imported.settings.measurementStarts.times;
    settings.autoFile.mode = AutoFileMode::Off;
    settings.origin = settings.storedOrigin = ProjectOrigin::FileImport;
    for (ScanDeviceEntry& device : base.scanDevices)
        device.coding.valueFormat = DeviceValueFormat::Float;
    LayoutScanBlock(base);
}

/// True when some are kept.
bool SettleCalibrationData(ZeroMeasurementSettings& calibration)
{
    // A worker does not ask: the thread that would answer may be waiting for it.
    if (!calibration.records.empty() && IsUserInterfaceThread() &&
        ShowRequestDialog(text::ZelkMessage, text::CopyCalibrationData, text::Yes, text::No) == REQ_YES)
        return true;
    calibration.records.clear();
    calibration.selected = ZeroMeasurementSettings().selected;
    return false;
}

bool CopyIfPresent(const QString& source, const QString& target)
{
    return GetFileSize64(source) == 0 || CopyFileRange(source, target) == FILE_OK;
}

/// `base` is a copy in memory, which takes the place of the imported project's file.
bool StoreAsImported(CProject& base, const CProject& imported)
{
    TakeDescription(base, imported);
    TakeRecording(base, imported);
    const bool withCalibration = SettleCalibrationData(base.settings.zeroMeasurement);
    // Two projects of one identity could not be open together.
    base.settings.guid = imported.settings.guid;
    base.settings.serverGuid = imported.settings.serverGuid;
    return SaveProjectFile(base, {.targetPath = imported.files.path}) == SaveResult::Saved &&
           CopyIfPresent(GetLayoutFileName(base), GetLayoutFileName(imported)) &&
           (!withCalibration || CopyIfPresent(GetDerivedFileName(base), GetDerivedFileName(imported)));
}

std::optional<Text> ApplyBaseProject(const CProject& imported, const QString& path)
{
    if (IsSamePath(path, imported.files.path))
        return text::TargetIsBaseProject;
    const std::shared_ptr<CProject> base = CreateProject(OpenKind::Hidden);
    if (OpenProjectWithBackup(*base, path) != ProjectOpenResult::Opened)
        return std::nullopt;
    if (const std::optional<Text> objection = FindObjection(imported, *base))
        return objection;
    return StoreAsImported(*base, imported) ? std::nullopt : std::optional(text::ImportError);
}

} // namespace

QString FinishImportedProject(std::shared_ptr<CProject> project, const QString& baseProjectPath)
{
    if (!project)
        return {};
    const std::optional<Text> failure =
        baseProjectPath.isEmpty() ? std::nullopt : ApplyBaseProject(*project, baseProjectPath);
    const QString path = project->files.path;
    RemoveProjectDocument(project);
    if (!failure)
        return path;
    WriteTrace(LoadResourceText(*failure));
    ServiceMessage(*failure);
    return {};
}
