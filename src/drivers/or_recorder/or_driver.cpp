#include "drivers/or_recorder/or_driver.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/kit/texts.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/startup/program_paths.h"
#include "platform/code_page.h"

#include <QScopeGuard>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace {

constexpr char ValuesRequest[] = "OCD\r\n";
constexpr char StatusRequest[] = "\033S\r\n";
constexpr char SetupRequest[] = "OS\r\n";
constexpr QByteArrayView EndMark = "#END";

constexpr int InputsPerGroup = 8;
constexpr int InputGroups = 2;
/// A channel's number has two places.
constexpr int ChannelNumberLimit = 100;
/// The recorder lists all its channels, however few the device was given.
constexpr int LongestReply = (ChannelNumberLimit + 3) * 40;
constexpr int MostReplyLines = 1000;
constexpr int MostSetupLines = 100'000;
constexpr double SetupTimeout = 5;

struct Columns {
    int first;
    int count;

    QByteArrayView Of(QByteArrayView line) const
    {
        line = line.sliced(std::min<qsizetype>(first, line.size()));
        return line.first(std::min<qsizetype>(count, line.size()));
    }
};

constexpr Columns NameColumns{0, 2};
constexpr Columns ValueColumns{4, 10};
constexpr Columns UnitColumns{13, 2};
constexpr Columns InputColumns{5, InputsPerGroup};

int AnalogCount(const DeviceInterfaceData& device)
{
    return std::max(device.channels, 0);
}

int DigitalInputCount(const DeviceInterfaceData& device)
{
    return device.type == DeviceType::OR1400 && device.digitalInputsSwitch != 0 ? InputGroups * InputsPerGroup : 0;
}

QString DigitalInputName(int input)
{
    return Format("%c%d", 'A' + input / InputsPerGroup, input % InputsPerGroup + 1);
}

QByteArrayView WithoutLineEnd(QByteArrayView line)
{
    return {line.begin(), std::ranges::find_if(line, [](char each) { return each == '\r' || each == '\n'; })};
}

/// Nothing for a line that is not an analog channel's.
std::optional<int> ChannelNumberOf(QByteArrayView line)
{
    const QByteArrayView name = NameColumns.Of(line).trimmed();
    const bool isNumber = !name.isEmpty() && std::ranges::all_of(name, IsAsciiDigit);
    return isNumber ? std::optional(LeadingInt(name)) : std::nullopt;
}

QString UnitOf(QByteArrayView line)
{
    // The recorder has a character set of its own.
    QByteArray unit = UnitColumns.Of(line).toByteArray();
    return FromCodePage(unit.replace('\xE1', '\xB0').replace('\xE3', '\xB5').replace('\xE4', 'e')).trimmed();
}

/// As the recorder writes it. Nothing when a long value, or the stars in place of one, run into its columns.
QByteArrayView RawUnitOf(QByteArrayView line)
{
    const QByteArrayView unit = UnitColumns.Of(line);
    const bool isCovered = unit.isEmpty() || IsAsciiDigit(unit.front()) || QByteArrayView(".*").contains(unit.front());
    return isCovered ? QByteArrayView() : unit.trimmed();
}

class ORPoll : public SteppedPoll {
public:
    /// Takes from the channel table where each numbered line belongs.
    void MapChannels(const DeviceInterfaceData& device)
    {
        m_slots.fill(std::nullopt);
        for (int slot = std::min<int>(AnalogCount(device), std::ssize(device.channelInfo)); slot-- > 0;) {
            if (const std::optional<int> number = ChannelNumberOf(ToCodePage(device.channelInfo[slot].name)))
                m_slots.at(*number) = slot;
        }
    }

private:
    Request MakeRequest(const DriverCall&, int) override { return {ValuesRequest, LongestReply}; }

    Reply TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record) override
    {
        const qsizetype end = received.indexOf(EndMark);
        if (end < 0)
            return Reply::Incomplete;
        for (int slot = 0; slot < call.device.scanChannelCount; ++slot)
            SetScanValue(record, slot, ValueStatus::Error, 0);
        for (QByteArrayView rest = received.first(end); !rest.isEmpty();) {
            const qsizetype length = std::ranges::find(rest, '\n') - rest.begin();
            TakeLine(call, WithoutLineEnd(rest.first(length)), record);
            rest = rest.sliced(std::min(length + 1, rest.size()));
        }
        return Reply::TakenLast;
    }

    void TakeLine(const DriverCall& call, QByteArrayView line, ScanRecord record) const
    {
        const DeviceInterfaceData& device = call.device;
        const QByteArrayView name = NameColumns.Of(line).trimmed();
        if (const std::optional<int> number = ChannelNumberOf(line)) {
            if (const std::optional<int> slot = m_slots.at(*number)) {
                CheckUnit(call, *slot, RawUnitOf(line));
                TakeValue(ValueColumns.Of(line), *slot, record);
            }
        } else if (DigitalInputCount(device) > 0 && (name.startsWith('A') || name.startsWith('B'))) {
            int slot = AnalogCount(device) + (name.front() - 'A') * InputsPerGroup;
            for (const char state : InputColumns.Of(line))
                SetScanValue(record, slot++, ValueStatus::Valid, state == '1');
        }
    }

    /// Somebody may choose another range at the recorder.
    static void CheckUnit(const DriverCall& call, int slot, QByteArrayView unit)
    {
        const QString& known = call.device.channelInfo[slot].description;
        if (unit.isEmpty() || known.isEmpty() || known == QLatin1StringView(unit.data(), unit.size()))
            return;
        std::vector<DeviceChannelInfo> listed = call.device.channelInfo;
        listed[slot].description = QString::fromLatin1(unit);
        KeepsChannelTable(call, listed);
    }

    static void TakeValue(QByteArrayView text, int slot, ScanRecord record)
    {
        const std::optional<double> value = NumberScanner(text).ReadDouble();
        if (value && std::abs(*value) <= std::numeric_limits<float>::max() && !text.contains("***"))
            SetScanValue(record, slot, ValueStatus::Valid, static_cast<float>(*value));
    }

    std::array<std::optional<int>, ChannelNumberLimit> m_slots;
};

