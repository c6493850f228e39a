#include "drivers/gl_logger/gl_channels.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "drivers/gl_logger/gl_driver.h"
#include "drivers/gl_logger/gl_poll.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/messages/messages.h"

#include <cmath>

namespace {

constexpr int LongestReply = 1000;
constexpr std::int64_t LeastFreeSpace = 20'000'000;
constexpr int SerialLength = 17;
constexpr int GL100Inputs = 4;
constexpr char UnitQuery[] = ":OPT:TUNIT?";
constexpr char UnitKey[] = ":OPT:TUNIT";

struct VoltageRange {
    const char* name;
    float divisor;
    int decimals;
};

constexpr VoltageRange VoltageRanges[] = {
    {"20MV", 1000, 3}, {"50MV", 400, 2},  {"100MV", 200, 2}, {"200MV", 100, 2}, {"500MV", 40, 1},
    {"1V", 20000, 4},  {"2V", 10000, 4},  {"5V", 4000, 3},   {"10V", 2000, 3},  {"20V", 1000, 3},
    {"50V", 400, 2},   {"1_5V", 4000, 3}, {"100V", 200, 2},
};

QByteArray TextBehind(const QByteArray& reply, const char* key)
{
    const qsizetype at = reply.indexOf(key);
    return at < 0 ? QByteArray() : reply.mid(at + qstrlen(key)).replace('\r', "").replace('\n', "");
}

void ApplyVoltageRange(DeviceChannelInfo& channel, const QByteArray& name)
{
    const auto* const range =
        std::ranges::find_if(VoltageRanges, [&name](const VoltageRange& r) { return name == r.name; });
    if (range == std::end(VoltageRanges))
        return;
    channel.factor = range->divisor;
    channel.decimals = range->decimals;
}

void SetFormat(DeviceChannelInfo& channel, const QString& unit, int decimals, float divisor)
{
    channel.unit = unit;
    channel.decimals = decimals;
    channel.factor = divisor;
}

/// Without the quotes, and with the logger's own code for the degree sign.
QString DecodeUnit(QByteArray text)
{
    text.replace('"', "");
    return FromCodePage(text.trimmed()).replace("\\X017", "°", Qt::CaseInsensitive);
}

/// Between the first point and the next comma.
int CountDecimals(const QByteArray& text)
{
    const qsizetype point = text.indexOf('.');
    if (point < 0)
        return 0;
    const qsizetype comma = text.indexOf(',', point);
    return static_cast<int>(
        std::clamp<qsizetype>((comma < 0 ? text.size() : comma) - point - 1, 0, DeviceScalingInfo::MaxDecimals));
}

/// "+10.000,-10.000,"V"", or with a scaling "+10.000,-10.000,"V",+50.00,-50.00,"mm"".
bool ApplyScaling(DeviceChannelInfo& channel, const QByteArray& text, bool isOn)
{
    const QByteArrayList fields = text.split(',');
    const auto number = [&fields](int field) { return static_cast<float>(LeadingDouble(fields[field].trimmed())); };
    if (fields.size() < (isOn ? 6 : 3))
        return false;
    if (isOn) {
        constexpr float LeastDifference = 1e-7F;
        channel.rawHigh = number(0);
        channel.rawLow = number(1);
        channel.scaledHigh = number(3);
        channel.scaledLow = number(4);
        if (std::abs(channel.rawHigh - channel.rawLow) < LeastDifference) {
            channel.rawHigh += 1;
            channel.scaledHigh += 1;
        }
    }
    channel.decimals = CountDecimals(isOn ? text.mid(std::max<qsizetype>(text.indexOf('"'), 0)) : text);
    channel.unit = DecodeUnit(fields[isOn ? 5 : 2]);
    if (static_cast<GLValueKind>(channel.kind) != GLValueKind::Long)
        channel.kind = static_cast<int>(isOn ? GLValueKind::ScaledShort : GLValueKind::Short);
    return true;
}

/// Asks for the channels one after another. False from the first query on that gets no answer.
class ChannelReader {
public:
    ChannelReader(const DriverCall& call, const GLDeviceInfo& settings)
        : m_index(call.index), m_isGL100(call.device.type == DeviceType::GL100), m_settings(settings),
          m_activeCount(call.device.channels)
    {
    }

