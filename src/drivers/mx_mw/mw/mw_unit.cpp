#include "drivers/mx_mw/mw/mw_unit.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mw/mw_link.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"

namespace {

constexpr double DescriptionTimeout = 5;
constexpr int LongestLine = 200;
constexpr int MostLines = 1000;

// The description as "mwsystem.inf" keeps it.
constexpr char ModuleMark[] = "----------\r\n";
constexpr char IdentityMark[] = "++++++++++\r\n";

struct MWDescription {
    QByteArrayList features; ///< In sections that begin with a name and a colon.
    QByteArrayList modules;
    QByteArray identity;

    QByteArray Text() const
    {
        return features.join("\r\n") + "\r\nEND\r\n" + ModuleMark + "EA\r\n" + modules.join("\r\n") + "\r\n" +
               IdentityMark + identity + "\r\n";
    }
};

std::optional<QByteArrayList> ReadFeatures(int index)
{
    FlushDeviceInput(index);
    StringToDevice(index, "_C\r\n");
    QByteArrayList lines;
    while (lines.size() < MostLines) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        if (!line || line->startsWith("E1"))
            return std::nullopt;
        if (line->startsWith("END"))
            return lines;
        lines += line->trimmed();
    }
    return std::nullopt;
}

/// Of the open unit.
std::optional<MWDescription> ReadDescription(int index)
{
    const std::optional<QByteArrayList> features = ReadFeatures(index);
    if (!features)
        return std::nullopt;
    const RecorderReply modules = AskRecorder(index, "CF0");
    // Without its end the list may lack modules.
    if (!modules.IsList())
        return std::nullopt;
    return MWDescription{*features, modules.lines, AskRecorder(index, "*I").FirstLine()};
}

/// The lines of a section, up to the next one.
QByteArrayList Section(const QByteArrayList& features, const char* name)
{
    QByteArrayList lines;
    for (qsizetype line = features.indexOf(name) + 1; line > 0 && line < features.size(); ++line) {
        if (features[line].contains(':'))
            break;
        lines += features[line];
    }
    return lines;
}

int NumberBehind(const QByteArrayList& lines, QByteArrayView word)
{
    for (const QByteArray& line : lines) {
        if (const qsizetype at = line.indexOf(word); at >= 0)
            return LeadingInt(line.mid(at + word.size()));
    }
    return 0;
}

void TakeFeatures(const QByteArrayList& features, MWDeviceConfig& config)
{
    const DeviceType type = FindDeviceTypeByName(FromCodePage(Section(features, "MODEL:").value(0)));
    config.unitType = type == DeviceType::None ? DeviceType::MW100 : type;
    config.mathChannels =
        std::clamp(NumberBehind(Section(features, "CH:"), "MATH"), 0, MWDeviceConfig::MostMathChannels);
    // "R3.01"
    config.firmware = static_cast<float>(LeadingDouble(Section(features, "VERSION:").value(0).mid(1)));
}

/// "2 : MX110-UNV-M10   ..."
void TakeModule(const QByteArray& line, MWDeviceConfig& config)
{
    constexpr int Separator = 3;
    NumberScanner scanner(line);
    int slot = -1;
    if (!scanner.Read(slot) || slot < 0 || slot >= MXSlotCount || scanner.Rest().size() < Separator)
        return;
    const QByteArray model = scanner.Rest().sliced(Separator).toByteArray();
    config.modules[slot].kind = MXFindModule(model.left(model.indexOf(' ')));
}

/// Those that are set to be driven by communication.
void ReadOutputs(int index, MWDeviceConfig& config)
{
    config.digitalOutputs.clear();
    config.analogOutputs.clear();
    for (int slot = 0; slot < MXSlotCount; ++slot) {
        const MXModuleKind module = config.modules[slot].kind;
        const bool isAnalog = module == MXModuleKind::AnalogOutputs;
        for (int position = 0; position < MXModuleOf(module).outputChannels; ++position) {
            const int channel = MXFirstChannelOfSlot(slot) + position;
            // "XD021,COM,..." or "AO031,AO,COM,..."
            const QByteArray setting = QueryMW(index, FormatBytes(isAnalog ? "AO %02d?" : "XD %02d?", channel));
            if (setting.split(',').value(isAnalog ? 2 : 1).startsWith("COM"))
                (isAnalog ? config.analogOutputs : config.digitalOutputs).push_back(channel);
        }
    }
}

// The channel list. A line has 16 characters: "N 001mV    ,  2", "S A012..."

constexpr int ChannelLineLength = 16;
constexpr int MathNameColumn = 2;
constexpr int MathNameLength = 4;
constexpr int NameColumn = 3;
constexpr int NameLength = 2;
constexpr int UnitColumn = 6;
constexpr int UnitLength = 6;
constexpr int DecimalsColumn = 13;
constexpr int MostDecimals = 9;

bool IsMathLine(QByteArrayView line)
{
    return line.sliced(MathNameColumn).startsWith('A');
}

QString NameInLine(const QByteArray& line)
{
    return FromCodePage(IsMathLine(line) ? line.mid(MathNameColumn, MathNameLength) : line.mid(NameColumn, NameLength));
}

