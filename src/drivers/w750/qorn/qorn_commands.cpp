#include "drivers/w750/qorn/qorn_commands.h"

#include "common/binary_io.h"
#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/w750/qorn/texts.h"
#include "drivers/w750/w750_driver.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/settings/program/settings.h"

#include <cmath>

namespace {

constexpr int HighestByte = 255;
constexpr int AuditCommentLength = 200;
constexpr double AnswerSeconds = 2;
constexpr double BackupAnswerSeconds = 10;

Text ResultText(int result)
{
    switch (result) {
    case QornAnswer::Done:
        return text::QornUploadSuccessful;
    case QornAnswer::CardError:
        return text::QornCardError;
    case QornAnswer::AccessDenied:
        return text::AccessDenied;
    default:
        return text::OperationFailed;
    }
}

/// Collects bytes, and notes when a number does not fit.
class FunctionWriter {
public:
    void Put(int number)
    {
        fits = fits && number >= 0 && number <= HighestByte;
        bytes.append(static_cast<char>(number));
    }

    void Put(const QORNModuleInput& input)
    {
        Put(static_cast<int>(input.type));
        if (input.type != QornOperand::Constant)
            return Put(input.value > -1 && input.value <= HighestByte + 1 ? static_cast<int>(input.value) : -1);
        char value[sizeof input.value];
        StoreLe(value, input.value);
        bytes.append(value, sizeof value);
    }

    QByteArray bytes;
    bool fits = true;
};

void PutFunction(FunctionWriter& writer, const QORNPLCFunction& function)
{
    writer.Put(function.code);
    writer.Put(static_cast<int>(function.steps.size()));
    for (const int step : function.steps)
        writer.Put(step);
    FunctionWriter entry;
    entry.Put(function.instance);
    entry.Put(0);
    for (const QORNModuleInput& input : function.inputs)
        entry.Put(input);
    for (const QORNModuleOutput& output : function.outputs) {
        entry.Put(static_cast<int>(output.targets.size()));
        for (const QORNModuleOutputTarget& target : output.targets) {
            entry.Put(static_cast<int>(target.type));
            entry.Put(target.number);
        }
    }
    writer.Put(static_cast<int>(entry.bytes.size()) + 1);
    writer.bytes += entry.bytes;
    writer.fits = writer.fits && entry.fits;
}

/// The version that brought a function block.
float RequiredVersion(int functionCode)
{
    constexpr int FirstWideGate = 21;
    constexpr int FirstArithmetic = 23;
    constexpr int LastArithmetic = 26;
    if (functionCode >= FirstArithmetic && functionCode <= LastArithmetic)
        return 4.5F;
    return functionCode >= FirstWideGate && functionCode < FirstArithmetic ? 4.4F : 0;
}

/// The registers hold the text with the bytes of each pair swapped.
QByteArray PasswordField(const QString& password)
{
    constexpr int FieldSize = 8;
    QByteArray field = ToCodePage(password).left(FieldSize).leftJustified(FieldSize, ' ');
    for (int pair = 0; pair < FieldSize; pair += 2)
        std::swap(field[pair], field[pair + 1]);
    return field;
}

int SendConfiguration(int index, const W750DeviceInfo& settings, const QORNConfiguration& configuration)
{
    const OpenedDevice opened(index);
    const std::optional<QByteArray> command = MakeQornConfigurationCommand(configuration, settings);
    if (!opened || !command || !WriteOutputMarkers(index, settings, configuration.markers))
        return QornAnswer::None;
    return W750RunCommand(index, settings, *command, 1, AnswerSeconds).code;
}

void AuditTransfer(int index, const QString& path)
{
    TheAuditTrail().LogDeviceAction(index, Format("%s %s", text::QornFileUploaded, path));
    std::optional<QString> comment;
    if (Settings()->auditTrailFlags.Has(AuditTrailFlag::CommentAfterDeviceSetup))
        comment = ShowInputWindow({text::SetupAuditComment, AuditCommentLength});
    TheAuditTrail().ArchiveDeviceFile(index, path, false, comment.value_or(QString()), AuditAction::DeviceFileUploaded);
}

} // namespace

void ShowQornResult(int result, int deviceIndex)
{
    if (deviceIndex >= 0)
        ServiceMessageText(Format("QORN (%s): %s", GetDevice(deviceIndex).name, ResultText(result)));
    else
        ServiceMessage(ResultText(result));
}

bool CheckQornVersion(const QORNIdentity& identity, float required)
{
    constexpr float Rounding = 0.01F;
    if (required <= identity.version + Rounding)
        return true;
    ServiceMessageText(Format(text::QornVersionTooOld, required));
    return false;
}