    /// What holds for all channels.
    bool Begin()
    {
        const QByteArray identification = AskGL(m_index, "*IDN?").value_or(QByteArray());
        m_isReduced = identification.contains("GL820") || identification.contains("GL220");
        const QByteArray unit = AskGL(m_index, UnitQuery).value_or(QByteArray());
        m_temperatureUnit = unit.contains("FAHR") ? "°F" : "°C";
        return unit.contains(UnitKey);
    }

    /// Nothing when it falls silent, or when it was stopped.
    std::optional<std::vector<DeviceChannelInfo>> ReadTable(const DriverCall& call, const std::stop_token& stop = {})
    {
        std::vector<DeviceChannelInfo> table(std::max(call.device.channels, 0));
        for (int position = 0; position < std::ssize(table); ++position) {
            if (stop.stop_requested() || !ReadEntry(call, position, table[position]))
                return std::nullopt;
        }
        return table;
    }

    bool ReadEntry(const DriverCall& call, int position, DeviceChannelInfo& channel)
    {
        channel = {};
        channel.name = call.device.channelNames.value(position);
        const bool isRead = Read(position, channel);
        channel.unit.truncate(MaxChannelTextLength);
        return isRead;
    }

private:
    bool Read(int position, DeviceChannelInfo& channel)
    {
        m_channel = m_settings.CommandName(position);
        SetFormat(channel, "SKIP", 1, 1);
        if (position >= m_activeCount) {
            channel.used = false;
        } else if (position == m_dewPointPosition) {
            SetFormat(channel, m_temperatureUnit, 2, 100);
        } else if (!ReadSetup(position, channel)) {
            return false;
        }
        if (m_isGL100)
            ApplyUserScaling(position, channel);
        return true;
    }

    std::optional<QByteArray> Ask(const char* query) { return AskGL(m_index, FormatBytes(query, m_channel)); }

    /// Empty for a position that has none; nothing when the logger has fallen silent.
    std::optional<QByteArray> AskType()
    {
        if (std::optional<QByteArray> reply = Ask(":AMP:%s:TYPE?"))
            return reply;
        // It may only be late, and must not pass for the answer to the next query.
        std::optional<QByteArray> reply = AskGL(m_index, UnitQuery);
        if (reply && reply->contains(UnitKey))
            return QByteArray();
        return reply && StringFromDevice(m_index, LongestReply) ? reply : std::nullopt;
    }

    bool ReadSetup(int position, DeviceChannelInfo& channel)
    {
        QByteArray type;
        if (!m_isReduced) {
            const std::optional<QByteArray> reply = AskType();
            if (!reply)
                return false;
            if (!reply->startsWith(":AMP") || !reply->contains(":TYP")) {
                channel.kind = static_cast<int>(GLValueKind::Unknown);
                return true;
            }
            type = TextBehind(*reply, ":TYP ");
        }
        QByteArray input;
        if (!m_isGL100 || type == "VT" || type == "TSR" || type == "AC") {
            const std::optional<QByteArray> reply = Ask(":AMP:%s:INPUT?");
            if (!reply)
                return false;
            if (reply->contains("OFF") || reply->contains("NONE")) {
                channel.used = false;
                return true;
            }
            input = TextBehind(*reply, ":INP ");
            if (input == "ATEMP")
                channel.kind = static_cast<int>(GLValueKind::Long);
        }
        return m_isGL100 ? ReadSensor(position, type, channel) : ReadInput(input, channel) && ReadScaling(channel);
    }

    bool ReadSensor(int position, const QByteArray& type, DeviceChannelInfo& channel)
    {
        SetFormat(channel, "", 2, 1);
        if (type == "TH" || type == "CO2_TH")
            ApplyClimateSensor(position, type, channel);
        else if (type == "TSR")
            SetFormat(channel, m_temperatureUnit, 1, 10);
        else if (type == "VT" || type == "AT" || type == "AC" || type == "LU_TH")
            return ReadSensorRange(channel);
        return true;
    }

    bool ReadSensorRange(DeviceChannelInfo& channel)
    {
        const std::optional<QByteArray> reply = Ask(":AMP:%s:RANGE?");
        if (!reply)
            return false;
        const QByteArray range = TextBehind(*reply, ":RANG ");
        if (range == "TCK" || range == "TCT") {
            SetFormat(channel, m_temperatureUnit, 1, 10);
            return true;
        }
        ApplyVoltageRange(channel, range);
        channel.unit = FromCodePage(range).remove("1_5").removeIf([](QChar c) { return c.isDigit(); });
        channel.unit.replace("MV", "mV");
        return true;
    }

