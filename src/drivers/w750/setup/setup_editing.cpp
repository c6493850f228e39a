#include "drivers/w750/setup/setup_editing.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/texts.h"
#include "drivers/w750/w750_modules.h"
#include "engine/devices/texts.h"

#include <utility>

namespace {

using Column = W750SetupColumn;
using Page = W750SetupPage;
using Cell = SetupCell;

constexpr int DefaultTcpPort = 502;
constexpr float DefaultSampleRate = 10;
constexpr double ShortestSampleRate = 0.1;
constexpr double LongestSampleRate = 99999;
constexpr int MostAveraged = 100;
constexpr int HighestRegister = 0xFFFF;
constexpr int NumberLength = 10;

const QStringList AlarmTypeNames{"Off", "H", "L", "H+OFL", "L+UFL", "OFL", "UFL", "ERR"};
const QStringList RelayModes{"Hold", "500ms", "1s", "2s", "5s", "10s"};
const QStringList OutputFormats{"Coil / Bit", "Float", "Float (Swapped)", "Int16", "Int32", "Int32 (Swapped)"};

/// Numbers from 1 on in a pattern.
QStringList Numbered(const char* pattern, int count)
{
    QStringList names;
    for (int number = 1; number <= count; ++number)
        names += Format(pattern, number);
    return names;
}

QStringList PortChoices()
{
    return QStringList(LoadResourceText(text::Off)) + QStringList{"0", "1", "2", "3", "4"};
}

QStringList OutputDevices(const W750SetupImage& setup)
{
    return QStringList(LoadResourceText(text::Off)) + Numbered("MBTCP%02d", static_cast<int>(setup.tcpDevices.size())) +
           Numbered("MBRTU%02d", static_cast<int>(setup.rtuDevices.size()));
}

/// An entry that the file names may not exist.
Cell ChoiceAt(const QStringList& choices, int position)
{
    return Cell::MakeChoice(choices.value(position), choices);
}

Cell NumberCell(double value, int length = NumberLength)
{
    return Cell::MakeText(Format("%g", value), true, length);
}

float ToFloat(const QString& typed)
{
    return static_cast<float>(ParseFloatValue(typed));
}

template <class Number>
void TakeChoice(const QStringList& choices, const QString& chosen, Number& field)
{
    if (const qsizetype position = choices.indexOf(chosen); position >= 0)
        field = static_cast<Number>(position);
}

// Channels

int PowerQuantityCount(int moduleNumber)
{
    return moduleNumber == W750Module::PowerMeter493 ? 4 : 8;
}

bool IsPowerMeter(int moduleNumber)
{
    return moduleNumber == W750Module::PowerMeter493 || moduleNumber == W750Module::PowerMeter494 ||
           moduleNumber == W750Module::PowerMeter495;
}

/// Names the channels as the controller does, by counting each kind.
class ChannelLabels {
public:
    W750SetupEditing::ChannelLabel Next(const W750SetupChannel& channel)
    {
        if (channel.IsDigitalInput())
            return {Format("DI%d", ++m_digital), Color{0x00FFFF}};
        if (IsPowerMeter(channel.type))
            return {NextPowerQuantity(PowerQuantityCount(channel.type)), Color{0xFFEBE6}};
        if (channel.type == W750Module::DoubleCounter)
            return {Format("CI%d", ++m_counters), Color{0xDCEBFF}};
        return {Format("AI%d", ++m_analog), Color{0x00FF00}};
    }

private:
    QString NextPowerQuantity(int quantities)
    {
        constexpr int Phases = 3;
        static const QStringList names{"U", "I", "P", "E", "RP", "AP", "F", "CP"};
        const int phase = m_powerPosition / quantities + Phases * m_powerModules + 1;
        const QString name = names[m_powerPosition % quantities] + QString::number(phase);
        if (++m_powerPosition >= Phases * quantities) {
            m_powerPosition = 0;
            ++m_powerModules;
        }
        return name;
    }

