#include "drivers/smart_dac/smart_dac_configuration.h"

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "common/system/program_folders.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr double ConfigurationTimeout = 3;
constexpr double UsualScanInterval = 0.1;
constexpr double FastScanInterval = 0.01;
constexpr int FastMathChannels = 10;
constexpr int FastCommunicationChannels = 30;
constexpr int ModelColumns = 16;
constexpr char MathOption[] = "/MT,";
constexpr char CommunicationOption[] = "/MC,";

/// Of a line of the channel list.
constexpr int ChannelNameColumn = 2;
constexpr int ChannelNameLength = 4;
constexpr int UnitColumn = 7;
constexpr int UnitLength = 10;
constexpr int DecimalsLength = 2;
constexpr int MostDecimals = 9;

bool IsLargeRecorder(DeviceType type)
{
    return type == DeviceType::GX20 || type == DeviceType::GP20 || type == DeviceType::GM10;
}

int ChannelLimit(const SmartDacDeviceInfo& info, int largeModel, int large, int small)
{
    if (!IsLargeRecorder(info.deviceType))
        return small;
    return info.modelCode == SmartDacDeviceInfo::LargeModel ? largeModel : large;
}

void ReadIdentity(int index, SmartDacDeviceInfo& info)
{
    const QByteArrayList identity = AskSmartDac(index, "_INF").split(',');
    if (identity.size() >= 2) {
        info.serialNumber = FromCodePage(identity[1].trimmed());
        const DeviceType type = FindDeviceTypeByName(FromCodePage(identity[0]).remove('\'').trimmed());
        if (GetDeviceFamily(type) == DeviceType::GX20)
            info.deviceType = type;
    }
    info.firmwareVersion = FromCodePage(AskSmartDac(index, "_VER").split(',').value(1).trimmed());
    const QByteArrayList code = AskSmartDac(index, "_COD").split(',');
    if (std::abs(LeadingInt(code.value(1))) == SmartDacDeviceInfo::LargeModel)
        info.modelCode = SmartDacDeviceInfo::LargeModel;
}

void ReadOptions(int index, SmartDacDeviceInfo& info)
{
    const RecorderReply reply = AskRecorder(index, "_OPT");
    if (reply.IsRefused())
        return;
    for (const QByteArray& line : reply.lines) {
        QString option = FromCodePage(line);
        if (line.startsWith(MathOption))
            option += Format("  (%d)", info.mathChannels = ChannelLimit(info, 200, 100, 50));
        else if (line.startsWith(CommunicationOption))
            option += Format("  (%d)", info.communicationChannels = ChannelLimit(info, 500, 300, 50));
        info.options += option;
    }
}

void AddModule(SmartDacDeviceInfo& info, int unit, QByteArrayView line, double scanInterval)
{
    NumberScanner scanner(line);
    SmartDacModuleInfo module{.unit = unit};
    if (!scanner.Read(module.slot) || !scanner.Skip(':'))
        return;
    scanner.SkipWhiteSpace();
    const SmartDacModel& model =
        FindSmartDacModel(scanner.Rest().first(std::min<qsizetype>(ModelColumns, scanner.Rest().size())));
    module.kind = model.kind;
    module.channelCount = model.channels;
    module.outputCount = model.outputs;
    info.moduleChannels += module.channelCount;
    if (module.kind == SmartDacModuleKind::HighSpeed && scanInterval <= FastScanInterval) {
        info.mathChannels = std::min(info.mathChannels, FastMathChannels);
        info.communicationChannels = std::min(info.communicationChannels, FastCommunicationChannels);
    }
    info.modules.push_back(module);
}