    /// It takes three positions: temperature, humidity, and the dew point or the carbon dioxide.
    void ApplyClimateSensor(int position, const QByteArray& type, DeviceChannelInfo& channel)
    {
        if (!m_sensorPosition) {
            m_sensorPosition = position;
            m_activeCount = std::min(m_activeCount, position + 3);
            if (type == "TH")
                m_dewPointPosition = position + 2;
        }
        switch (position - *m_sensorPosition) {
        case 0:
            return SetFormat(channel, m_temperatureUnit, 2, 100);
        case 1:
            return SetFormat(channel, "%", 2, 200);
        default:
            SetFormat(channel, "", 1, 10);
        }
    }

    bool ReadInput(const QByteArray& input, DeviceChannelInfo& channel)
    {
        channel.factor = input == "RH" ? 200 : 10;
        if (input == "RH" || (input == "TEMP" && m_isReduced))
            return true;
        const bool isTemperature = input == "TEMP";
        const std::optional<QByteArray> reply = Ask(isTemperature ? ":AMP:%s:TEMPR?" : ":AMP:%s:RANGE?");
        if (!reply)
            return false;
        if (!isTemperature)
            ApplyVoltageRange(channel, TextBehind(*reply, ":RANG "));
        else if (reply->contains("500"))
            channel.factor = 40;
        else if (reply->contains("100"))
            channel.factor = 200;
        return true;
    }

    bool ReadScaling(DeviceChannelInfo& channel)
    {
        const std::optional<QByteArray> reply = Ask(":SCAL:%s?");
        if (!reply)
            return false;
        const QByteArray points = TextBehind(*reply, "SET");
        return points.isEmpty() ||
               ApplyScaling(channel, points, TextBehind(*reply, "FUNC ").split(';').front().contains("ON"));
    }

    void ApplyUserScaling(int position, DeviceChannelInfo& channel) const
    {
        if (position >= std::ssize(m_settings.scalings))
            return;
        const DeviceScalingInfo& scaling = m_settings.scalings[position];
        if (scaling.x1 == scaling.y1)
            return;
        channel.rawLow = scaling.x1;
        channel.rawHigh = scaling.y1;
        channel.scaledLow = scaling.x2;
        channel.scaledHigh = scaling.y2;
        channel.decimals = scaling.decimals;
        if (!scaling.unit.isEmpty())
            channel.unit = scaling.unit;
    }

    const int m_index;
    const bool m_isGL100;
    const GLDeviceInfo& m_settings;
    bool m_isReduced = false; ///< An older model, without some of the queries.
    QString m_temperatureUnit;
    QByteArray m_channel;
    int m_activeCount;
    std::optional<int> m_sensorPosition;
    int m_dewPointPosition = -1;
};

/// Its network address, which its own display then shows as well.
std::optional<QString> ReadSerial(int index)
{
    const QByteArray address = TextBehind(AskGL(index, ":IF:MAC?").value_or(QByteArray()), ":IF:MAC \"");
    if (address.indexOf('"') != SerialLength)
        return std::nullopt;
    const QByteArray serial = address.first(SerialLength);
    SendToGL(index, ":LABEL:DATA \"" + serial + '"');
    SendToGL(index, ":LABEL:EXEC");
    return FromCodePage(serial);
}

bool ReadDescription(const DriverCall& call, const GLDeviceInfo& settings)
{
    ChannelReader reader(call, settings);
    if (!reader.Begin())
        return false;
    const std::optional<QString> serial =
        call.device.type == DeviceType::GL100 ? QString(GL100Identifier) : ReadSerial(call.index);
    if (!serial)
        return false;
    call.ChangeSettings().serial = *serial;
    std::optional<std::vector<DeviceChannelInfo>> table = reader.ReadTable(call);
    if (table)
        call.own.channelInfo = std::move(*table);
    return table.has_value();
}

int CountBehind(const std::optional<QByteArray>& reply, const char* key)
{
    return std::clamp(LeadingInt(TextBehind(reply.value_or(QByteArray()), key)), 0, GLDeviceInfo::MostInputs);
}

} // namespace

