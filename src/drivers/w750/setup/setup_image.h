#pragma once

// The setup of a QORN controller: what it measures and alarms by itself, and the Modbus devices that it polls. The
// controller keeps it in one file of a fixed layout.

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <vector>

enum class W750AlarmType : std::uint8_t {
    Off = 0,
    High = 1,
    Low = 2,
    HighOrOverflow = 3,
    LowOrUnderflow = 4,
    Overflow = 5,
    Underflow = 6,
    Error = 7
};

struct W750SetupAlarm {
    W750AlarmType type = W750AlarmType::Off;
    std::uint8_t relayMode = 0;
    std::uint16_t relay = 0; ///< The digital output, from 1; 0 is none.
    float limit = 0;
    float delay = 0;
    float hysteresis = 0;

    bool HasLimit() const { return type >= W750AlarmType::High && type <= W750AlarmType::LowOrUnderflow; }
};
using W750SetupAlarms = std::array<W750SetupAlarm, 6>;

/// An input channel. Those in use come first.
struct W750SetupChannel {
    static constexpr int UnitLength = 10;

    std::uint16_t type = 0; ///< The number of its module, or the bits of a digital one; 0 for an unused record.
    bool scaled = false;
    std::uint8_t averaging = 0;
    float spanMin = 0;
    float spanMax = 0;
    float scaleMin = 0;
    float scaleMax = 0;
    QString unit;
    W750SetupAlarms alarms;

    bool IsDigitalInput() const { return (type & 0x8001) == 0x8001; }
};

struct W750SetupMath {
    static constexpr int UnitLength = 11;
    static constexpr int FormulaLength = 100;
    static constexpr int FormulaFieldSize = 243;

    std::uint8_t on = 0; ///< Where in `formulas` the prepared one starts; any other value but 0 is on too.
    QByteArray formulas; ///< As the user wrote it, a line feed, and as the controller computes it.
    QString unit;
    W750SetupAlarms alarms;

    QString Formula() const;
    void SetFormula(const QString& formula);
};

/// The areas by their numbers in the file.
enum class W750ModbusArea : std::uint8_t {
    Coils = 1,
    DiscreteInputs = 2,
    HoldingRegisters = 3,
    InputRegisters = 4 ///< So is any number without a name here.
};

struct W750ModbusRange {
    static constexpr int MaxValues = 100;

    std::uint8_t typeAndArea = 0;
    std::uint8_t count = 0; ///< Of values; 0 for an unused range.
    std::uint16_t first = 0;

    W750ModbusArea Area() const { return static_cast<W750ModbusArea>(typeAndArea & 0x0F); }
    int ValueType() const { return typeAndArea >> 4; }
    void SetTypeAndArea(int valueType, W750ModbusArea area)
    {
        typeAndArea = static_cast<std::uint8_t>(valueType << 4 | static_cast<int>(area));
    }
    bool operator==(const W750ModbusRange&) const = default;
};
using W750ModbusRegisterList = std::array<W750ModbusRange, 10>;

/// How the controller reads and writes a value of a Modbus device, by the numbers in the file.
const QStringList& W750ValueTypeNames();
/// The register's reference number: 40001 is the first holding register.
QString FormatModbusAddress(W750ModbusArea area, int reg);
/// "(3) 40001 - 40006"
QString FormatModbusRegisterList(const W750ModbusRegisterList& registers);

struct W750SetupRtuDevice {
    float sampleRate = 0; ///< In seconds.
    std::uint8_t slaveId = 0;
    std::uint8_t port = 0; ///< From 1; 0 is off.
    std::uint16_t firstMarker = 0;
    W750ModbusRegisterList registers;
};

struct W750SetupTcpDevice {
    static constexpr int HostLength = 79;

    std::uint8_t unitId = 0;
    std::uint16_t port = 0;
    float sampleRate = 0;
    QString host;
    W750ModbusRegisterList registers;
    std::uint16_t firstMarker = 0;
};

struct W750SetupPort {
    std::uint16_t baudRate = 0; ///< A tenth of it.
    std::uint8_t parity = 0;
    std::uint8_t dataBits = 0;
    std::uint8_t stopBits = 0;
    std::uint8_t lineType = 0;
};

/// A value that the controller writes to one of its Modbus devices.
struct W750SetupOutput {
    std::uint8_t device = 0; ///< The TCP devices from 1, then the RTU devices; 0 is off.
    std::uint8_t format = 0;
    std::uint16_t address = 0;
};

struct W750SetupImage {
    static constexpr int Size = 128128;
    static constexpr int OutputCount = 200;

    W750SetupImage();
    /// A short text is filled up with zeros.
    explicit W750SetupImage(QByteArray bytes);
    /// All that has no field here is as it was read.
    QByteArray Bytes() const;

    std::uint16_t digitalOutputCount = 0; ///< Of the controller.
    std::vector<W750SetupChannel> channels;
    std::vector<W750SetupMath> mathChannels;
    std::vector<W750SetupRtuDevice> rtuDevices;
    std::vector<W750SetupTcpDevice> tcpDevices;
    std::vector<W750SetupPort> ports;
    std::vector<W750SetupOutput> outputs;
    std::bitset<256> deEnergized; ///< The digital outputs that are switched off then.

private:
    QByteArray m_bytes;
};

/// Whether these are the bytes of a setup, undamaged.
bool IsW750SetupIntact(const QByteArray& bytes);
/// Nothing when the file is missing, damaged or something else.
std::optional<W750SetupImage> ReadW750SetupFile(const QString& path);
/// False leaves the file as it was.
bool WriteW750SetupFile(const QString& path, const W750SetupImage& setup);