/// Nothing when the recorder does not list its modules.
std::optional<QByteArrayList> ReadModuleLines(int index, SmartDacDeviceInfo& info)
{
    if (!Startup()->deviceMode.Has(DeviceMode::RecorderConfigurationFromFile)) {
        const RecorderReply reply = AskRecorder(index, "FSysConf");
        return reply.IsList() ? std::optional(reply.lines) : std::nullopt;
    }
    info.mathChannels = 200;
    info.communicationChannels = 500;
    const auto listing = ReadWholeFile(JoinPath(GetProgramFolders().work, GetDevice(index).name + ".cfg"));
    return listing ? std::optional(QByteArray(*listing).replace('\r', "").split('\n')) : std::nullopt;
}

bool ReadModules(int index, SmartDacDeviceInfo& info, double scanInterval)
{
    const std::optional<QByteArrayList> lines = ReadModuleLines(index, info);
    int unit = 0;
    for (const QByteArray& line : lines.value_or(QByteArrayList())) {
        TraceCategory(110, FromCodePage(line), GetDevice(index).name);
        if (line.startsWith("Un"))
            unit = LeadingInt(line.mid(line.indexOf(':') + 1));
        else if (line.startsWith("EN") || line.startsWith("E1"))
            break;
        else
            AddModule(info, unit, line, scanInterval);
    }
    return lines.has_value();
}

void ReadFreeOutputs(int index, SmartDacDeviceInfo& info)
{
    for (const SmartDacModuleInfo& module : info.modules) {
        const bool isAnalog = module.kind == SmartDacModuleKind::AnalogOutput;
        for (const int channel : module.Outputs()) {
            const QString name = module.ChannelName(channel);
            const QByteArray range = AskSmartDac(index, FormatBytes(isAnalog ? "SRangeAO,%s?" : "SRangeDO,%s?", name));
            if (!range.contains("Manual"))
                continue;
            (isAnalog ? info.manualAnalogOutputs : info.manualDigitalOutputs) += name;
            if (isAnalog)
                info.beginsAtFourMilliamperes.push_back(range.contains("AO_4-20mA"));
        }
        if (module.kind == SmartDacModuleKind::Pid) {
            for (const int loop : {1, 2})
                info.pidLoops.push_back(module.unit * 100 + module.slot * 10 + loop);
        }
    }
}

/// Behind the unit, whose width may count letters or bytes.
int DecimalsIn(const QByteArray& line)
{
    qsizetype start = UnitColumn + UnitLength;
    while (start < line.size() && !IsAsciiDigit(line[start]))
        ++start;
    return std::clamp(LeadingInt(line.mid(start, DecimalsLength)), 0, MostDecimals);
}

/// A channel that the list does not name is never decoded.
DeviceChannelInfo ParseChannelLine(const QByteArray& line)
{
    DeviceChannelInfo channel;
    channel.name = FromCodePage(line.mid(ChannelNameColumn, ChannelNameLength).trimmed());
    channel.used = !line.startsWith('S');
    channel.decimals = channel.used ? DecimalsIn(line) : 0;
    channel.unit = channel.used ? QString::fromUtf8(line.mid(UnitColumn, UnitLength)).trimmed() : "Skip";
    channel.factor = static_cast<float>(PowerOfTenInt(channel.decimals));
    return channel;
}

DeviceStatus ReadChannelTable(const DriverCall& call)
{
    const OpenedDevice opened(call.index, ConfigurationTimeout);
    std::vector<DeviceChannelInfo> channels;
    const DeviceStatus status = opened ? ListSmartDacChannels(call, channels) : DEV_STATUS_ERROR;
    if (status == DEV_STATUS_CONTINUE)
        call.own.channelInfo = std::move(channels);
    return status;
}

} // namespace

DeviceStatus ListSmartDacChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& channels)
{
    const QStringList& names = call.device.channelNames;
    const RecorderReply reply =
        AskRecorder(call.index, FormatBytes("FChInfo,%s,%s", names.value(0), names.value(names.size() - 1)));
    if (!reply.IsList())
        return DEV_STATUS_ERROR;
    if (reply.lines.size() > call.device.channels)
        return DEV_STATUS_CONFIG_DIFFERS;
    for (const QByteArray& line : reply.lines) {
        TraceCategory(110, FromCodePage(line), call.device.name);
        channels.push_back(ParseChannelLine(line));
    }
    while (std::ssize(channels) < call.device.channels) {
        DeviceChannelInfo& missing = channels.emplace_back();
        missing.name = names.value(std::ssize(channels) - 1);
        missing.used = false;
    }
    return DEV_STATUS_CONTINUE;
}