    int m_analog = 0;
    int m_digital = 0;
    int m_counters = 0;
    int m_powerModules = 0;
    int m_powerPosition = 0;
};

Cell InputCell(const W750SetupChannel& channel, int column)
{
    if (column == Column::Scaling)
        return Cell::MakeCheck(channel.scaled, true);
    if (column == Column::Average)
        return NumberCell(channel.averaging);
    if (!channel.scaled)
        return {};
    switch (column) {
    case Column::SpanMin:
        return NumberCell(channel.spanMin);
    case Column::SpanMax:
        return NumberCell(channel.spanMax);
    case Column::ScaleMin:
        return NumberCell(channel.scaleMin);
    case Column::ScaleMax:
        return NumberCell(channel.scaleMax);
    default:
        return Cell::MakeText(channel.unit, true, W750SetupChannel::UnitLength);
    }
}

void StoreInput(W750SetupChannel& channel, int column, const QString& value)
{
    switch (column) {
    case Column::Scaling:
        channel.scaled = value == "1";
        return;
    case Column::SpanMin:
        channel.spanMin = ToFloat(value);
        return;
    case Column::SpanMax:
        channel.spanMax = ToFloat(value);
        return;
    case Column::ScaleMin:
        channel.scaleMin = ToFloat(value);
        return;
    case Column::ScaleMax:
        channel.scaleMax = ToFloat(value);
        return;
    case Column::Unit:
        channel.unit = value;
        return;
    default:
        channel.averaging = static_cast<std::uint8_t>(std::clamp<double>(ParseFloatValue(value), 1, MostAveraged));
    }
}

void TidyInput(W750SetupChannel& channel)
{
    channel.averaging = static_cast<std::uint8_t>(std::clamp<int>(channel.averaging, 1, MostAveraged));
    if (!channel.scaled || !channel.IsDigitalInput())
        return;
    for (float* limit : {&channel.spanMin, &channel.spanMax, &channel.scaleMin, &channel.scaleMax})
        *limit = std::clamp(*limit, 0.0F, 1.0F);
    channel.scaled = channel.spanMin != channel.spanMax;
}

Cell MathCell(const W750SetupMath& channel, int column)
{
    if (column == Column::On)
        return Cell::MakeCheck(channel.on != 0, true);
    if (column == Column::Formula)
        return Cell::MakeText(channel.Formula(), true, W750SetupMath::FormulaLength);
    return Cell::MakeText(channel.unit, true, W750SetupMath::UnitLength);
}

void StoreMath(W750SetupMath& channel, int column, const QString& value)
{
    if (column == Column::On)
        channel.on = value == "1" ? 1 : 0;
    else if (column == Column::Formula)
        channel.SetFormula(value);
    else
        channel.unit = value;
}

// Modbus devices

QString HostText(const W750SetupTcpDevice& device)
{
    const bool isUsual = device.port == 0 || device.port == DefaultTcpPort;
    return isUsual ? device.host : Format("%s:%d", device.host, device.port);
}

void SetHostText(W750SetupTcpDevice& device, const QString& typed)
{
    const qsizetype colon = typed.indexOf(':');
    const int port = colon < 0 ? 0 : LeadingInt(QStringView(typed).sliced(colon + 1));
    device.host = typed.left(colon).trimmed();
    device.port = static_cast<std::uint16_t>(port > 0 && port <= HighestRegister ? port : DefaultTcpPort);
}

template <class Device>
Cell ModbusDeviceCell(const Device& device, int id, int column)
{
    constexpr int IdDigits = 3;
    constexpr int SampleRateLength = 6;
    switch (column) {
    case Column::Id:
        return Cell::MakeText(QString::number(id), true, IdDigits);
    case Column::SampleRate:
        return NumberCell(device.sampleRate == 0 ? DefaultSampleRate : device.sampleRate, SampleRateLength);
    case Column::Registers:
        return {Cell::Kind::Selection, FormatModbusRegisterList(device.registers), {}, true};
    default:
        return NumberCell(std::max<int>(device.firstMarker, 1));
    }
}

/// A text that is no number changes nothing.
template <class Device>
void StoreModbusDevice(Device& device, std::uint8_t& id, int column, const QString& value)
{
    constexpr int HighestId = 255;
    bool isNumber = !value.isEmpty();
    if (column == Column::SampleRate) {
        const double rate = ParseFloatValue(value, &isNumber);
        if (isNumber && !value.isEmpty())
            device.sampleRate = static_cast<float>(std::clamp(rate, ShortestSampleRate, LongestSampleRate));
        return;
    }
    const int number = ParseIntValue(value, &isNumber, 0, column == Column::Id ? HighestId : HighestRegister);
    if (!isNumber || value.isEmpty())
        return;
    if (column == Column::Id)
        id = static_cast<std::uint8_t>(number);
    else
        device.firstMarker = static_cast<std::uint16_t>(std::max(number, 1));
}

template <class Device>
void TidyModbusDevice(Device& device)
{
    if (device.sampleRate == 0)
        device.sampleRate = DefaultSampleRate;
    device.firstMarker = std::max<std::uint16_t>(device.firstMarker, 1);
}

} // namespace

