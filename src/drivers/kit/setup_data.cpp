#include "drivers/kit/setup_data.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"

QString ChooseSetupToLoad(DeviceType type)
{
    const QString extension = GetDeviceTypeInfo(type).setupExtension;
    return ChooseFile({.title = text::LoadSetupTitle,
                       .startFolder = GetProgramFolders().setups,
                       .description = text::SetupFiles,
                       .pattern = "*." + extension,
                       .defaultExtension = extension});
}

std::optional<QByteArray> ReadSetupData(const QString& path, DeviceType type, SetupHeader header)
{
    File file = OpenFileShared(path, OpenMode::Read, Share::DenyNone, ErrorMode::Show);
    if (!file)
        return std::nullopt;
    const bool fits = ReadDeviceSetupHeader(file, type) == DEV_STATUS_CONTINUE &&
                      (header == SetupHeader::Optional || file.Position() > 0);
    std::optional<QByteArray> data = fits ? file.ReadAll() : std::nullopt;
    if (!data)
        ShowMessage(Format(text::NotASetupOfType, GetDeviceTypeName(type)));
    return data;
}

void SaveSetupDataAs(int index, QByteArrayView data)
{
    const QString path = GetDeviceFileFilter(index, SetupPurpose::Save);
    if (!path.isEmpty() && !WriteDeviceSetupFile(path, GetDevice(index).type, data))
        ShowMessage(Format("%s\n%s", text::OperationFailed, path));
}

void ArchiveSetupData(int index, QByteArrayView data, bool dropExtension)
{
    const DeviceType type = GetDevice(index).type;
    const QString path = MakeTempFileNameWithExt(GetDeviceTypeInfo(type).setupExtension);
    // A file that could not be written shows in the audit record.
    WriteDeviceSetupFile(path, type, data);
    TheAuditTrail().ArchiveDeviceFile(index, path, dropExtension);
    RemoveFile(path);
}

DriverAnswer ShowSetupWithoutDevice(DeviceCommandBlock& block)
{
    if (block.code != DEV_CMD_SETUP_EDIT)
        return NotHandled;
    DeviceInterfaceData none; // It only tells the type.
    none.type = block.deviceType;
    return RunDriverDialog({NoDevice, none, block});
}