QByteArray AskSmartDac(int index, const QByteArray& query)
{
    const RecorderReply reply = AskRecorder(index, query);
    return reply.IsRefused() ? QByteArray() : reply.FirstLine();
}

QString ExplainSmartDacError(int index, const QString& error)
{
    if (!error.startsWith("E1"))
        return error;
    const QByteArray explanation = AskSmartDac(index, ToCodePage("_ERR" + error.mid(2).trimmed()));
    return explanation.isEmpty() ? error : FromCodePage(explanation);
}

std::optional<double> ReadSmartDacScanInterval(int index)
{
    constexpr double MillisecondsPerSecond = 1000;
    // "SScan,Normal,100ms"
    const QByteArrayList fields = AskSmartDac(index, "SScan?").split(',');
    const QByteArray interval = fields.value(2).trimmed();
    const double number = LeadingInt(interval);
    if (fields[0] != "SScan" || number <= 0)
        return std::nullopt;
    return interval.toUpper().endsWith("MS") ? number / MillisecondsPerSecond : number;
}

std::optional<SmartDacDeviceInfo> GetDeviceConfig(int index, TestReport report)
{
    return Guarded("GetDeviceConfig", [&]() -> std::optional<SmartDacDeviceInfo> {
        if (!CheckDeviceCommunication(index, report))
            return std::nullopt;
        const OpenedDevice opened(index, ConfigurationTimeout);
        if (!opened)
            return std::nullopt;
        SmartDacDeviceInfo info;
        info.deviceType = GetDevice(index).type;
        ReadIdentity(index, info);
        const double scanInterval = ReadSmartDacScanInterval(index).value_or(UsualScanInterval);
        ReadOptions(index, info);
        if (!ReadModules(index, info, scanInterval))
            return std::nullopt;
        ReadFreeOutputs(index, info);
        return info;
    });
}

bool SmartDacVerify(const SmartDacDeviceInfo& fresh, const SmartDacDeviceInfo& stored)
{
    WriteTrace(Format("M: %d,%d, STD: %d,%d, CC: %d,%d", fresh.mathChannels, stored.mathChannels, fresh.moduleChannels,
                      stored.moduleChannels, fresh.communicationChannels, stored.communicationChannels),
               "SmartDac Verify");
    const auto equipment = [](const SmartDacDeviceInfo& info) {
        return std::tie(info.modelCode, info.mathChannels, info.moduleChannels, info.communicationChannels,
                        info.options, info.manualDigitalOutputs, info.manualAnalogOutputs, info.pidLoops);
    };
    return equipment(fresh) == equipment(stored) &&
           std::ranges::equal(fresh.modules, stored.modules, {}, &SmartDacModuleInfo::kind, &SmartDacModuleInfo::kind);
}

DeviceStatus ReadSmartDacDeviceInfo(const DriverCall& call, SmartDacDeviceInfo& stored)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const std::optional<SmartDacDeviceInfo> fresh =
        GetDeviceConfig(call.index, call.block.quiet ? TestReport::Never : TestReport::OnFailure);
    if (!fresh)
        return DEV_STATUS_ERROR;
    if (!SmartDacVerify(*fresh, stored))
        return DEV_STATUS_CONFIG_DIFFERS;
    stored.beginsAtFourMilliamperes = fresh->beginsAtFourMilliamperes;
    stored.serialNumber = fresh->serialNumber;
    call.ChangeSettings().serial = fresh->serialNumber;
    return ReadChannelTable(call);
}
