#include "drivers/dx/dx_identification.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/numeric.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/channel_list.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"

namespace {

constexpr double InfoTimeout = 3;
constexpr int LongestLine = 500;
constexpr int MostSystemLines = 10000;
constexpr int ChannelsPerLoop = 3;

constexpr int InfoPort = 34264;
constexpr int SerialRequestSize = 500;
constexpr int InfoRequestSize = 128;
constexpr int LongestInfo = 512;

// Raw steps of a logarithmic scale.
constexpr float StepsOfScale = 20000;
constexpr float StepsOfRange6 = 6000;
constexpr float StepsOfOtherRanges = 2000;

int FirstMathNumber(DeviceType type)
{
    return IsLargeDX(type) ? 101 : 31;
}

/// The number behind a word, at a distance from the word's start.
void TakeCount(QByteArrayView line, QByteArrayView word, int distance, int& count, bool anywhere = false)
{
    const qsizetype at = line.indexOf(word);
    if (at == 0 || (at > 0 && anywhere))
        count = std::max(LeadingInt(line.sliced(std::min<qsizetype>(at + distance, line.size()))), 0);
}

std::optional<DXConfiguration> ParseSystemFile(const QByteArray& content, DeviceType ownType)
{
    const QByteArrayList lines = QByteArray(content).replace('\r', "").split('\n');
    const auto lineWith = [&lines](QByteArrayView word) {
        return std::ranges::find_if(lines, [word](const QByteArray& line) { return line.contains(word); });
    };
    const auto modelKey = lineWith("MODEL");
    if (modelKey == lines.end())
        return std::nullopt;
    DXConfiguration found{.model = NoDeviceType, .analogCount = 1};
    if (modelKey + 1 != lines.end())
        found.model = FindDeviceTypeByName(FromCodePage(*(modelKey + 1)).trimmed());
    if (found.model == NoDeviceType)
        found.model = ownType;
    auto line = lineWith("CH:");
    while (line != lines.end() && ++line != lines.end() && !line->contains(':')) {
        TakeCount(*line, "ANALOG", 7, found.analogCount, true);
        TakeCount(*line, "MATH", 4, found.mathCount, true);
        TakeCount(*line, "LOOP", 4, found.loopCount);
        TakeCount(*line, "EXTLOOP", 7, found.extLoopCount);
        if (!IsCX(ownType))
            TakeCount(*line, "EXTCH", 5, found.extChannelCount);
    }
    return found;
}

/// Nothing unless it came to its end.
std::optional<QByteArray> DXDownloadSystemInfo(int index)
{
    const OpenedDevice opened(index, InfoTimeout);
    if (!opened)
        return std::nullopt;
    FlushDeviceInput(index);
    StringToDevice(index, "_C\r\n");
    QByteArray content;
    for (int count = 0; count < MostSystemLines; ++count) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        if (!line || line->isEmpty())
            break;
        if (line->startsWith("END"))
            return content;
        content += *line;
    }
    return std::nullopt;
}

/// The recorder's answer on its information port, from that word on.
QByteArray AskInfoPort(const DeviceSettings& device, const QByteArray& word, int requestSize)
{
    if (device.interfaceType != InterfaceType::ETHERNET)
        return {};
    const QByteArray request = QByteArray(word + "\r\n").leftJustified(requestSize, '\0');
    const QByteArray answer = UdpRequest(device.netAddress, InfoPort, request, LongestInfo).value_or(QByteArray());
    const qsizetype at = answer.indexOf(word);
    if (at < 0)
        return {};
    const QByteArray line = answer.sliced(at);
    return line.first(std::ranges::find_if(line, [](char c) { return c == '\r' || c == '\n' || c == 0; }) -
                      line.begin());
}

/// Nothing for a linear range.
void TakeLogScale(const QByteArray& setting, DeviceChannelInfo& channel)
{
    const qsizetype range = setting.indexOf(',') + 1;
    const qsizetype limits = setting.indexOf(',', range) + 1;
    if (!setting.contains("Log") || range == 0 || limits == 0)
        return;
    DeviceChannelInfo scaled = channel;
    if (ScanNumbers(QByteArrayView(setting).sliced(limits), scaled.rawLow, scaled.rawHigh, scaled.scaledLow,
                    scaled.scaledHigh) < 4)
        return;
    scaled.kind = DXLogScale16;
    const bool isRange6 = range < setting.size() && setting[range] == '6';
    scaled.factor = StepsOfScale / (isRange6 ? StepsOfRange6 : StepsOfOtherRanges);
    channel = scaled;
}

void TakeSerialNumber(const DriverCall& call, const RecorderReply& identification)
{
    QString serial = FromCodePage(identification.FirstLine().split(',').value(2)).trimmed();
    if (serial.isEmpty()) {
        constexpr int NumberDistance = 9;
        serial = FromCodePage(AskInfoPort(call.device, "serial", SerialRequestSize).mid(NumberDistance)).trimmed();
    }
    WriteTrace("DX SerialNumber", serial);
    if (!serial.isEmpty() && serial != call.device.serial)
        call.ChangeSettings().serial = serial;
}

void WarnOfOtherFamily(const DriverCall& call, DeviceType found)
{
    if (!call.block.quiet && IsCX(found) != IsCX(call.device.type))
        ServiceMessage(IsCX(found) ? text::NoDXRecorder : text::NoCXRecorder);
}