W750SetupEditing::W750SetupEditing(W750SetupImage& setup)
    : m_setup(setup), m_relays(QStringList(LoadResourceText(text::None)) + Numbered("DO%d", setup.digitalOutputCount))
{
    ChannelLabels labels;
    for (std::size_t i = 0; i < setup.channels.size(); ++i) {
        if (setup.channels[i].type == 0)
            continue;
        m_channels.push_back(i);
        m_labels.push_back(labels.Next(setup.channels[i]));
    }
}

int W750SetupEditing::RowCount(Page page) const
{
    switch (page) {
    case Page::Input:
        return static_cast<int>(m_channels.size());
    case Page::Alarms:
        return static_cast<int>(m_channels.size() + m_setup.mathChannels.size());
    case Page::Math:
        return static_cast<int>(m_setup.mathChannels.size());
    case Page::ModbusRtu:
        return static_cast<int>(m_setup.rtuDevices.size());
    case Page::ModbusTcp:
        return static_cast<int>(m_setup.tcpDevices.size());
    default:
        return static_cast<int>(m_setup.outputs.size());
    }
}

QString W750SetupEditing::RowText(Page page, int row) const
{
    constexpr std::array Patterns{"%d", "%d", "A%03d", "MBRTU%02d", "MBTCP%02d", "MBO%02d"};
    return Format(Patterns.at(static_cast<std::size_t>(page)), row + 1);
}

W750SetupEditing::ChannelLabel W750SetupEditing::Label(int row) const
{
    return HasChannel(row)
               ? m_labels[row]
               : ChannelLabel{Format("A%03d", row - static_cast<int>(m_channels.size()) + 1), Color{0xFFFFFF}};
}

W750SetupAlarms& W750SetupEditing::AlarmsAt(int row) const
{
    return HasChannel(row) ? ChannelAt(row).alarms : m_setup.mathChannels[row - m_channels.size()].alarms;
}

// What is shown

SetupCell W750SetupEditing::AlarmCell(const W750SetupAlarm& alarm, int part) const
{
    const bool isOn = alarm.type != W750AlarmType::Off;
    switch (part) {
    case Column::AlarmType:
        return ChoiceAt(AlarmTypeNames, static_cast<int>(alarm.type));
    case Column::Relay:
        return isOn ? ChoiceAt(m_relays, alarm.relay) : SetupCell();
    case Column::RelayMode:
        return isOn && alarm.relay > 0 ? ChoiceAt(RelayModes, alarm.relayMode) : SetupCell();
    default:
        break;
    }
    if (!alarm.HasLimit())
        return {};
    return NumberCell(part == Column::Limit ? alarm.limit : part == Column::Delay ? alarm.delay : alarm.hysteresis);
}

