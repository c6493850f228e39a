#include "engine/project/thermal/project_images.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/strings/stored_text.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/hooks/batch_files.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/thermal/image_file_names.h"

#include <algorithm>

namespace {

/// "IRDEMO - 1" is no part of "IRDEMO - 11".
bool ContainsName(const QString& text, const QString& deviceName)
{
    const qsizetype start = text.indexOf(deviceName);
    const qsizetype end = start + deviceName.size();
    return start >= 0 && (end == text.size() || !text[end].isDigit());
}

/// The exact name wins, since it may begin with that of another device.
const StoredImages* ImagesOfDevice(const std::vector<StoredImages>& images, const QString& deviceName)
{
    auto found = std::ranges::find(images, deviceName, &StoredImages::device);
    if (found == images.end()) {
        found = std::ranges::find_if(images, [&](const StoredImages& entry) {
            return !entry.device.isEmpty() && ContainsName(deviceName, entry.device);
        });
    }
    return found == images.end() ? nullptr : &*found;
}

/// The exact name wins, since that of another device may begin with it.
QString FileOfDevice(const QStringList& files, const QString& deviceName)
{
    const auto find = [&](auto matches) {
        const auto found = std::ranges::find_if(files, matches);
        return found == files.end() ? QString() : *found;
    };
    const QString exact = find([&](const QString& file) { return GetFileBaseName(file).endsWith(deviceName); });
    return exact.isEmpty()
               ? find([&](const QString& file) { return ContainsName(GetFileNameOfPath(file), deviceName); })
               : exact;
}

bool IsCamera(const ScanDeviceEntry& entry)
{
    return entry.use == ScanDeviceUse::Channels && IsThermalCameraType(entry.deviceType);
}

/// Takes a camera as it was recorded, or else as it is now.
void Describe(const ScanDeviceEntry& entry, RecordedCamera& camera, std::vector<DeviceId>& inputs)
{
    const std::unique_ptr<ThermalDriverSettings> recorded =
        entry.identification.isEmpty() ? nullptr
                                       : ReadThermalSettings(entry.deviceType, ToStoredText(entry.identification));
    const ThermalDriverSettings* settings = recorded.get();
    if (!settings && IsConfiguredDevice(entry.deviceIndex))
        settings = dynamic_cast<const ThermalDriverSettings*>(GetDevice(entry.deviceIndex).driverSettings.get());
    if (!settings)
        return;
    if (!settings->RecordsImages())
        camera.sourceKind = ThermalSourceKind::FieldData;
    std::ranges::copy(settings->InputDevices(), std::back_inserter(inputs));
}

const ScanDeviceEntry* FindEntry(const CProject& project, const QString& deviceName)
{
    const auto isDevice = [&](const ScanDeviceEntry& entry) {
        return entry.use == ScanDeviceUse::Channels && GetDeviceName(entry.deviceType, entry.specifier) == deviceName;
    };
    const auto found = std::ranges::find_if(project.scanDevices, isDevice);
    return found == project.scanDevices.end() ? nullptr : &*found;
}

/// The driver reads them from the text that it gave when the project was recorded.
void TakeDeviceSettings(ThermoViewSettings& settings)
{
    const ScanDeviceEntry* entry = settings.project ? FindEntry(*settings.project, settings.deviceName) : nullptr;
    if (!entry || entry->identification.isEmpty())
        return;
    if (const auto recorded = ReadThermalSettings(entry->deviceType, ToStoredText(entry->identification)))
        recorded->DescribeRecording(settings);
}

void LocateInBatchFile(ThermoViewSettings& settings)
{
    if (!settings.project || settings.project->settings.origin != ProjectOrigin::BatchFile)
        return;
    const QString& recording =
        settings.containerEntryName.isEmpty() ? settings.deviceName : settings.containerEntryName;
    const std::vector<StoredImages> all = Connected<BatchFiles>().ImagesOf(*settings.project);
    if (const StoredImages* images = ImagesOfDevice(all, recording)) {
        settings.readStart = images->offset;
        settings.readLength = images->size;
    }
}

} // namespace

bool HasThermalCamera(const CProject& project)
{
    return std::ranges::any_of(project.scanDevices, IsCamera);
}

std::vector<RecordedCamera> CamerasWithImages(const CProject& project)
{
    std::vector<RecordedCamera> cameras;
    std::vector<DeviceId> inputs;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (!IsCamera(entry))
            continue;
        cameras.push_back({{entry.deviceType, entry.specifier}});
        Describe(entry, cameras.back(), inputs);
    }
    std::erase_if(cameras, [&](const RecordedCamera& camera) { return std::ranges::count(inputs, camera.device) > 0; });
    return cameras;
}

QString FindImageFile(const CProject& project, const QString& deviceName)
{
    if (project.settings.origin == ProjectOrigin::BatchFile) {
        const std::vector<StoredImages> images = Connected<BatchFiles>().ImagesOf(project);
        return ImagesOfDevice(images, deviceName) ? project.files.dataFile.Get() : QString();
    }
    const QString dataFile = project.files.dataFile;
    const QStringList files = ListIRImageFiles(dataFile);
    // That of the only camera that records does not tell its name.
    const bool isUnnamed =
        files.size() == 1 && GetFileBaseName(files.first()).size() == GetFileBaseName(dataFile).size();
    return isUnnamed || (files.size() == 1 && GetThermalDevices(project).size() == 1) ? files.first()
                                                                                      : FileOfDevice(files, deviceName);
}

ImageIndexResult LoadProjectImages(ThermoViewSettings& settings, bool countOnly)
{
    TakeDeviceSettings(settings);
    if (settings.sourceKind == ThermalSourceKind::FieldData) {
        settings.imageCount = settings.fieldSource ? settings.fieldSource->ImageCount() : 0;
        return settings.fieldSource ? ImageIndexResult::Ok : ImageIndexResult::Failed;
    }
    LocateInBatchFile(settings);
    return settings.LoadImageIndex(countOnly);
}