/// A recorder that has fewer channels than the user said answers only for those.
void LowerCounts(const DriverCall& call, const DXConfiguration& found)
{
    if (call.device.inUse)
        return;
    DXSettingsInfo& settings = DXDriver::SettingsOf(call.own);
    if (found.analogCount < settings.analogCount)
        settings.analogCount = call.ChangeSettings().channels = found.analogCount;
    settings.mathCount = std::min(settings.mathCount, found.mathCount);
    call.own.channelNames = MakeDXChannelNames(settings);
}

} // namespace

DeviceStatus ReadDXChannelTable(const DriverCall& call, std::vector<DeviceChannelInfo>& table)
{
    const DeviceStatus status = ReadChannelTable(call, FormatBytes("FE 1,1,%s", DXLastChannelName(call.device)), table);
    for (DeviceChannelInfo& channel : table) {
        const bool isLettered = channel.name.startsWith('A');
        channel.kind =
            (IsLargeDX(call.device.type) ? channel.name.startsWith('1') : isLettered) ? DXValue32 : DXValue16;
        channel.name = QString::number(LeadingInt(ToCodePage(channel.name.mid(isLettered))));
    }
    return status;
}

bool ReadDXLogScale(const DriverCall& call, int input, DeviceChannelInfo& channel)
{
    const RecorderReply reply = AskRecorder(call.index, FormatBytes("SR %d?", input + 1));
    // While it refuses, nothing is known.
    if (const std::optional<QByteArray> setting = reply.Data()) {
        if (channel.kind == DXLogScale16)
            channel.kind = DXValue16;
        TakeLogScale(*setting, channel);
    }
    return reply.kind != RecorderReply::Kind::None;
}

bool ReadDXLogScales(const DriverCall& call, std::vector<DeviceChannelInfo>& table)
{
    for (int input = 0; input < CountDXInputs(call, table); ++input) {
        if (!ReadDXLogScale(call, input, table[input]))
            return false;
    }
    return true;
}

int CountDXInputs(const DriverCall& call, const std::vector<DeviceChannelInfo>& table)
{
    return std::min<int>(DXDriver::SettingsOf(call.own).analogCount, std::ssize(table));
}

QStringList MakeDXChannelNames(const DXConfiguration& configuration)
{
    constexpr int FirstExternal = 201;
    constexpr int FirstLoop = 101;
    QStringList names;
    const auto add = [&names](int first, int count) {
        for (int number = first; number < first + count; ++number)
            names += QString::number(number);
    };
    add(1, configuration.analogCount);
    add(FirstMathNumber(configuration.model), configuration.mathCount);
    add(FirstExternal, configuration.extChannelCount);
    add(FirstLoop, ChannelsPerLoop * configuration.loopCount);
    add(FirstExternal, ChannelsPerLoop * configuration.extLoopCount);
    return names;
}

std::vector<DeviceChannelInfo> MakeDXChannelTable(const DXConfiguration& configuration)
{
    std::vector<DeviceChannelInfo> table;
    for (const QString& name : MakeDXChannelNames(configuration)) {
        const auto position = static_cast<int>(table.size()) - configuration.analogCount;
        DeviceChannelInfo& channel = table.emplace_back();
        channel.name = name;
        channel.kind = position >= 0 && position < configuration.mathCount ? DXValue32 : DXValue16;
    }
    return table;
}

QString DXLastChannelName(const DeviceInterfaceData& device)
{
    return device.channelNames.isEmpty() ? "1" : device.channelNames.last();
}

std::optional<DXConfiguration> GetDXConfig(int index, bool quiet)
{
    if (!CheckDeviceCommunication(index, quiet ? TestReport::Never : TestReport::OnFailure))
        return std::nullopt;
    const std::optional<QByteArray> content = DXDownloadSystemInfo(index);
    if (!content) {
        if (!quiet)
            ServiceMessage(text::DeviceNotReady);
        return std::nullopt;
    }
    WriteWholeFile(GetTempDirectory() + "dxsystem.inf", *content);
    return ParseSystemFile(*content, GetDevice(index).type);
}

DeviceStatus DXGetDeviceInfo(const DriverCall& call)
{
    const std::optional<DXConfiguration> found = GetDXConfig(call.index, call.block.quiet);
    if (!found)
        return DEV_STATUS_ERROR;
    WarnOfOtherFamily(call, found->model);
    LowerCounts(call, *found);
    const DXSettingsInfo& settings = DXDriver::SettingsOf(call.own);
    const OpenedDevice opened(call.index, InfoTimeout);
    if (!opened)
        return opened.FailureStatus();
    TakeSerialNumber(call, IsLargeDX(call.device.type) ? AskRecorder(call.index, "*I") : RecorderReply());
    std::vector<DeviceChannelInfo> table(settings.EntryCount());
    const DeviceStatus status = ReadDXChannelTable(call, table);
    if (status != DEV_STATUS_CONTINUE)
        return status;
    if (!ReadDXLogScales(call, table))
        return DEV_STATUS_ERROR;
    AskRecorder(call.index, "DS0");
    call.own.channelInfo = std::move(table);
    call.block.text = GetDeviceTypeName(found->model);
    return DEV_STATUS_CONTINUE;
}

std::optional<QString> DescribeDX(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (IsLargeDX(device.type)) {
        const OpenedDevice opened(index);
        const RecorderReply reply = opened ? AskRecorder(index, "*I") : RecorderReply();
        return reply.lines.isEmpty() ? std::nullopt : std::optional(FromCodePage(reply.FirstLine()));
    }
    const QByteArray serial = AskInfoPort(device, "serial", InfoRequestSize);
    if (serial.isEmpty())
        return std::nullopt;
    return FromCodePage(serial + ' ' + AskInfoPort(device, "model", InfoRequestSize));
}
