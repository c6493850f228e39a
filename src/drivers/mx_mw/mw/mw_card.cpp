#include "drivers/mx_mw/mw/mw_card.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/time/calendar.h"
#include "common/time/clock.h"
#include "drivers/mx_mw/mw/mw_link.h"
#include "engine/devices/texts.h"
#include "engine/ftp/ftp_connection.h"
#include "engine/settings/messages/messages.h"

namespace {

constexpr int EnoughKilobytes = 20000;
constexpr int BytesPerKilobyte = 1024;
constexpr int RecordingChecks = 10;
constexpr int RecordingPause = 1000;
constexpr char DataFiles[] = "*.mxd";

} // namespace

std::optional<MWCardSpace> ReadMWCardSpace(int index)
{
    // "15000/250000"
    const QByteArray space = QueryMW(index, "ME 0");
    const qsizetype slash = space.indexOf('/');
    if (slash < 0)
        return std::nullopt;
    return MWCardSpace{LeadingInt(space), LeadingInt(space.mid(slash + 1))};
}

bool CheckMWCard(int index)
{
    const RecorderReply reply = AskRecorder(index, "ME 0");
    return reply.IsList() && !reply.lines.isEmpty();
}

bool CleanupMWCard(const DriverCall& call, const MWDeviceConfig& settings)
{
    const std::optional<MWCardSpace> space = ReadMWCardSpace(call.index);
    if (!space)
        return false;
    if (space->freeKilobytes > EnoughKilobytes)
        return true;
    const WaitCursor waitCursor;
    FTPConnection connection;
    FTPFolder folder;
    if (!OpenMWFiles(call, settings, connection) || !connection.ListFiles({}, DataFiles, &folder))
        return false;
    std::ranges::stable_sort(folder.files, {}, &FTPFileInfo::lastWriteTime);
    std::int64_t freeKilobytes = space->freeKilobytes;
    for (const FTPFileInfo& file : folder.files) {
        if (freeKilobytes >= EnoughKilobytes)
            break;
        if (connection.DeleteFile(folder.PathOf(file.name)))
            freeKilobytes += static_cast<std::int64_t>(file.size / BytesPerKilobyte);
    }
    return true;
}

bool WaitForMWRecording(const DriverCall& call, MWDeviceConfig& settings)
{
    for (int check = 0; check < RecordingChecks; ++check) {
        if (check > 0)
            SleepMilliseconds(RecordingPause);
        if (GetMWStatus(call.index).Has(MWState::Recording))
            return true;
    }
    const TimeValue now = GetLocalTimeSeconds();
    if (std::abs(now - settings.lastCardMessage) > SecondsPerDay) {
        AddDeviceMessage(MessageKind::DeviceBackupInactive, {}, call.index);
        settings.lastCardMessage = now;
    }
    return false;
}

bool OpenMWFiles(const DriverCall& call, const MWDeviceConfig& settings, FTPConnection& connection)
{
    if (connection.Open(call.device.netAddress, FTPConnection::DefaultPort, settings.user, settings.password))
        return true;
    if (!call.block.quiet)
        ServiceMessage(text::DeviceNotReady);
    return false;
}

DeviceStatus DownloadMWFiles(const DriverCall& call, const MWDeviceConfig& settings)
{
    FTPConnection connection;
    const bool connected = [&] {
        const WaitCursor waitCursor;
        return OpenMWFiles(call, settings, connection);
    }();
    if (connected)
        call.block.text = connection.DownloadAndImport({}, DataFiles, {});
    return DEV_STATUS_CONTINUE;
}
