#include "engine/devices/config/device_files.h"

#include "common/files/crc_trailer.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"
#include "engine/settings/files/file_selection.h"

#include <algorithm>

void DumpDeviceBufferToFile(int index, int count, int category)
{
    if (!IsTraceCategoryOn(category))
        return;
    const DeviceInterfaceData& device = GetDevice(index);
    const QByteArrayView reply(device.scanBuffer.data(),
                               std::clamp<qsizetype>(count, 0, std::ssize(device.scanBuffer)));
    WriteFileWithCrc(JoinPath(GetProgramFolders().logging, device.name + ".bin"), reply, false);
}

QString SelectDeviceSetupFile(int index, Text title, const QString& patternSuffix)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (const QString& locked = device.lockedSetup; !locked.isEmpty()) {
        if (FileExists(locked))
            return locked;
        ShowFileNotFound(locked);
        return {};
    }
    const QString extension = GetDeviceTypeInfo(device.type).setupExtension;
    return ChooseFile({.title = title,
                       .startFolder = GetProgramFolders().setups,
                       .description = text::SetupFiles,
                       .pattern = "*." + extension + patternSuffix,
                       .defaultExtension = extension});
}
