#include "engine/acquisition/messages/da_message.h"

#include "common/binary_io.h"
#include "common/files/texts.h"
#include "common/format.h"
#include "common/numbers/crc16.h"
#include "common/strings/stored_text.h"
#include "common/time/time_text.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/devices/table/device_id.h"
#include "engine/devices/texts.h"

#include <QList>

#include <algorithm>

namespace {

constexpr bool NamesDevice = true;

struct KindInfo {
    MessageKind kind;
    Text text;
    MessageGroup group;
    bool namesDevice = false;
};

constexpr KindInfo Kinds[] = {
    {MessageKind::DeviceNotReady, text::DeviceNotReady, MessageGroup::Device, NamesDevice},
    {MessageKind::DeviceOk, text::MessageDeviceOk, MessageGroup::AllClear, NamesDevice},
    {MessageKind::TransmissionIncomplete, text::MessageTransmissionIncomplete, MessageGroup::Device, NamesDevice},
    {MessageKind::ChecksumError, text::MessageChecksumError, MessageGroup::Device, NamesDevice},
    {MessageKind::Autostart, text::MessageAutostart, MessageGroup::Autostart},
    {MessageKind::DeviceConfigurationReadError, text::MessageDeviceConfigurationReadError, MessageGroup::Device,
     NamesDevice},
    {MessageKind::HistoryBufferMemoryError, text::MessageHistoryBufferMemoryError, MessageGroup::System},
    {MessageKind::DiskWriteError, text::MessageDiskWriteError, MessageGroup::File},
    {MessageKind::AlarmReferenceLoadError, text::MessageAlarmReferenceLoadError, MessageGroup::File},
    {MessageKind::MessageFileModified, text::MessageFileModified, MessageGroup::File},
    {MessageKind::EmailError, text::MessageEmailError, MessageGroup::System},
    {MessageKind::SmsError, text::MessageSmsError, MessageGroup::System},
    {MessageKind::AuditTrailWriteError, text::MessageAuditTrailWriteError, MessageGroup::File},
    {MessageKind::ProjectDataWriteError, text::MessageProjectDataWriteError, MessageGroup::File},
    {MessageKind::SystemInformation, text::MessageSystemInformation, MessageGroup::System},
    {MessageKind::DeviceReportsError, text::MessageDeviceReportsError, MessageGroup::Device, NamesDevice},
    {MessageKind::ProjectLoadError, text::MessageProjectLoadError, MessageGroup::File},
    {MessageKind::ProjectStartError, text::MessageProjectStartError, MessageGroup::Device},
    {MessageKind::ScriptError, text::MessageScriptError, MessageGroup::Script},
    {MessageKind::CentralServerUnavailable, text::MessageCentralServerUnavailable, MessageGroup::System},
    {MessageKind::AlternativeDataReturned, text::MessageAlternativeDataReturned, MessageGroup::File},
    {MessageKind::SavingToAlternativeDrive, text::MessageSavingToAlternativeDrive, MessageGroup::File},
    {MessageKind::AlternativeDriveWriteError, text::MessageAlternativeDriveWriteError, MessageGroup::File},
    {MessageKind::DiskFull, text::DiskFull, MessageGroup::File},
    {MessageKind::LowOnDiskSpace, text::MessageLowOnDiskSpace, MessageGroup::File},
    {MessageKind::DeviceSettingError, text::MessageDeviceSettingError, MessageGroup::Device},
    {MessageKind::AlternativeFileReturned, text::MessageAlternativeFileReturned, MessageGroup::File},
    {MessageKind::WritingSuccessful, text::MessageWritingSuccessful, MessageGroup::AllClear},
    {MessageKind::RemoteConnectionLost, text::MessageRemoteConnectionLost, MessageGroup::System},
    {MessageKind::DataGapFilled, text::MessageDataGapFilled, MessageGroup::AllClear},
    {MessageKind::BatchFileError, text::MessageBatchFileError, MessageGroup::File},
    {MessageKind::RemoteServerShutdown, text::MessageRemoteServerShutdown, MessageGroup::System},
    {MessageKind::DeviceSuspended, text::MessageDeviceSuspended, MessageGroup::Device, NamesDevice},
    {MessageKind::SetupSendError, text::MessageSetupSendError, MessageGroup::Device},
    {MessageKind::RemoteReconnected, text::MessageRemoteReconnected, MessageGroup::AllClear},
    {MessageKind::AuditTrailOk, text::MessageAuditTrailOk, MessageGroup::AllClear},
    {MessageKind::CentralServerOk, text::MessageCentralServerOk, MessageGroup::AllClear},
    {MessageKind::TimeSet, text::MessageTimeSet, MessageGroup::AllClear, NamesDevice},
    {MessageKind::DeviceBackupInactive, text::MessageDeviceBackupInactive, MessageGroup::Device, NamesDevice},
    {MessageKind::RemoteServerPortError, text::MessageRemoteServerPortError, MessageGroup::System},
    {MessageKind::WebServerPortError, text::MessageWebServerPortError, MessageGroup::System},
    {MessageKind::NotEnoughMemory, text::MessageNotEnoughMemory, MessageGroup::System},
    {MessageKind::DeviceMediaFull, text::MessageDeviceMediaFull, MessageGroup::Device, NamesDevice},
    {MessageKind::SuspendedDevicesError, text::MessageSuspendedDevicesError, MessageGroup::Device},
    {MessageKind::SqlError, text::MessageSqlError, MessageGroup::System},
    {MessageKind::SqlOk, text::MessageSqlOk, MessageGroup::AllClear},
    {MessageKind::RmsServerPortError, text::MessageRmsServerPortError, MessageGroup::Device},
    {MessageKind::TagNotSupported, text::MessageTagNotSupported, MessageGroup::Device},
    {MessageKind::SerialNumberMismatch, text::MessageSerialNumberMismatch, MessageGroup::AllClear},
};

KindInfo InfoOfKind(MessageKind kind)
{
    const auto* found = std::ranges::find(Kinds, kind, &KindInfo::kind);
    return found != std::end(Kinds) ? *found : KindInfo{kind, {}, MessageGroup::System};
}

constexpr std::int32_t FileVersion = 2;
constexpr std::int32_t FirstVersionWithCrc = 2;
constexpr std::int32_t MostRecords = 10000; ///< that the settings allow
constexpr qsizetype RecordSize = 40;
constexpr qsizetype CheckedSize = 34;
constexpr qsizetype ReservedAfterTime = 8;
constexpr qsizetype ReservedAfterFlags = 5;
constexpr qsizetype ReservedBeforeCrc = 4;
constexpr std::uint8_t HasTextFlag = 0x1;

std::uint8_t FlagsOf(const DAMessage& message)
{
    return message.text.isEmpty() ? 0 : HasTextFlag;
}

void WriteRecord(ByteWriter& file, const DAMessage& message)
{
    file.Put<double>(message.time);
    file.PutZeros(ReservedAfterTime);
    file.Put<MessageKind>(message.kind);
    file.Put<std::int32_t>(message.deviceType);
    file.Put<std::int32_t>(message.deviceNumber);
    file.Put<std::uint8_t>(FlagsOf(message));
    file.PutZeros(ReservedAfterFlags);
    const std::uint16_t crc = ComputeCrc16(QByteArrayView(file.Bytes()).last(CheckedSize));
    file.PutZeros(ReservedBeforeCrc);
    file.Put<std::uint16_t>(crc);
}

struct StoredRecord {
    DAMessage message;
    bool hasText = false;
    bool crcMatches = false;
};

StoredRecord ReadRecord(QByteArrayView bytes)
{
    ByteReader fields(bytes);
    StoredRecord record;
    record.message.time = fields.Get<double>();
    fields.Skip(ReservedAfterTime);
    record.message.kind = fields.Get<MessageKind>();
    record.message.deviceType = fields.Get<std::int32_t>();
    record.message.deviceNumber = fields.Get<std::int32_t>();
    record.hasText = (fields.Get<std::uint8_t>() & HasTextFlag) != 0;
    fields.Skip(ReservedAfterFlags + ReservedBeforeCrc);
    record.crcMatches = fields.Get<std::uint16_t>() == ComputeCrc16(bytes.first(CheckedSize));
    return record;
}

} // namespace

