#include "drivers/wt/wt_items.h"

#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/prompts.h"
#include "common/strings/characters.h"
#include "common/time/waits.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/wt/texts.h"
#include "drivers/wt/wt_driver.h"
#include "drivers/wt/wt_exchange.h"
#include "drivers/wt/wt_models.h"
#include "drivers/wt/wt_poll.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

namespace {

using enum DeviceType;

constexpr int InfoTraceCategory = 20;
constexpr double ListTimeout = 5;
constexpr int LongestLine = 200;
constexpr int MostListingLines = 1000;
constexpr int HarmonicsSwitchPause = 3000;

struct ItemSource {
    const char* numberCommand;
    int most;
    const char* query;
};

const ItemSource& SourceOf(WTItemKind kind)
{
    static constexpr ItemSource normal{":NUMERIC:NORMAL:NUMBER", WTNormalItems, ":NUM?\r\n"};
    static constexpr ItemSource list{":NUMERIC:LIST:NUMBER", WTListItems, ":NUMERIC:LIST?\r\n"};
    static constexpr ItemSource harmonics{":NUMERIC:HARMONICS:NUMBER", WTNormalItems, ":NUMeric:HARMonics?\r\n"};
    return kind == WTItemKind::Normal ? normal : kind == WTItemKind::List ? list : harmonics;
}

/// A field before the items: a format, a number or a selection of orders.
bool IsListSetting(const QByteArray& field)
{
    static const QByteArrayList words{"FLOAT", "FLO", "ASCII", "ASC", "ALL", "EVEN", "ODD"};
    return field.isEmpty() || IsAsciiDigit(field.front()) || field.startsWith(':') || words.contains(field);
}

// The newer models

/// Another form of its replies may shorten the words: "LAMB" and "LAMBDA".
bool IsSameWord(const QString& one, const QString& other)
{
    constexpr int ShortForm = 4;
    const auto& [shorter, longer] = one.size() < other.size() ? std::tie(one, other) : std::tie(other, one);
    return shorter == longer || (shorter.size() >= ShortForm && longer.startsWith(shorter));
}

bool IsSameItem(const QString& one, const QString& other)
{
    const QStringList words = one.split(',');
    const QStringList others = other.split(',');
    return std::equal(words.begin(), words.end(), others.begin(), others.end(), IsSameWord);
}

void TakeItem(const QByteArray& item, std::span<DeviceChannelInfo> channels)
{
    const QByteArray function = item.split(',').front().toUpper();
    const QString description = FromCodePage(item.toUpper());
    for (DeviceChannelInfo& channel : channels) {
        if (!IsSameItem(channel.description, description))
            channel.description = description;
        channel.used = !function.isEmpty() && function != "NONE";
        channel.unit = WTFunctionUnit(channel.used ? function : "NONE");
    }
}

std::vector<DeviceChannelInfo> MakeChannelTable(const DriverCall& call, const QByteArrayList& normal,
                                                const QByteArrayList& list)
{
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    const QStringList names = MakeWTChannelNames(call.device.type, settings);
    std::vector<DeviceChannelInfo> table(std::max(call.device.channels, 0));
    for (std::size_t channel = 0; channel < table.size(); ++channel)
        table[channel].name = names.value(static_cast<qsizetype>(channel));
    const auto part = [&table](std::size_t first, std::size_t count) {
        first = std::min(first, table.size());
        return std::span(table).subspan(first, std::min(count, table.size() - first));
    };
    for (int item = 0; item < WTNormalItems; ++item)
        TakeItem(normal.value(item), part(item, 1));
    const int width = settings.ValuesPerListItem();
    for (int item = 0; item < settings.listItems; ++item)
        TakeItem(list.value(item), part(WTNormalItems + static_cast<std::size_t>(item) * width, width));
    return table;
}

std::optional<QByteArrayList> ListWTItems(int index, WTItemKind kind, BusyWindow* window = nullptr)
{
    const ItemSource& source = SourceOf(kind);
    if (!WTSendCommand(index, source.query))
        return std::nullopt;
    const std::optional<QByteArray> reply = WTReceiveList(index, source.most, window);
    if (!reply)
        return std::nullopt;
    WriteTrace(FromCodePage(*reply), kind == WTItemKind::List ? "HA-Chns:" : "STD-Chns:");
    return ParseWTItems(*reply);
}

/// What the open instrument sends now, after `LimitWTItems`, in place of what it was asked for.
std::optional<std::vector<DeviceChannelInfo>> ListItemChannels(const DriverCall& call)
{
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    const int width = settings.ValuesPerListItem();
    const WTItemCounts counts = CountWTItems(call.device, width);
    std::vector<DeviceChannelInfo> table = call.device.channelInfo;
    const auto take = [&](WTItemKind kind, int count, std::size_t first, int channels) {
        const std::optional<QByteArrayList> items =
            count > 0 ? ListWTItems(call.index, kind) : std::optional(QByteArrayList());
        for (int item = 0; items && item < count; ++item, first += channels)
            TakeItem(items->value(item),
                     std::span(table).subspan(first, std::min<std::size_t>(channels, table.size() - first)));
        return items.has_value();
    };
    const bool isHarmonic = settings.harmonics && call.device.type == WT1600;
    if (!take(isHarmonic ? WTItemKind::Harmonics : WTItemKind::Normal, counts.normal, 0, 1) ||
        !take(WTItemKind::List, counts.list, WTNormalItems, width))
        return std::nullopt;
    return table;
}

DeviceStatus GetWT1600DeviceInfo(const DriverCall& call)
{
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    if (!CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    const OpenedDevice opened(call.index, ListTimeout);
    if (!opened)
        return opened.FailureStatus();
    const bool hasHarmonics = PrepareWTHarmonics(call, settings) && settings.harmonics;
    const bool isWT1600 = call.device.type == WT1600;
    std::optional<QByteArrayList> list(std::in_place);
    if (hasHarmonics && !isWT1600)
        list = ReadWTItems(call.index, WTItemKind::List);
    const std::optional<QByteArrayList> normal =
        ReadWTItems(call.index, hasHarmonics && isWT1600 ? WTItemKind::Harmonics : WTItemKind::Normal);
    if (!normal || !list)
        return DEV_STATUS_ERROR;
    call.own.channelInfo = MakeChannelTable(call, *normal, *list);
    LimitWTItems(call);
    return DEV_STATUS_CONTINUE;
}

// The older models

void Trace(const QString& text, const char* module = "")
{
    if (IsTraceCategoryOn(InfoTraceCategory))
        TraceCategory(InfoTraceCategory, text, module);
}

struct OlderInstrument {
    DeviceType model = None; ///< `None` unless the listing tells it.
    bool analysesHarmonics = false;
    int lines = 0;
    bool complete = false;
};

/// From now on it puts a head in front of each value.
OlderInstrument ReadListing(const DriverCall& call)
{
    OlderInstrument found;
    if (!IsAnyTypeOf(call.device.type, {WT2010, WT2030}))
        WTSendCommand(call.index, "CM0\r\n");
    WTSendCommand(call.index, "H1\r\n");
    WTSendCommand(call.index, "OS\r\n");
    while (!found.complete && found.lines < MostListingLines) {
        const std::optional<QByteArray> line = WTReceiveReply(call.index, LongestLine);
        if (!line)
            break;
        ++found.lines;
        Trace(FromCodePage(*line), "WT GDI");
        if (found.model == None)
            found.model = line->contains("MODEL253610") ? WT1010 : line->contains("MODEL253630") ? WT1030 : None;
        found.analysesHarmonics = found.analysesHarmonics || line->contains("HA1");
        if (line->startsWith("MTF") && found.model == WT1030)
            found.model = WT1030M;
        found.complete = line->startsWith("END");
    }
    return found;
}

/// The instrument's setting of a channel, counted from 1, such as "1,2" for the current of element 2.
std::optional<QByteArray> WTReadChannelFunction(int index, int channel)
{
    const QByteArray query = FormatBytes("OF%d?\r\n", channel);
    Trace(FromCodePage(query), "WT GCS Send");
    const std::optional<QByteArray> reply = WTAsk(index, query);
    Trace(reply ? FromCodePage(*reply) : "ERROR", "WT GCS Receive");
    const qsizetype comma = reply ? reply->indexOf(',') : -1;
    return comma < 0 ? std::nullopt : std::optional(reply->sliced(comma + 1).trimmed());
}

/// Nothing when one is not told.
std::optional<QByteArrayList> WTReadChannelFunctions(const DriverCall& call)
{
    Trace("WT GCS1");
    QByteArrayList functions;
    for (int channel = 1; channel <= call.device.channels; ++channel) {
        const std::optional<QByteArray> function = WTReadChannelFunction(call.index, channel);
        if (!function)
            return std::nullopt;
        functions += *function;
    }
    Trace("WT GCS4");
    return functions;
}

/// In harmonics mode the channels have fixed quantities.
int HarmonicsFunctionCode(int channel)
{
    enum Code {
        Volt = 1,
        Ampere = 2,
        Watt = 3,
        Hertz = 7,
        Computation = 14,
        None = 15,
        Percent = 16
    };
    if (channel < 50 || channel == 401)
        return Volt;
    if (channel < 100 || channel == 402)
        return Ampere;
    if (channel < 150 || channel == 403)
        return Watt;
    if (channel >= 297 && channel <= 395)
        return Percent;
    if (channel == 396)
        return Computation;
    return channel == 397 || channel == 398 ? Hertz : None;
}

/// While the instrument analyses harmonics it sends no coded values.
std::vector<DeviceChannelInfo> ListCodedChannels(const DriverCall& call, bool analysesHarmonics)
{
    const QStringList& codes = WTItemCodeTable(call.device.type);
    std::vector<DeviceChannelInfo> table(std::max(call.device.channels, 0));
    for (int channel = 0; channel < std::min<int>(call.device.channels, static_cast<int>(codes.size())); ++channel) {
        table[channel].name = codes[channel];
        table[channel].unit = WTItemCodeUnit(codes[channel]);
        table[channel].used = !analysesHarmonics;
    }
    return table;
}

std::optional<std::vector<DeviceChannelInfo>> ListNumberedChannels(const DriverCall& call, bool analysesHarmonics)
{
    std::optional<QByteArrayList> functions;
    if (!analysesHarmonics && !(functions = WTReadChannelFunctions(call)))
        return std::nullopt;
    std::vector<DeviceChannelInfo> table(std::max(call.device.channels, 0));
    for (int channel = 0; channel < call.device.channels; ++channel) {
        const int code = functions ? LeadingInt(functions->at(channel)) : HarmonicsFunctionCode(channel);
        DeviceChannelInfo& entry = table[channel];
        entry.name = QString::number(channel + 1);
        entry.unit = WTFunctionCodeUnit(code);
        entry.used = functions && code != 0;
        entry.description = functions ? FromCodePage(functions->at(channel)) : QString();
    }
    return table;
}

/// Nothing when the instrument does not tell its settings.
std::optional<std::vector<DeviceChannelInfo>> ListOlderChannels(const DriverCall& call, bool analysesHarmonics)
{
    return IsWT1030Family(call.device.type) ? ListCodedChannels(call, analysesHarmonics)
                                            : ListNumberedChannels(call, analysesHarmonics);
}

DeviceStatus ReportMissingListing(const DriverCall& call, const OlderInstrument& found)
{
    if (found.lines > 0 || call.device.interfaceType != InterfaceType::GPIB)
        return DEV_STATUS_ERROR;
    if (!call.block.quiet)
        ServiceMessage(text::PowerMeterAddressMode);
    return DEV_STATUS_EXCEPTION;
}

DeviceStatus ReadOlderDeviceInfo(const DriverCall& call)
{
    Trace("WT GDI1");
    if (!CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    Trace("WT GDI2");
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    Trace("WT GDI3");
    const OlderInstrument found = ReadListing(call);
    Trace("WT GDI4");
    if (!found.complete)
        return ReportMissingListing(call, found);
    if (found.model != None && found.model != call.device.type) {
        if (!call.block.quiet)
            ShowMessage(Format(text::OtherPowerMeterModel, GetDeviceTypeName(call.device.type)));
        return DEV_STATUS_EXCEPTION;
    }
    Trace("WT GDI5");
    std::optional<std::vector<DeviceChannelInfo>> table = ListOlderChannels(call, found.analysesHarmonics);
    if (!table)
        return DEV_STATUS_ERROR;
    call.own.channelInfo = std::move(*table);
    Trace("WT GDI6");
    return DEV_STATUS_CONTINUE;
}

} // namespace

QByteArrayList ParseWTItems(const QByteArray& reply)
{
    const bool hasHeaders = reply.contains("ITEM");
    QByteArrayList items;
    for (const QByteArray& part : reply.split(';')) {
        const QByteArray field = part.trimmed();
        const qsizetype header = field.indexOf("ITEM");
        if (hasHeaders && header >= 0)
            items += field.mid(std::max<qsizetype>(field.indexOf(' ', header), header) + 1);
        else if (!hasHeaders && !(items.isEmpty() && IsListSetting(field)))
            items += field;
    }
    return items.first(std::min<qsizetype>(items.size(), WTNormalItems));
}

std::optional<QByteArrayList> ReadWTItems(int index, WTItemKind kind, BusyWindow* window)
{
    const ItemSource& source = SourceOf(kind);
    WTSendCommand(index, FormatBytes("%s %d\r\n", source.numberCommand, source.most), WTAcknowledge::Expected);
    return ListWTItems(index, kind, window);
}

bool PrepareWTHarmonics(const DriverCall& call, const WTSettings& settings)
{
    if (call.device.type != WT1600) {
        const QByteArray options = WTAsk(call.index, "*OPT?\r\n").value_or(QByteArray());
        return call.device.type == WT5000 || options.contains("G5") || options.contains("G6");
    }
    const QByteArray state = WTAsk(call.index, ":HARM:STAT?\r\n").value_or(QByteArray());
    const qsizetype digit = std::ranges::find_if(state, IsAsciiDigit) - state.begin();
    if ((LeadingInt(QByteArrayView(state).sliced(digit)) != 0) != settings.harmonics) {
        WTSendCommand(call.index, FormatBytes(":HARMonics:STAT %s\r\n", settings.harmonics ? "ON" : "OFF"),
                      WTAcknowledge::Expected);
        SleepMilliseconds(HarmonicsSwitchPause);
    }
    return true;
}

QStringList MakeWTChannelNames(DeviceType type, const WTSettings& settings)
{
    constexpr int TwoDigits = 10;
    constexpr int ThreeDigits = 100;
    QStringList names;
    for (int item = 1; item <= WTNormalItems; ++item)
        names += QString::number(item);
    for (int item = 1; settings.harmonics && type != WT1600 && item <= settings.listItems; ++item) {
        names += Format("H%d", item);
        names += Format("H%d_DC", item);
        for (int order = 1; order <= settings.harmonicOrder; ++order)
            names += Format(item >= TwoDigits && order >= ThreeDigits ? "H%d%d" : "H%d_%d", item, order);
    }
    return names;
}

void LimitWTItems(const DriverCall& call)
{
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    const WTItemCounts counts = CountWTItems(call.device, settings.ValuesPerListItem());
    const bool isHarmonic = settings.harmonics && call.device.type == WT1600;
    const char* const pattern = isHarmonic ? ":NUM:HARM:NUM %d\r\n" : ":NUM:NUM %d\r\n";
    WTSendCommand(call.index, FormatBytes(pattern, counts.normal), WTAcknowledge::Expected);
    if (settings.harmonics && !isHarmonic)
        WTSendCommand(call.index, FormatBytes(":NUM:LIST:NUM %d\r\n", counts.list), WTAcknowledge::Expected);
    WTSendCommand(call.index, ":NUM:FORM FLOAT\r\n", WTAcknowledge::Expected);
}

bool CompareWTChannels(const DriverCall& call)
{
    const RaisedTimeout timeout(call.index, ListTimeout);
    std::optional<std::vector<DeviceChannelInfo>> listed;
    if (IsNewerWT(call.device.type))
        listed = ListItemChannels(call);
    else if (const OlderInstrument found = ReadListing(call); found.complete)
        listed = ListOlderChannels(call, found.analysesHarmonics);
    if (listed)
        KeepsChannelTable(call, *listed);
    return listed.has_value();
}

SetupAnswer AskForWTChannels(const DriverCall& call, int question)
{
    if (IsNewerWT(call.device.type)) {
        const std::optional<std::vector<DeviceChannelInfo>> listed = ListItemChannels(call);
        if (listed)
            KeepsChannelTable(call, *listed);
        return listed ? SetupAnswer::Complete : SetupAnswer::None;
    }
    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    // Coded values name their quantities, and the harmonics are fixed ones.
    if (question >= std::ssize(table) || table[question].description.isEmpty())
        return SetupAnswer::Complete;
    const std::optional<QByteArray> function = WTReadChannelFunction(call.index, question + 1);
    if (!function)
        return SetupAnswer::None;
    KeepsSetup(call, FromCodePage(*function) == table[question].description);
    return question + 1 < std::ssize(table) ? SetupAnswer::Partial : SetupAnswer::Complete;
}

DeviceStatus ReadWTDeviceInfo(const DriverCall& call)
{
    call.own.lastStatus = DEV_STATUS_ERROR;
    const DeviceStatus status = IsNewerWT(call.device.type) ? GetWT1600DeviceInfo(call) : ReadOlderDeviceInfo(call);
    if (status == DEV_STATUS_CONTINUE)
        call.own.lastStatus = status;
    return status;
}