SetupCell W750SetupEditing::Cell(Page page, int row, int column) const
{
    switch (page) {
    case Page::Input:
        return InputCell(ChannelAt(row), column);
    case Page::Alarms: {
        const int position = column - Column::FirstAlarm;
        return AlarmCell(AlarmsAt(row).at(position / Column::ColumnsPerAlarm), position % Column::ColumnsPerAlarm);
    }
    case Page::Math:
        return MathCell(m_setup.mathChannels[row], column);
    case Page::ModbusRtu: {
        const W750SetupRtuDevice& device = m_setup.rtuDevices[row];
        if (column != Column::Port)
            return ModbusDeviceCell(device, device.slaveId, column);
        SetupCell port = ChoiceAt(PortChoices(), device.port);
        port.hasButton = true;
        return port;
    }
    case Page::ModbusTcp: {
        const W750SetupTcpDevice& device = m_setup.tcpDevices[row];
        return column == Column::Host ? Cell::MakeText(HostText(device), true, W750SetupTcpDevice::HostLength)
                                      : ModbusDeviceCell(device, device.unitId, column);
    }
    default: {
        const W750SetupOutput& output = m_setup.outputs[row];
        if (column == Column::Device)
            return ChoiceAt(OutputDevices(m_setup), output.device);
        return column == Column::Format ? ChoiceAt(OutputFormats, output.format)
                                        : NumberCell(std::max<int>(output.address, 1));
    }
    }
}

// Edits

void W750SetupEditing::SetCell(Page page, int row, int column, const QString& value)
{
    // What is shown may have fewer digits than what is stored.
    if (value != Cell(page, row, column).text)
        Store(page, row, column, value);
}

void W750SetupEditing::StoreAlarm(W750SetupAlarm& alarm, int part, const QString& value) const
{
    switch (part) {
    case Column::AlarmType:
        return TakeChoice(AlarmTypeNames, value, alarm.type);
    case Column::Limit:
        alarm.limit = ToFloat(value);
        return;
    case Column::Delay:
        alarm.delay = std::max(ToFloat(value), 0.0F);
        return;
    case Column::Hysteresis:
        alarm.hysteresis = std::max(ToFloat(value), 0.0F);
        return;
    case Column::Relay:
        return TakeChoice(m_relays, value, alarm.relay);
    default:
        return TakeChoice(RelayModes, value, alarm.relayMode);
    }
}

void W750SetupEditing::Store(Page page, int row, int column, const QString& value)
{
    switch (page) {
    case Page::Input:
        return StoreInput(ChannelAt(row), column, value);
    case Page::Alarms: {
        const int position = column - Column::FirstAlarm;
        return StoreAlarm(AlarmsAt(row).at(position / Column::ColumnsPerAlarm), position % Column::ColumnsPerAlarm,
                          value);
    }
    case Page::Math:
        return StoreMath(m_setup.mathChannels[row], column, value);
    case Page::ModbusRtu: {
        W750SetupRtuDevice& device = m_setup.rtuDevices[row];
        return column == Column::Port ? TakeChoice(PortChoices(), value, device.port)
                                      : StoreModbusDevice(device, device.slaveId, column, value);
    }
    case Page::ModbusTcp: {
        W750SetupTcpDevice& device = m_setup.tcpDevices[row];
        return column == Column::Host ? SetHostText(device, value)
                                      : StoreModbusDevice(device, device.unitId, column, value);
    }
    default:
        break;
    }
    W750SetupOutput& output = m_setup.outputs[row];
    if (column == Column::Device)
        return TakeChoice(OutputDevices(m_setup), value, output.device);
    if (column == Column::Format)
        return TakeChoice(OutputFormats, value, output.format);
    bool isNumber = true;
    const int address = ParseIntValue(value, &isNumber, 1, HighestRegister);
    if (isNumber && !value.isEmpty())
        output.address = static_cast<std::uint16_t>(address);
}