MessageGroup GroupOfMessageKind(MessageKind kind)
{
    return InfoOfKind(kind).group;
}

MessageTexts FormatMessage(const DAMessage& message)
{
    const KindInfo info = InfoOfKind(message.kind);
    MessageTexts texts{FormatDateTime(message.time), LoadResourceText(info.text), message.text};
    if (info.namesDevice && message.deviceType != 0)
        texts.text.prepend(
            Format("%s-%d ", GetDeviceTypeName(static_cast<DeviceType>(message.deviceType)), message.deviceNumber));
    if (message.kind == MessageKind::Autostart)
        texts.kind = "*** " + texts.kind + " ***";
    return texts;
}

QByteArray MessageNotification(const DAMessage& message)
{
    return FormatStored("%lf,%d,%d,%d,%d,0,0,0\n%s\n", message.time, message.kind, message.deviceType,
                        message.deviceNumber, FlagsOf(message), message.text);
}

QByteArray EncodeMessageFile(const std::deque<DAMessage>& messages)
{
    ByteWriter file;
    file.Put<std::int32_t>(FileVersion);
    file.Put<std::int32_t>(static_cast<std::int32_t>(messages.size()));
    QString lines;
    for (const DAMessage& message : messages) {
        WriteRecord(file, message);
        if (!message.text.isEmpty())
            lines.append(message.text).append('\n');
        if (message.kind == MessageKind::Retired) // Readers skip a line after it.
            lines.append('\n');
    }
    file.PutBytes(ToStoredText(lines));
    return file.Bytes();
}

MessageFile DecodeMessageFile(const QByteArray& contents)
{
    ByteReader reader(contents);
    const bool hasCrc = reader.Get<std::int32_t>() >= FirstVersionWithCrc;
    const auto count = reader.Get<std::int32_t>();
    if (count > MostRecords)
        return {};

    MessageFile file;
    file.modified = !reader.IsOk() || count < 0 || reader.Remaining() < count * RecordSize;
    const QList<QByteArray> lines = contents.mid(reader.Position() + count * RecordSize).split('\n');
    qsizetype nextLine = 0;
    for (std::int32_t i = 0; i < count && reader.Remaining() >= RecordSize; ++i) {
        StoredRecord record = ReadRecord(reader.GetBytes(RecordSize));
        // A damaged record takes its line too, so that the texts behind it stay with their messages.
        if (record.hasText)
            record.message.text = FromStoredText(lines.value(nextLine++)).section('\r', 0, 0);
        if (record.message.kind == MessageKind::Retired)
            ++nextLine;
        if (hasCrc && !record.crcMatches)
            file.modified = true;
        else
            file.messages.push_back(std::move(record.message));
    }
    return file;
}