ORPoll* PollOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<ORPoll*>(device.driverRuntime.get());
}

void MakeEmptyChannelTable(const DriverCall& call)
{
    const DeviceInterfaceData& device = call.device;
    call.own.scanChannelCount = AnalogCount(device) + DigitalInputCount(device);
    call.own.channelInfo.assign(device.scanChannelCount, {});
    for (int input = 0; input < DigitalInputCount(device); ++input)
        call.own.channelInfo[AnalogCount(device) + input].name = DigitalInputName(input);
}

/// False when the list does not come to its end.
bool ReadChannelList(const DriverCall& call)
{
    FlushDeviceInput(call.index);
    StringToDevice(call.index, ValuesRequest);
    int channel = 0;
    for (int count = 0; count < MostReplyLines; ++count) {
        const std::optional<QByteArray> reply = StringFromDevice(call.index, LongestReply);
        if (!reply || reply->contains(EndMark))
            return reply.has_value();
        const QByteArrayView line = WithoutLineEnd(*reply);
        if (channel < AnalogCount(call.device) && ChannelNumberOf(line)) {
            DeviceChannelInfo& entry = call.own.channelInfo[channel++];
            entry.name = FromCodePage(NameColumns.Of(line).trimmed());
            entry.unit = UnitOf(line);
            entry.description = QString::fromLatin1(RawUnitOf(line));
        }
    }
    return false;
}

DeviceStatus ReadSetupLines(int index, QByteArray& setup)
{
    // The setup's sections, of which each is about a tenth.
    constexpr std::array Sections{"RI1", "RR1", "RF1", "LSL", "PEV", "TC1", "ZU1", "AN1", "CM1", "CU1"};
    BusyWindow window(text::ReceivingSetup, Sections.size());
    const BusySection busy;
    double done = 0;
    for (int count = 0; count < MostSetupLines; ++count) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestReply);
        if (!line)
            break;
        const auto* section = std::ranges::find_if(Sections, [&](const char* key) { return line->startsWith(key); });
        if (section != Sections.end())
            done = static_cast<double>(section - Sections.begin() + 1);
        if (!window.Update(done))
            return DEV_STATUS_CANCELLED;
        setup.append(WithoutLineEnd(*line)).append("\r\n");
        if (line->startsWith(EndMark))
            return DEV_STATUS_CONTINUE;
    }
    return DEV_STATUS_ERROR;
}

DeviceStatus ReceiveSetup(int index, QByteArray& setup)
{
    if (OpenDeviceWait(index) != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    const auto close = qScopeGuard([index, timeout = GetDeviceTimeout(index)] {
        SetDeviceTimeout(index, timeout);
        CloseDevice(index);
    });
    FlushDeviceInput(index);
    StringToDevice(index, StatusRequest);
    StringFromDevice(index, LongestReply);
    SetDeviceTimeout(index, SetupTimeout);
    return StringToDevice(index, SetupRequest) ? ReadSetupLines(index, setup) : DEV_STATUS_ERROR;
}

DeviceStatus ExportSetup(DeviceCommandBlock& block)
{
    const int index = block.deviceIndex;
    const QString path = GetProgramPath(ProgramPath::ScratchFile1);
    QByteArray setup;
    block.status = ReceiveSetup(index, setup);
    if (block.status == DEV_STATUS_CONTINUE && !WriteDeviceSetupFile(path, GetDevice(index).type, setup))
        block.status = DEV_STATUS_EXCEPTION;
    UnlockRemoteDevice(index);
    AskDeviceSetupFileName(block, path);
    return block.status;
}

} // namespace

DriverAnswer ORDriver::GetChannelNames(const DriverCall& call)
{
    PublishNumberedChannels(call);
    for (int input = 0; input < DigitalInputCount(call.device); ++input)
        call.own.channelNames += DigitalInputName(input);
    if (!call.device.inUse)
        call.own.scanChannelCount = static_cast<int>(call.device.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ORDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    call.own.lastStatus = DEV_STATUS_ERROR;
    if (OpenDeviceWait(call.index) != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    MakeEmptyChannelTable(call);
    const DeviceStatus status = ReadChannelList(call) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
    call.own.lastStatus = status;
    if (ORPoll* poll = PollOf(call.device); poll && status == DEV_STATUS_CONTINUE)
        poll->MapChannels(call.device);
    CloseDevice(call.index);
    return status;
}

DriverAnswer ORDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && PollOf(call.device))
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    AllocateScanRecords(call.own, AnalogCount(call.device) + DigitalInputCount(call.device));
    auto poll = std::make_unique<ORPoll>();
    poll->MapChannels(call.device);
    call.own.driverRuntime = std::move(poll);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ORDriver::GetData(const DriverCall& call)
{
    ORPoll* const poll = PollOf(call.device);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer ORDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer ORDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code != DEV_CMD_SETUP_EXPORT)
        return NotHandled;
    return ExportSetup(call.block);
}