std::optional<QByteArray> MakeQornConfigurationCommand(const QORNConfiguration& configuration,
                                                       const W750DeviceInfo& settings)
{
    constexpr int LengthSize = 2;
    constexpr int MaxSize = 10000;
    FunctionWriter writer;
    for (const QORNPLCFunction& function : configuration.functions)
        PutFunction(writer, function);
    writer.Put(0);
    if (writer.bytes.size() % 2 != 0)
        writer.Put(0);
    if (!writer.fits || QornCommandHeaderSize + LengthSize + writer.bytes.size() > MaxSize)
        return std::nullopt;
    QByteArray command = W750BuildAccessCommand(QornCommand::LoadConfiguration, settings);
    command.append(static_cast<char>(writer.bytes.size() >> 8)).append(static_cast<char>(writer.bytes.size()));
    return command + writer.bytes;
}

QByteArray MakeQornBackupCommand(const W750DeviceInfo& settings, QornBackupAction action)
{
    constexpr int ActionPosition = 16;
    constexpr int TextPosition = 28;
    constexpr int SizeBesideText = 40;
    const QByteArray upload = FormatBytes("%s;%s;%s;%s;", settings.ftpUploadServer, settings.ftpUploadUser,
                                          settings.ftpUploadPassword, settings.ftpUploadDirectory);
    QByteArray command = W750BuildAccessCommand(QornCommand::Backup, settings);
    command.resize(ActionPosition, '\0');
    const auto put = [&command](int number) { command.append(static_cast<char>(std::clamp(number, 0, HighestByte))); };
    put(action == QornBackupAction::Start);
    put(action == QornBackupAction::TestUpload ? HighestByte : settings.backupFileSize);
    put(settings.lowDiskSpaceAction);
    put(settings.markerCount);
    command.resize(TextPosition, '\0');
    char* const bytes = command.data();
    StoreLe(bytes + 20, settings.backupSampleRate);
    bytes[24] = settings.ftpUploadEnabled ? 1 : 0;
    StoreLe(bytes + 26, static_cast<std::uint16_t>(settings.ftpUploadPort));
    command += upload + '\0';
    put(settings.markersOnly);
    command.resize(upload.size() + SizeBesideText, '\0');
    return command;
}

QByteArray MakeQornPasswordCommand(const QString& oldPassword, const QString& newPassword)
{
    QByteArray command;
    command.append(static_cast<char>(QornCommand::ChangePassword));
    command.append(static_cast<char>(ToCodePage(oldPassword).size()));
    command.append(static_cast<char>(ToCodePage(newPassword).size()));
    command.append(' ');
    return command + PasswordField(oldPassword) + PasswordField(newPassword);
}

int SendQornBackupCommand(int index, W750DeviceInfo& settings, QornBackupAction action)
{
    const OpenedDevice opened(index);
    if (!opened)
        return QornAnswer::None;
    W750DetectRegisterMap(index, settings);
    const double start = GetPerformanceSeconds();
    const int result =
        W750RunCommand(index, settings, MakeQornBackupCommand(settings, action), 1, BackupAnswerSeconds).code;
    WriteTrace(FloatToString(static_cast<float>(GetPerformanceSeconds() - start)), "QORNSDCmd CheckAnswer time");
    return result;
}

int ChangeQornPassword(int index, W750DeviceInfo& settings, const QString& oldPassword, const QString& newPassword)
{
    const OpenedDevice opened(index);
    if (!opened)
        return QornAnswer::None;
    W750DetectRegisterMap(index, settings);
    return W750RunCommand(index, settings, MakeQornPasswordCommand(oldPassword, newPassword), 1, AnswerSeconds).code;
}

QornDetection FindQornController(int index, W750DeviceInfo& settings)
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    return opened ? DetectQornController(index, settings) : QornDetection();
}

DeviceStatus TransferQornConfiguration(int index, const QString& path)
{
    const std::optional<QORNConfiguration> configuration = ReadQornConfiguration(path);
    if (!configuration)
        return DEV_STATUS_ERROR;
    if (!MakeQornConfigurationCommand(*configuration, {})) {
        ServiceMessageText("The program is too large for the controller, or uses a number above 255.");
        return DEV_STATUS_ERROR;
    }
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return DEV_STATUS_ERROR;
    W750DeviceInfo& settings = W750Driver::SettingsOf(GetDevice(index));
    const QornDetection controller = FindQornController(index, settings);
    for (const QORNPLCFunction& function : configuration->functions) {
        if (controller.found && !CheckQornVersion(controller.identity, RequiredVersion(function.code)))
            return DEV_STATUS_ERROR;
    }
    const bool isSent = controller.found && SendConfiguration(index, settings, *configuration) == QornAnswer::Done;
    if (isSent)
        AuditTransfer(index, path);
    ServiceMessage(isSent ? text::QornUploadSuccessful : text::OperationFailed);
    return isSent ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}