std::optional<QByteArray> AskGL(int index, const QByteArray& query)
{
    SendToGL(index, query);
    std::optional<QByteArray> reply = StringFromDevice(index, LongestReply);
    return reply && !reply->isEmpty() ? reply : std::nullopt;
}

void SendToGL(int index, const QByteArray& command)
{
    StringToDevice(index, command + "\r\n");
}

DeviceStatus ReadGLDeviceInfo(const DriverCall& call, const GLDeviceInfo& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    call.own.lastStatus = DEV_STATUS_CONTINUE;
    return ReadDescription(call, settings) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

bool CheckGLChannels(const DriverCall& call, const GLDeviceInfo& settings, const std::stop_token& stop)
{
    ChannelReader reader(call, settings);
    if (!reader.Begin())
        return false;
    const std::optional<std::vector<DeviceChannelInfo>> table = reader.ReadTable(call, stop);
    if (table)
        KeepsWholeChannelTable(call, *table);
    return table.has_value();
}

SetupAnswer AskForGLChannel(const DriverCall& call, const GLDeviceInfo& settings, int position)
{
    if (call.device.type == DeviceType::GL100)
        return CheckGLChannels(call, settings, {}) ? SetupAnswer::Complete : SetupAnswer::None;
    std::vector<DeviceChannelInfo> table = call.device.channelInfo;
    if (position >= std::ssize(table))
        return SetupAnswer::Complete;
    // One that has told nothing has no values either, and would only cost time.
    if (static_cast<GLValueKind>(table[position].kind) != GLValueKind::Unknown) {
        ChannelReader reader(call, settings);
        if (!reader.Begin() || !reader.ReadEntry(call, position, table[position]))
            return SetupAnswer::None;
        KeepsWholeChannelTable(call, table);
    }
    return position + 1 < std::ssize(table) ? SetupAnswer::Partial : SetupAnswer::Complete;
}

std::optional<GLDeviceInfo> ReadGLChannelCounts(int index)
{
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    GLDeviceInfo counts;
    bool answered = AskGL(index, ":INFO:OPT?").value_or(QByteArray()).contains(":OPT");
    if (GetDevice(index).type == DeviceType::GL100) {
        counts.inputCount = GL100Inputs;
    } else {
        counts.wirelessCount = CountBehind(AskGL(index, ":INFO:WL?"), ":WL ");
        counts.sensorCount = CountBehind(AskGL(index, ":INFO:GS?"), ":GS ");
        const std::optional<QByteArray> inputs = AskGL(index, ":INFO:CH?");
        // Without it the count would be a guess.
        answered = inputs && inputs->contains(":CH");
        counts.inputCount = CountBehind(inputs, " ");
    }
    return answered ? std::optional(counts) : std::nullopt;
}

void LockGLKeyboard(const DriverCall& call)
{
    const bool locks = GLDriver::SettingsOf(call.own).lockKeyboard || TheAuditTrail().IsActive();
    if (call.device.type == DeviceType::GL100 || !locks)
        return;
    SendToGL(call.index, ":STAT:LOCK ON");
    SendToGL(call.index, ":STAT:REM ON");
}

void CheckGLMedia(const DriverCall& call)
{
    const bool keepsRecords = TheAuditTrail().IsActive();
    if (call.device.type == DeviceType::GL100 || !(GLDriver::SettingsOf(call.own).lockKeyboard || keepsRecords))
        return;
    const QByteArray recording = AskGL(call.index, ":DATA:RECORD?").value_or(QByteArray());
    if (!recording.contains(" ON")) {
        if (keepsRecords)
            AddDeviceMessage(MessageKind::DeviceBackupInactive, {}, call.index);
        return;
    }
    const bool onSecondCard = AskGL(call.index, ":DATA:CAPT?").value_or(QByteArray()).contains("\"\\SD2\\\"");
    SendToGL(call.index, FormatBytes(":FILE:CD \"\\SD%d\\\"", onSecondCard ? 2 : 1));
    const QByteArray space = TextBehind(AskGL(call.index, ":FILE:SPACE?").value_or(QByteArray()), ":FILE:SPACE");
    if (const auto bytes = NumberScanner(space).ReadInteger(); bytes && *bytes < LeastFreeSpace)
        AddDeviceMessage(MessageKind::DeviceMediaFull, {}, call.index);
}
