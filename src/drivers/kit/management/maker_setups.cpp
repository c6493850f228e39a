#include "drivers/kit/management/maker_setups.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/management/texts.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"
#include "engine/project/file/texts.h"
#include "engine/settings/startup/program_paths.h"

namespace {

/// A setup file of this program's own form is handed over without its header.
std::optional<ExternalEdit> MakeExternalEdit(const QString& path, DeviceType type, const QString& extension)
{
    ExternalEdit edit{ExternalEditState::FileInPlace, type, path, path};
    if (GetFileExtension(path).compare(GetDeviceTypeInfo(type).setupExtension, Qt::CaseInsensitive) != 0)
        return edit;
    const std::optional<QByteArray> content = ReadWholeFile(path);
    const std::optional<QByteArrayView> data = content ? FindDeviceSetupData(*content) : std::nullopt;
    edit.externalState = ExternalEditState::ConvertedFile;
    edit.toolFile = JoinPath(GetProgramPath(ProgramPath::TemporaryFolder), GetFileBaseName(path) + '.' + extension);
    return data && WriteWholeFile(edit.toolFile, *data) ? std::optional(edit) : std::nullopt;
}

} // namespace

SetupPart AskSetupPart()
{
    switch (ShowRequestDialog3(text::ZelkMessage, text::SelectSetupPart, text::CompleteSetup, text::StandardSetup,
                               text::BaseSetup)) {
    case REQ_YES:
        return SetupPart::Complete;
    case REQ_ALTERNATIVE:
        return SetupPart::Standard;
    case REQ_NO:
        return SetupPart::Base;
    default:
        return SetupPart::None;
    }
}

DeviceStatus ToDeviceStatus(TransferResult result)
{
    if (result == TransferResult::Done)
        return DEV_STATUS_CONTINUE;
    return result == TransferResult::Cancelled ? DEV_STATUS_CANCELLED : DEV_STATUS_EXCEPTION;
}

DeviceStatus EditInMakerProgram(const DriverCall& call, DeviceType type, const MakerProgram& program)
{
    const auto reportMissing = [&program] {
        ShowMessage(LoadResourceText(program.notFound) + program.path);
        return DEV_STATUS_EXCEPTION;
    };
    if (!FileExists(program.path))
        return reportMissing();
    if (call.block.fileName.isEmpty())
        call.block.fileName = SelectDeviceSetupFile(call.index, text::EditSetup, program.patterns);
    if (call.block.fileName.isEmpty())
        return DEV_STATUS_CANCELLED;
    const QString& path = call.block.fileName;
    const std::optional<ExternalEdit> edit =
        FileExists(path) ? MakeExternalEdit(path, type, program.extension) : std::nullopt;
    if (!edit) {
        ServiceMessageText(Format("%s\n%s", text::CannotOpenFile, path));
        return DEV_STATUS_EXCEPTION;
    }
    return StartExternalEdit(program.path, *edit) ? DEV_STATUS_CANCELLED : reportMissing();
}
