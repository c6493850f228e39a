#include "drivers/w750/setup/setup_image.h"

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/numbers/crc16.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr int CrcSize = sizeof(std::uint16_t);
constexpr int MarkerOffset = 2;
constexpr std::uint16_t Marker = 0xFC03;
constexpr int VersionOffset = 4;
constexpr float Version = 1;

/// Takes fields out of the bytes.
class FieldReader {
public:
    explicit FieldReader(const char* bytes) : m_bytes(bytes) {}

    FieldReader At(int offset) const { return FieldReader(m_bytes + offset); }

    template <class T>
    void Number(int offset, T& field) const
    {
        field = LoadLe<T>(m_bytes + offset);
    }
    void Switch(int offset, bool& field) const { field = m_bytes[offset] != 0; }
    void Text(int offset, int size, QByteArray& field) const
    {
        field = QByteArray(m_bytes + offset, static_cast<qsizetype>(qstrnlen(m_bytes + offset, size)));
    }
    void Text(int offset, int size, QString& field) const
    {
        QByteArray bytes;
        Text(offset, size, bytes);
        field = FromCodePage(bytes);
    }

private:
    const char* m_bytes;
};

/// Puts changed fields back, and touches nothing else: behind a text may be the rest of a longer one.
class FieldWriter {
public:
    explicit FieldWriter(char* bytes) : m_bytes(bytes) {}

    FieldWriter At(int offset) const { return FieldWriter(m_bytes + offset); }

    template <class T>
    void Number(int offset, const T& field) const
    {
        StoreLe(m_bytes + offset, field);
    }
    void Switch(int offset, bool field) const
    {
        if ((m_bytes[offset] != 0) != field)
            m_bytes[offset] = field ? 1 : 0;
    }
    /// Of either kind.
    template <class Characters>
    void Text(int offset, int size, const Characters& field) const
    {
        Characters before;
        FieldReader(m_bytes).Text(offset, size, before);
        if (before == field)
            return;
        QByteArray bytes = Encoded(field).left(size - 1);
        bytes.resize(size, '\0');
        std::memcpy(m_bytes + offset, bytes.constData(), size);
    }

private:
    static QByteArray Encoded(const QByteArray& text) { return text; }
    static QByteArray Encoded(const QString& text) { return ToCodePage(text); }

    char* m_bytes;
};

// The layout. Each record is described once, for reading and for writing.

template <class Fields, class Alarms>
void ExchangeAlarms(const Fields& fields, Alarms& alarms)
{
    constexpr int AlarmSize = 28;
    for (std::size_t i = 0; i < alarms.size(); ++i) {
        const Fields alarm = fields.At(static_cast<int>(i) * AlarmSize);
        alarm.Number(0, alarms[i].type);
        alarm.Number(1, alarms[i].relayMode);
        alarm.Number(2, alarms[i].relay);
        alarm.Number(4, alarms[i].limit);
        alarm.Number(8, alarms[i].delay);
        alarm.Number(12, alarms[i].hysteresis);
    }
}

template <class Fields, class Registers>
void ExchangeRegisters(const Fields& fields, Registers& registers)
{
    constexpr int RangeSize = 4;
    for (std::size_t i = 0; i < registers.size(); ++i) {
        const Fields range = fields.At(static_cast<int>(i) * RangeSize);
        range.Number(0, registers[i].typeAndArea);
        range.Number(1, registers[i].count);
        range.Number(2, registers[i].first);
    }
}

template <class Fields, class Setup>
void Exchange(const Fields& fields, Setup& setup)
{
    const auto forEach = [&fields](int offset, int size, auto& records, const auto& exchange) {
        for (std::size_t i = 0; i < records.size(); ++i)
            exchange(fields.At(offset + static_cast<int>(i) * size), records[i]);
    };
    fields.Number(8, setup.digitalOutputCount);
    forEach(108, 240, setup.channels, [](const Fields& record, auto& channel) {
        record.Number(0, channel.type);
        record.Switch(2, channel.scaled);
        record.Number(3, channel.averaging);
        record.Number(12, channel.spanMin);
        record.Number(16, channel.spanMax);
        record.Number(20, channel.scaleMin);
        record.Number(24, channel.scaleMax);
        record.Text(28, 12, channel.unit);
        ExchangeAlarms(record.At(40), channel.alarms);
    });
    forEach(61548, 436, setup.mathChannels, [](const Fields& record, auto& channel) {
        record.Number(0, channel.on);
        record.Text(1, W750SetupMath::FormulaFieldSize, channel.formulas);
        record.Text(244, 12, channel.unit);
        ExchangeAlarms(record.At(256), channel.alarms);
    });
    forEach(105148, 48, setup.rtuDevices, [](const Fields& record, auto& device) {
        record.Number(0, device.sampleRate);
        record.Number(4, device.slaveId);
        record.Number(5, device.port);
        record.Number(6, device.firstMarker);
        ExchangeRegisters(record.At(8), device.registers);
    });
    forEach(109948, 148, setup.tcpDevices, [](const Fields& record, auto& device) {
        record.Number(0, device.unitId);
        record.Number(2, device.port);
        record.Number(4, device.sampleRate);
        record.Text(8, 80, device.host);
        ExchangeRegisters(record.At(88), device.registers);
        record.Number(128, device.firstMarker);
    });
    forEach(112908, 8, setup.ports, [](const Fields& record, auto& port) {
        record.Number(0, port.baudRate);
        record.Number(2, port.parity);
        record.Number(3, port.dataBits);
        record.Number(4, port.stopBits);
        record.Number(5, port.lineType);
    });
    forEach(112980, 8, setup.outputs, [](const Fields& record, auto& output) {
        record.Number(0, output.device);
        record.Number(1, output.format);
        record.Number(2, output.address);
    });
}

