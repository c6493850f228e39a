#include "engine/project/import/data_import.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/project/dataops/copying/range_copy.h"
#include "engine/project/file/file_names.h"
#include "engine/project/import/texts.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/tokens/variables.h"
#include "engine/settings/program/settings.h"

#include <algorithm>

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

bool IsSameInput(const Channel* first, const Channel* second)
{
    return first->settings.deviceType == second->settings.deviceType &&
           first->settings.inputName == second->settings.inputName;
}

/// For each channel of the base project, by position, the number of the imported channel with its input. Empty when the
/// data are in its order already, or when the two have other inputs, which then go by their places.
std::vector<int> FindOrigins(const CProject& base, const CProject& imported)
{
    std::vector<Channel*> left = imported.layout.order;
    if (std::ranges::equal(base.layout.order, left, IsSameInput))
        return {};
    std::vector<int> origins(base.channels.Count());
    for (const Channel* channel : base.layout.order) {
        // The minimum and the maximum of an input share its name.
        const auto origin = std::ranges::find_if(left, [=](const Channel* each) { return IsSameInput(channel, each); });
        if (origin == left.end())
            return {};
        origins[channel->number - 1] = (*origin)->number;
        left.erase(origin);
    }
    return origins;
}

bool ArrangeData(const CProject& base, const CProject& imported)
{
    const QString file = imported.files.dataFile;
    const std::vector<int> origins = FindOrigins(base, imported);
    return origins.empty() || GetFileSize64(file) == 0 ||
           CopyDataRange(imported, base,
                         {.sourceFile = file,
                          .targetFile = file,
                          .sourceChannels = origins,
                          .flags = {CopyFlag::NoCancel, CopyFlag::Quiet}}) == CopyResult::Copied;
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
    return ArrangeData(base, imported) &&
           SaveProjectFile(base, {.targetPath = imported.files.path}) == SaveResult::Saved &&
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