std::optional<SetupCell> W750SetupEditing::OfferForColumn(Page page, int column) const
{
    constexpr int InputLength = 11;
    constexpr int AlarmLength = 20;
    constexpr int MarkerDigits = 3;
    constexpr int AddressDigits = 5;
    const bool isModbusDevice = page == Page::ModbusRtu || page == Page::ModbusTcp;
    if (isModbusDevice && column == Column::Registers)
        return Cell::MakeChoice({}, Numbered("%d", RowCount(page)));
    if (page == Page::Alarms) {
        // As for an alarm that has all of them.
        const W750SetupAlarm alarm{.type = W750AlarmType::High, .relay = 1};
        SetupCell cell = AlarmCell(alarm, (column - Column::FirstAlarm) % Column::ColumnsPerAlarm);
        if (cell.kind == Cell::Kind::Text)
            cell.maxLength = AlarmLength;
        return cell;
    }
    if (page == Page::Input)
        return column == Column::Scaling ? Cell::MakeCheck(false, true) : Cell::MakeText({}, true, InputLength);
    SetupCell cell = Cell(page, 0, column);
    if (isModbusDevice && column == Column::Marker)
        cell.maxLength = MarkerDigits;
    if (isModbusDevice && column == Column::SampleRate)
        cell.maxLength = NumberLength;
    if (page == Page::ModbusOutputs && column == Column::Address)
        cell.maxLength = AddressDigits;
    return cell;
}

void W750SetupEditing::SetColumn(Page page, int column, const std::vector<int>& marked, const QString& value)
{
    if ((page == Page::ModbusRtu || page == Page::ModbusTcp) && column == Column::Registers) {
        const W750ModbusRegisterList source = RegistersOf(page, value.toInt() - 1);
        for (const int row : marked)
            RegistersOf(page, row) = source;
        return;
    }
    if (page == Page::ModbusTcp && column == Column::Host && value.isEmpty())
        return;
    for (const int row : marked)
        Store(page, row, column, value);
}

W750SetupPort* W750SetupEditing::PortOf(int row, int* number)
{
    const int port = m_setup.rtuDevices[row].port - 1;
    if (port < 0 || port >= static_cast<int>(m_setup.ports.size()))
        return nullptr;
    if (number)
        *number = port;
    return &m_setup.ports[port];
}

W750ModbusRegisterList& W750SetupEditing::RegistersOf(Page page, int row)
{
    return page == Page::ModbusRtu ? m_setup.rtuDevices.at(row).registers : m_setup.tcpDevices.at(row).registers;
}

void W750SetupEditing::Tidy(W750SetupAlarms& alarms) const
{
    for (W750SetupAlarm& alarm : alarms) {
        if (alarm.relay > m_setup.digitalOutputCount)
            alarm.relay = 0;
        if (alarm.relayMode >= RelayModes.size())
            alarm.relayMode = 0;
    }
}

void W750SetupEditing::StoreEdits()
{
    for (const std::size_t channel : m_channels) {
        TidyInput(m_setup.channels[channel]);
        Tidy(m_setup.channels[channel].alarms);
    }
    for (W750SetupMath& channel : m_setup.mathChannels)
        Tidy(channel.alarms);
    std::ranges::for_each(m_setup.rtuDevices, TidyModbusDevice<W750SetupRtuDevice>);
    for (W750SetupTcpDevice& device : m_setup.tcpDevices) {
        TidyModbusDevice(device);
        if (device.port == 0)
            device.port = DefaultTcpPort;
    }
    for (W750SetupOutput& output : m_setup.outputs)
        output.address = std::max<std::uint16_t>(output.address, 1);
}
