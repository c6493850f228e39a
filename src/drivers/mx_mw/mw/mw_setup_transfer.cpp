#include "drivers/mx_mw/mw/mw_setup_transfer.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mw/mw_acquisition.h"
#include "drivers/mx_mw/mw/mw_setup_file.h"
#include "drivers/mx_mw/mw/mw_unit.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/texts.h"

#include <QScopeGuard>

namespace {

DeviceStatus ToStatus(TransferResult result)
{
    if (result == TransferResult::Failed)
        return DEV_STATUS_EXCEPTION;
    return result == TransferResult::Done ? DEV_STATUS_CONTINUE : DEV_STATUS_CANCELLED;
}

/// The lines that set the unit up.
TransferResult ReceiveLines(const DriverCall& call, QByteArray& lines)
{
    const QStringList& names = call.device.channelNames;
    const QByteArray last = names.isEmpty() ? "001" : ToCodePage(names.back());
    const TransferResult result = ReceiveSetupText("FE 0,001," + last + "\r\n", call.index, false);
    if (result != TransferResult::Done)
        return result;
    for (const QByteArray& line : ReadFileToBuffer(ReceivedSetupPath()).split('\n')) {
        if (!line.startsWith("YA") && !line.isEmpty())
            lines += line + '\n';
    }
    return TransferResult::Done;
}

/// A whole setup file, with the table of the unit's modules.
DeviceStatus ReceiveSetupFile(const DriverCall& call, const MWDeviceConfig& settings, const QString& path)
{
    const std::optional<MWDeviceConfig> unit = GetMWConfig(call.index, settings);
    QByteArray lines;
    if (const TransferResult result = unit ? ReceiveLines(call, lines) : TransferResult::Failed;
        result != TransferResult::Done)
        return ToStatus(result);
    std::array<MXSetupModule, MXSlotCount> modules;
    for (int slot = 0; slot < MXSlotCount; ++slot)
        modules[slot].code = MXModuleOf(unit->modules[slot].kind).code;
    File file = OpenFileShared(path, OpenMode::Write);
    const bool written =
        file && WriteDeviceSetupHeader(file, call.device.type, MWModuleTable(modules)) && file.Write(lines);
    file.Close();
    return written && AppendFileCrc(path, false) ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}

/// Has the unit rest while it lives, and the measurement keep away.
class RestingUnit {
public:
    RestingUnit(const DriverCall& call, MWDeviceConfig& settings) : m_call(call), m_settings(settings)
    {
        SuspendOnline(call.index);
        const OpenedDevice opened(call.index);
        if (!opened)
            return;
        m_rests = true;
        m_wasAcquiring = IsMWAcquiring(call.index) == true;
        m_before = StopDAQ(call);
    }

    ~RestingUnit()
    {
        const bool inUse = IsDeviceInUse(m_call.index);
        if (m_rests && (inUse || m_wasAcquiring || !m_before.IsEmpty())) {
            const OpenedDevice opened(m_call.index);
            const bool started = opened && (inUse ? ApplyMWAcquisitionSettings(m_call, m_settings)
                                                  : StartDAQ(m_call, m_settings, m_before));
            if (!opened || !started)
                ServiceMessage(text::DeviceNotReady);
        }
        ResumeDevice(m_call.index);
    }

    RestingUnit(const RestingUnit&) = delete;
    RestingUnit& operator=(const RestingUnit&) = delete;

    explicit operator bool() const { return m_rests; }

private:
    const DriverCall& m_call;
    MWDeviceConfig& m_settings;
    Flags<MWState> m_before;
    bool m_wasAcquiring = false;
    bool m_rests = false;
};

TransferResult SendDifferences(const DriverCall& call, const QString& path, const QByteArray& present)
{
    const QString copy = MakeTempFileName();
    const auto removeCopy = qScopeGuard([&copy] { RemoveFile(copy); });
    QByteArray setup = ReadFileToBuffer(path);
    StripCrcTrailerFromBuffer(setup);
    if (setup.isEmpty() || !WriteWholeFile(copy, setup))
        return TransferResult::Failed;
    return SendSetupFileToDevice(
        copy, call.index,
        {.caption = text::SendingSetup, .agreed = true, .refresh = true, .displayName = path, .skipText = present});
}

} // namespace

DeviceStatus ExportMWSetup(const DriverCall& call, const MWDeviceConfig& settings)
{
    const QString path = MakeTempFileName();
    const auto removeFile = qScopeGuard([&path] { RemoveFile(path); });
    call.block.status = ReceiveSetupFile(call, settings, path);
    AskDeviceSetupFileName(call.block, path);
    return call.block.status;
}

DeviceStatus RestoreMWSetup(const DriverCall& call, MWDeviceConfig& settings)
{
    const int index = call.index;
    if (IsDeviceInUse(index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    const QString path = SelectDeviceSetupFile(index, text::SendSetup);
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    call.block.fileName = path;
    if (!Startup()->masterControl && !VerifyFileCrc(path, CrcCheck::Strict)) {
        ServiceMessage(text::FileWasModified);
        return DEV_STATUS_CANCELLED;
    }
    if (!CheckDeviceSetupFile(path, call.device.type))
        return DEV_STATUS_CANCELLED;
    QByteArray present;
    TransferResult result = ReceiveLines(call, present);
    if (result == TransferResult::Done) {
        const RestingUnit resting(call, settings);
        result = resting ? SendDifferences(call, path, present) : TransferResult::Failed;
    }
    if (result == TransferResult::Failed)
        ServiceMessage(text::OperationFailed);
    return ToStatus(result);
}

DeviceStatus ListMWSetupTags(const DriverCall& call, const MWDeviceConfig& settings)
{
    const QString path = MakeTempFileName();
    const auto removeFile = qScopeGuard([&path] { RemoveFile(path); });
    const bool usesLockedSetup = call.block.parameter != 0 && !call.device.lockedSetup.isEmpty();
    if (!usesLockedSetup) {
        if (const DeviceStatus status = ReceiveSetupFile(call, settings, path); status != DEV_STATUS_CONTINUE)
            return status;
    }
    // "ST001,Boiler   ", and "ST A001,..." for a math channel
    QHash<QString, QString> tags;
    for (const QByteArray& line : ReadFileToBuffer(usesLockedSetup ? call.device.lockedSetup : path).split('\n')) {
        const qsizetype comma = line.indexOf(',');
        if (!line.startsWith("ST") || comma < 0)
            continue;
        const QByteArray channel = line.sliced(2, comma - 2).trimmed();
        tags[channel.startsWith('A') ? FromCodePage(channel) : Format("%02d", channel.toInt())] =
            FromCodePage(line.sliced(comma + 1)).trimmed();
    }
    call.own.setupItems.clear();
    for (const QString& channel : tags.isEmpty() ? QStringList() : call.device.channelNames)
        call.own.setupItems += tags.value(channel);
    return DEV_STATUS_CONTINUE;
}