void TakeChannelLine(const QByteArray& line, DeviceChannelInfo& channel)
{
    channel.used = !line.startsWith('S');
    if (!channel.used) {
        channel.unit = "Skip";
        return;
    }
    QString unit = FromCodePage(line.mid(UnitColumn, UnitLength));
    while (unit.endsWith(' '))
        unit.chop(1);
    channel.unit = unit.replace("^C", "°C").replace("^F", "°F");
    channel.decimals = MWChannelDecimals(line).value_or(0);
    channel.factor = static_cast<float>(PowerOfTenInt(channel.decimals));
}

/// One entry for each channel of the scan record; those that the unit does not report have no value.
std::vector<DeviceChannelInfo> MakeChannelTable(const QStringList& names)
{
    std::vector<DeviceChannelInfo> table;
    for (const QString& name : names) {
        DeviceChannelInfo& channel = table.emplace_back();
        channel.name = name;
        channel.used = false;
        channel.unit = "Skip";
    }
    return table;
}

bool IsOutput(const QString& name, const MXEquipment& equipment)
{
    const int channel = name.toInt();
    return MXIsChannelNumber(channel) &&
           MXModuleOf(equipment.modules[MXSlotOfChannel(channel)].kind).outputChannels > 0;
}

DeviceStatus ReadChannelTable(const DriverCall& call, MWDeviceConfig& settings)
{
    std::vector<DeviceChannelInfo> table;
    const DeviceStatus status = ListMWChannels(call, settings, table);
    if (status == DEV_STATUS_EXCEPTION)
        ServiceMessageText(
            Format(text::DeviceNotConfigured, GetDeviceTypeName(call.device.type), call.device.specifier));
    if (status != DEV_STATUS_CONTINUE || table.empty())
        return status;
    settings.mathFound = static_cast<int>(std::ranges::count_if(
        table, [](const DeviceChannelInfo& channel) { return channel.used && channel.name.startsWith('A'); }));
    call.own.channelInfo = std::move(table);
    return DEV_STATUS_CONTINUE;
}

void ReadOutputDecimals(int index, MWDeviceConfig& settings)
{
    settings.analogOutputDecimals.clear();
    for (const unsigned channel : settings.analogOutputs) {
        const QByteArray line = QueryMW(index, FormatBytes("FE 1,%02d,%02d", channel, channel));
        settings.analogOutputDecimals.push_back(MWChannelDecimals(line).value_or(MWDeviceConfig::UsualOutputDecimals));
    }
}

} // namespace

std::optional<int> MWChannelDecimals(QByteArrayView line)
{
    int decimals = 0;
    if (line.size() <= DecimalsColumn || !NumberScanner(line.sliced(DecimalsColumn)).Read(decimals))
        return std::nullopt;
    return std::clamp(decimals, 0, MostDecimals);
}

DeviceStatus ListMWChannels(const DriverCall& call, const MWDeviceConfig& settings,
                            std::vector<DeviceChannelInfo>& table)
{
    const QStringList names = settings.ChannelNames();
    if (names.isEmpty())
        return DEV_STATUS_CONTINUE;
    const RecorderReply reply = AskRecorder(call.index, "FE 1,1," + ToCodePage(names.back()));
    if (!reply.IsList())
        return DEV_STATUS_ERROR;
    table = MakeChannelTable(names);
    for (const QByteArray& line : reply.lines) {
        if (line.size() != ChannelLineLength)
            continue;
        const QString name = NameInLine(line);
        const auto channel = std::ranges::find(table, name, &DeviceChannelInfo::name);
        if (channel != table.end())
            TakeChannelLine(line, *channel);
        else if (!IsOutput(name, settings))
            return DEV_STATUS_EXCEPTION;
    }
    return DEV_STATUS_CONTINUE;
}

std::optional<MWDeviceConfig> GetMWConfig(int index, const MWDeviceConfig& settings, TestReport report)
{
    return Guarded("GetMWConfig", [&]() -> std::optional<MWDeviceConfig> {
        if (!CheckDeviceCommunication(index, report))
            return std::nullopt;
        const OpenedDevice opened(index, DescriptionTimeout);
        const std::optional<MWDescription> description = opened ? ReadDescription(index) : std::nullopt;
        if (!description) {
            if (report != TestReport::Never)
                ServiceMessage(text::DeviceNotReady);
            return std::nullopt;
        }
        // For whoever looks into a unit's troubles.
        WriteWholeFile(GetTempDirectory() + "mwsystem.inf", description->Text());
        MWDeviceConfig config = settings;
        TakeFeatures(description->features, config);
        for (MXEquipment::Module& module : config.modules)
            module.kind = MXModuleKind::None;
        for (const QByteArray& line : description->modules)
            TakeModule(line, config);
        config.serialNumber = FromCodePage(description->identity.split(',').value(2).trimmed());
        ReadOutputs(index, config);
        return config;
    });
}

DeviceStatus GetMWDeviceInfo(const DriverCall& call, MWDeviceConfig& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const std::optional<MWDeviceConfig> unit =
        GetMWConfig(call.index, settings, call.block.quiet ? TestReport::Never : TestReport::OnFailure);
    if (!unit)
        return DEV_STATUS_ERROR;
    settings.serialNumber = unit->serialNumber;
    call.ChangeSettings().serial = unit->serialNumber;
    if (!unit->HasSameModules(settings))
        return DEV_STATUS_CONFIG_DIFFERS;
    const OpenedDevice opened(call.index, DescriptionTimeout);
    if (!opened)
        return opened.FailureStatus();
    const DeviceStatus status = ReadChannelTable(call, settings);
    if (status == DEV_STATUS_CONTINUE)
        ReadOutputDecimals(call.index, settings);
    return status;
}