constexpr int DeEnergizedOffset = 112948;

std::uint16_t CrcOf(const QByteArray& bytes)
{
    return ComputeCrc16(QByteArrayView(bytes).sliced(CrcSize));
}

} // namespace

QString W750SetupMath::Formula() const
{
    const qsizetype end = formulas.indexOf('\n');
    return FromCodePage(end < 0 ? formulas : formulas.first(end));
}

void W750SetupMath::SetFormula(const QString& formula)
{
    formulas = ToCodePage(formula);
}

const QStringList& W750ValueTypeNames()
{
    static const QStringList names = {"Float", "Float (Swapped)", "Int16",  "UInt16",
                                      "Int24", "Int24 (Swapped)", "UInt24", "UInt24 (Swapped)",
                                      "Int32", "Int32 (Swapped)", "UInt32", "UInt32 (Swapped)"};
    return names;
}

QString FormatModbusAddress(W750ModbusArea area, int reg)
{
    constexpr int ShortReferences = 10000;
    int base = 30000;
    if (area == W750ModbusArea::Coils)
        base = 10000;
    else if (area == W750ModbusArea::DiscreteInputs)
        base = 20000;
    else if (area == W750ModbusArea::HoldingRegisters)
        base = 40000;
    return QString::number(reg + 1 + (reg < ShortReferences ? base : base * 10));
}

QString FormatModbusRegisterList(const W750ModbusRegisterList& registers)
{
    const auto takesOneRegister = [](int valueType) { return valueType == 2 || valueType == 3; };
    QStringList ranges;
    int total = 0;
    for (const W750ModbusRange& range : registers) {
        if (range.count == 0)
            continue;
        total += range.count;
        const int last = range.first + range.count * (takesOneRegister(range.ValueType()) ? 1 : 2) - 1;
        ranges +=
            Format("%s - %s", FormatModbusAddress(range.Area(), range.first), FormatModbusAddress(range.Area(), last));
    }
    return ranges.isEmpty() ? QString() : Format("(%d) %s", total, ranges.join(';'));
}

W750SetupImage::W750SetupImage() : W750SetupImage(QByteArray()) {}

W750SetupImage::W750SetupImage(QByteArray bytes)
    : channels(256), mathChannels(100), rtuDevices(100), tcpDevices(20), ports(5), outputs(100),
      m_bytes(std::move(bytes))
{
    m_bytes.resize(Size, '\0');
    Exchange(FieldReader(m_bytes.constData()), *this);
    for (std::size_t output = 0; output < deEnergized.size(); ++output)
        deEnergized[output] = m_bytes[DeEnergizedOffset + static_cast<int>(output / 8)] >> (output % 8) & 1;
}

QByteArray W750SetupImage::Bytes() const
{
    QByteArray bytes = m_bytes;
    Exchange(FieldWriter(bytes.data()), *this);
    for (std::size_t byte = 0; byte < deEnergized.size() / 8; ++byte) {
        int bits = 0;
        for (std::size_t bit = 0; bit < 8; ++bit)
            bits |= static_cast<int>(deEnergized[byte * 8 + bit]) << bit;
        bytes[DeEnergizedOffset + static_cast<int>(byte)] = static_cast<char>(bits);
    }
    StoreLe(bytes.data() + MarkerOffset, Marker);
    StoreLe(bytes.data() + VersionOffset, Version);
    StoreLe(bytes.data(), CrcOf(bytes));
    return bytes;
}

bool IsW750SetupIntact(const QByteArray& bytes)
{
    return bytes.size() == W750SetupImage::Size && LoadLe<std::uint16_t>(bytes.constData()) == CrcOf(bytes);
}

std::optional<W750SetupImage> ReadW750SetupFile(const QString& path)
{
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content || content->isEmpty())
        return std::nullopt;
    QByteArray bytes = content->left(W750SetupImage::Size);
    bytes.resize(W750SetupImage::Size, '\0');
    if (!IsW750SetupIntact(bytes) && !Startup()->masterControl)
        return std::nullopt;
    return W750SetupImage(std::move(bytes));
}

bool WriteW750SetupFile(const QString& path, const W750SetupImage& setup)
{
    return WriteWholeFile(path, setup.Bytes());
}
