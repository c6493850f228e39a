#pragma once

// Requests and replies of Modbus TCP and Modbus RTU.

#include "engine/devices/connection/device_io.h"

#include <QByteArrayView>

#include <array>
#include <cstdint>
#include <optional>

enum class ModbusFunction : std::uint8_t {
    ReadCoils = 1,
    ReadDiscreteInputs = 2,
    ReadHoldingRegisters = 3,
    ReadInputRegisters = 4,
    WriteCoil = 5,
    WriteRegister = 6,
    WriteRegisters = 16,
};

/// What a reference such as 40001 or 300017 names.
struct ModbusObject {
    ModbusFunction function;
    int offset;

    static ModbusObject Of(int reference);
    bool IsBit() const { return function <= ModbusFunction::ReadDiscreteInputs; }
};

/// How the frames of one device look.
struct ModbusFraming {
    bool rtu = false;
    int unit = 0;
    bool checkHeader = true;
    bool numbersRequests = true; ///< those that scan; the others have number 0

    /// By the device's Modbus settings or, for a device of another driver, by its interface.
    static ModbusFraming Of(int deviceIndex);
};

/// Whether a device's replies name their requests, so that a late one can be told.
bool HasNumberedModbusReplies(int deviceIndex);

/// One request, and the judge of its reply. Allocates nothing.
class ModbusExchange {
public:
    static constexpr int MaxReadRegisters = 125;
    static constexpr int MaxWriteRegisters = 123;
    static constexpr int MaxReadBits = 2000;
    static constexpr int MaxFrameSize = 260;
    static constexpr int MaxReplyLength = 2 * MaxFrameSize;

    enum class Verdict {
        Incomplete,
        Answered,
        Refused,
        Malformed
    };

    ModbusExchange() = default;
    static ModbusExchange Read(ModbusFraming framing, std::uint16_t transaction, ModbusObject first, int quantity);
    static ModbusExchange WriteCoil(ModbusFraming framing, int address, bool on);
    /// One register goes by the function for one, unless `alwaysSeveral`.
    static ModbusExchange WriteRegisters(ModbusFraming framing, std::uint16_t transaction, int address,
                                         QByteArrayView data, bool alwaysSeveral = false);

    QByteArrayView Request() const { return {m_frame.data(), m_size}; }
    /// At most. Before the reply there may be a late one to an earlier request, which its number tells.
    int ReplyLength() const;
    /// `Refused` is the device's exception reply.
    Verdict Judge(QByteArrayView received) const;
    /// Why the device has refused.
    int ExceptionCode(QByteArrayView received) const;
    /// Whether it was a gateway that refused, which says so for the whole unit, whatever was asked.
    bool IsUnitAway(QByteArrayView refusal) const;
    /// The data bytes of a reply to a read.
    QByteArrayView Data(QByteArrayView received) const;

private:
    ModbusExchange(ModbusFraming framing, std::uint16_t transaction, ModbusFunction function, int address);
    void AddByte(int byte);
    void AddWord(int word);
    ModbusExchange& Finish();
    int FunctionPosition() const;
    int OwnReplyLength() const;
    QByteArrayView WithoutLateReplies(QByteArrayView received) const;
    bool IsNumbered() const;

    ModbusFraming m_framing;
    std::array<char, MaxFrameSize> m_frame{};
    int m_size = 0;
    int m_replyBody = 0; ///< bytes behind the function code, without the CRC
};

struct ModbusReply {
    ModbusExchange::Verdict verdict = ModbusExchange::Verdict::Incomplete;
    QByteArray bytes;
};

/// Sends the request to an open device and waits for its reply, at most for the device's time-out. It
/// also waits for the port unless the device is selected, which on the measurement thread it must be.
ModbusReply RunModbusExchange(int deviceIndex, const ModbusExchange& exchange,
                              TextSecrecy secrecy = TextSecrecy::Plain);

/// Under the device's name, while tracing is on.
void TraceModbus(int deviceIndex, const char* what, QByteArrayView frame = {});

// For the drivers of other devices that speak Modbus. All wait, and fail on a missing, damaged or exception reply.

/// Two bytes for each register, as the device sent them.
std::optional<QByteArray> ModbusReadRegisters(int deviceIndex, int startAddress, int count, ModbusFunction function,
                                              int limitPerRequest);
/// The coil's number counts from 1.
bool ModbusWriteCoil(int deviceIndex, int coil, bool on);
bool ModbusWriteRegister(int deviceIndex, int address, int value);
