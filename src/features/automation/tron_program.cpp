#include "features/automation/tron_call.h"

#include "common/binary_io.h"
#include "common/connector.h"
#include "common/system/gui_call.h"
#include "common/system/program_folders.h"
#include "common/system/utf8.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/program_control.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "platform/code_page.h"

namespace {

bool GetVersion(TronCall& call)
{
    call.SetInt("major", 2);
    call.SetInt("minor", 1);
    return true;
}

bool LockRight(TronCall& call)
{
    ChangeUsers([right = call.Int("right")](UserAdministration& users) {
        if (right == 0)
            users.deniedRights.clear();
        else
            users.deniedRights.push_back(static_cast<Right>(right));
    });
    return true;
}

bool CheckRight(TronCall& call)
{
    call.SetInt("granted", CheckUserRight(static_cast<Right>(call.Int("right")), nullptr, DeniedRights::Ignore));
    return true;
}

bool SetQuietExit(TronCall&)
{
    Connected<ProgramControl>().SetQuietExit();
    return true;
}

bool GetDirectories(TronCall& call)
{
    constexpr int PathSize = 261;
    const ProgramFolders folders = GetProgramFolders();
    const BatchSession& session = Connected<BatchSession>();
    ByteWriter record;
    for (const QString& path :
         {folders.projects, folders.math, folders.imports, folders.exports, folders.setups, folders.layouts,
          Settings()->folders.templates, folders.scripts, folders.batchSessions, folders.batchDatabase,
          session.SessionFile(), session.DatabaseFile(), Connected<BatchFiles>().OpenDatabaseFile()})
        record.PutBytes(path.toUtf8().left(PathSize - 1).leftJustified(PathSize, '\0'));
    call.SetBytes("record", record.Bytes());
    return true;
}

bool GetDeviceInfo(TronCall& call)
{
    constexpr int RecordSize = 10156;
    constexpr int NameSize = 30;
    constexpr int CommentSize = 100;
    if (!IsConfiguredDevice(call.Int("index")))
        return true;
    const DeviceInterfaceData& device = GetDevice(call.Int("index"));
    ByteWriter record;
    for (const std::int32_t word : {static_cast<int>(device.type), device.specifier, int{device.active},
                                    int{device.inUse.load()}, static_cast<int>(device.interfaceType), device.channels})
        record.Put(word);
    record.PutBytes(ToCodePage(device.name).leftJustified(NameSize, '\0', true));
    record.PutText(device.comment, CommentSize);
    call.SetBytes("record", record.Bytes().leftJustified(RecordSize, '\0'));
    return true;
}

bool GetComPortSettings(TronCall& call)
{
    constexpr int RecordSize = 132;
    const int index = call.Int("index");
    if (index < 0 || index >= ComPortCount)
        return true;
    const LineSettings& line = FindComPort(index + 1)->Settings();
    ByteWriter record;
    for (const std::int32_t word : {line.baudRate, static_cast<int>(line.parity), line.dataBits,
                                    static_cast<int>(line.stopBits), static_cast<int>(line.handshake)})
        record.Put(word);
    call.SetBytes("record", record.Bytes().leftJustified(RecordSize, '\0'));
    return true;
}

/// Where the fields of a command record lie.
enum CommandField {
    CodeField = 0,
    QuietField = 4,
    StatusField = 8,
    DeviceField = 12,
    TimeField = 16,
    HandledField = 24,
    ValueField = 28,
    ParameterField = 36,
    TextField = 40,
    RangeEndField = 312,
    SecondParameterField = 320,
    CommandRecordSize = 396,
};

/// Some commands need what no record can carry, and others would take a device from under the measurement.
bool MayRun(const DeviceCommandBlock& block)
{
    static const QList<DeviceCommand> NeedMore{
        DEV_CMD_GET_CHANNEL_RANGE, DEV_CMD_SET_DEVICE_PARAMETERS, DEV_CMD_COPY_SETTINGS, DEV_CMD_INIT_DRIVER,
        DEV_CMD_SHUTDOWN,          DEV_CMD_FREE_DEVICE_DATA,      DEV_CMD_GET_DATA,      DEV_CMD_WRITE_OUTPUTS,
        DEV_CMD_KEEP_ALIVE};
    static const QList<DeviceCommand> OnlyWhileIdle{DEV_CMD_PREPARE_MEASUREMENT,
                                                    DEV_CMD_END_MEASUREMENT,
                                                    DEV_CMD_SET_DEFAULTS,
                                                    DEV_CMD_READ_LOCAL_CONFIG,
                                                    DEV_CMD_OPEN,
                                                    DEV_CMD_CLOSE,
                                                    DEV_CMD_RECONNECT};
    const bool onRecordedData = block.code >= DEV_CMD_FILE_OPEN && block.code <= DEV_CMD_FILE_CLOSE_WRITE;
    return IsConfiguredDevice(block.deviceIndex) && !onRecordedData && !NeedMore.contains(block.code) &&
           !(IsDeviceInUse(block.deviceIndex) && OnlyWhileIdle.contains(block.code));
}

bool ShowsDialog(DeviceCommand code)
{
    return code == DEV_CMD_SETTINGS_DIALOG || code == DEV_CMD_SETUP_EDIT || code == DEV_CMD_SEND_USER_COMMAND;
}

bool RunDeviceCommand(TronCall& call)
{
    QByteArray record = call.Bytes("command").leftJustified(CommandRecordSize, '\0', true);
    char* bytes = record.data();
    DeviceCommandBlock block(LoadLe<DeviceCommand>(bytes + CodeField), LoadLe<std::int32_t>(bytes + DeviceField));
    block.quiet = bytes[QuietField] != 0;
    block.time = block.rangeStart = LoadLe<double>(bytes + TimeField);
    block.value = LoadLe<double>(bytes + ValueField);
    block.rangeEnd = LoadLe<double>(bytes + RangeEndField);
    block.parameter = LoadLe<std::int32_t>(bytes + ParameterField);
    block.secondParameter = LoadLe<std::int32_t>(bytes + SecondParameterField);
    block.bytes = record.mid(TextField, RangeEndField - TextField).constData();
    block.text = block.fileName = DecodeEither(block.bytes);

    const std::shared_ptr<CProject> project = call.Text("project").isEmpty() ? nullptr : FindTronProject(block.text);
    std::optional<WorkForOthers::Interruption> forUser;
    if (ShowsDialog(block.code))
        forUser.emplace();
    if (MayRun(block))
        ProcessDeviceCommand(project.get(), block);
    else
        block.status = DEV_STATUS_ERROR;
    StoreLe<std::int32_t>(bytes + StatusField, static_cast<int>(block.status));
    StoreLe<std::int32_t>(bytes + HandledField, block.handled);
    call.SetBytes("record", record);
    return true;
}

constexpr TronMethod Methods[] = {
    {"GetVersion", "", "major:i minor:i", GetVersion},
    {"LockRight", "right:i", "", LockRight},
    {"CheckRight", "right:i", "granted:i", CheckRight},
    {"SetQuietExit", "", "", SetQuietExit},
    {"GetDirectories", "size:i", "record:ay", GetDirectories},
    {"GetDeviceInfo", "index:i size:i", "record:ay", GetDeviceInfo},
    {"GetComPortSettings", "index:i size:i", "record:ay", GetComPortSettings},
    {"DeviceCommand", "project:s size:i command:ay", "record:ay", RunDeviceCommand},
};

} // namespace

TronMethods TronProgramMethods()
{
    return Methods;
}
