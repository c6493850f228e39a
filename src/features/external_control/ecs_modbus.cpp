#include "features/external_control/ecs_modbus.h"

#include "common/format.h"

#include <QtEndian>

namespace {

// Positions in a frame.
constexpr int ProtocolAt = 2;
constexpr int LengthAt = 4;
constexpr int UnitAt = 6;
constexpr int FunctionAt = 7;
constexpr int AddressAt = 8;
constexpr int QuantityAt = 10;
constexpr int ByteCountAt = 12;
constexpr int DataAt = 13;

constexpr int BitsPerByte = 8;
/// What fits an answer of 1000 bytes. Beyond the standard's 125 only the header's length tells how many they are.
constexpr int MostRegistersRead = 495;
constexpr int ExceptionBit = 0x80;

enum class EcsFunction : std::uint8_t {
    ReadCoils = 1,
    ReadInputs = 2,
    ReadHoldingRegisters = 3,
    ReadInputRegisters = 4,
    WriteRegister = 6,
    WriteCoils = 15,
    WriteRegisters = 16,
};

enum class Refusal : char {
    IllegalFunction = 1,
    IllegalAddress = 2,
    IllegalValue = 3,
    Busy = 6,
};

std::uint16_t WordAt(QByteArrayView bytes, qsizetype position)
{
    return qFromBigEndian<std::uint16_t>(bytes.data() + position);
}

QByteArray WordBytes(qsizetype value)
{
    QByteArray bytes(2, '\0');
    qToBigEndian(static_cast<std::uint16_t>(value), bytes.data());
    return bytes;
}

class Request {
public:
    Request(EcsUnits& units, QByteArrayView frame)
        : m_units(units), m_frame(frame), m_unit(static_cast<std::uint8_t>(frame[UnitAt]) - 1)
    {
    }

    EcsModbusAnswer Serve()
    {
        switch (static_cast<EcsFunction>(m_frame[FunctionAt])) {
        case EcsFunction::ReadCoils:
        case EcsFunction::ReadInputs:
            return IfWhole([this] { return ReadCoils(); });
        case EcsFunction::ReadHoldingRegisters:
        case EcsFunction::ReadInputRegisters:
            return IfWhole([this] { return ReadRegisters(); });
        case EcsFunction::WriteRegister:
            return IfWhole([this] { return Write(m_frame.sliced(QuantityAt, 2).toByteArray()); });
        case EcsFunction::WriteCoils:
            return IfWhole([this] { return WriteSeveral((Range().count + BitsPerByte - 1) / BitsPerByte); });
        case EcsFunction::WriteRegisters:
            return IfWhole([this] { return WriteSeveral(2 * Range().count); });
        }
        return Refuse(Refusal::IllegalFunction);
    }

private:
    EcsModbusAnswer IfWhole(const std::function<EcsModbusAnswer()>& serve) const
    {
        return m_frame.size() >= ByteCountAt ? serve() : Refuse(Refusal::IllegalValue);
    }

    RegisterArea Range() const { return {WordAt(m_frame, AddressAt), WordAt(m_frame, QuantityAt)}; }

    EcsModbusAnswer Answer(int function, const QByteArray& data) const
    {
        const QByteArray body = QByteArray(1, m_frame[UnitAt]) + static_cast<char>(function) + data;
        return {m_frame.first(LengthAt).toByteArray() + WordBytes(body.size()) + body};
    }

    EcsModbusAnswer Refuse(Refusal why) const
    {
        return Answer(m_frame[FunctionAt] | ExceptionBit, QByteArray(1, static_cast<char>(why)));
    }

    EcsModbusAnswer AnswerRead(const QByteArray& data) const
    {
        return Answer(m_frame[FunctionAt], static_cast<char>(data.size()) + data);
    }

    EcsModbusAnswer ReadCoils()
    {
        const RegisterArea range = Range();
        if (range.count == 0 || range.End() > ecs::CoilCount)
            return Refuse(Refusal::IllegalAddress);
        if (EcsUnits::AwaitSession())
            return Refuse(Refusal::Busy);
        QByteArray data((range.count + BitsPerByte - 1) / BitsPerByte, '\0');
        for (int bit = 0; const bool on : m_units.ReadCoils(m_unit, range)) {
            data[bit / BitsPerByte] |= static_cast<char>(on << bit % BitsPerByte);
            ++bit;
        }
        return AnswerRead(data);
    }

    EcsModbusAnswer ReadRegisters()
    {
        const RegisterArea range = Range();
        if (range.count == 0 || range.count > MostRegistersRead || range.End() > ecs::RegisterCount)
            return Refuse(Refusal::IllegalAddress);
        if (EcsUnits::AwaitSession())
            return Refuse(Refusal::Busy);
        QByteArray data;
        for (const std::uint16_t value : m_units.ReadRegisters(m_unit, range))
            data += WordBytes(value);
        return AnswerRead(data);
    }

    /// The bytes of coils go into the registers too.
    EcsModbusAnswer WriteSeveral(int byteCount)
    {
        if (m_frame.size() != DataAt + byteCount || static_cast<std::uint8_t>(m_frame[ByteCountAt]) != byteCount)
            return Refuse(Refusal::IllegalValue);
        return Write(m_frame.sliced(DataAt).toByteArray());
    }

    EcsModbusAnswer Write(QByteArray data)
    {
        const int first = Range().first;
        std::vector<std::uint16_t> values((data.size() + 1) / 2);
        if (values.empty() || first + std::ssize(values) > ecs::RegisterCount)
            return Refuse(Refusal::IllegalAddress);
        data += '\0';
        qFromBigEndian<std::uint16_t>(data.constData(), std::ssize(values), values.data());
        const auto mustWait = [&] { return !IsForProjects(first, values) && EcsUnits::AwaitSession(); };
        if (mustWait())
            return Refuse(Refusal::Busy);
        m_units.WriteRegisters(m_unit, first, values);
        // A program that has begun to end meanwhile may not have seen it.
        if (mustWait())
            return Refuse(Refusal::Busy);

        HidePassword(first, values);
        QStringList list;
        for (const std::uint16_t value : values)
            list += QString::number(value);
        return {Answer(m_frame[FunctionAt], m_frame.sliced(AddressAt, ByteCountAt - AddressAt).toByteArray()).frame,
                Format("ECS\nSlave:%d\nAddr:%d\nData:%s\n", m_unit + 1, first, list.join(u','))};
    }

    EcsUnits& m_units;
    QByteArrayView m_frame;
    int m_unit;
};

} // namespace

bool BeginsModbusFrame(QByteArrayView input)
{
    return input.size() >= ModbusMarkLength && WordAt(input, ProtocolAt) == 0;
}

std::optional<int> ModbusFrameLength(QByteArrayView input)
{
    return input.size() >= UnitAt ? std::optional(UnitAt + WordAt(input, LengthAt)) : std::nullopt;
}

EcsModbusAnswer ServeEcsModbusFrame(EcsUnits& units, QByteArrayView frame)
{
    return frame.size() > FunctionAt ? Request(units, frame).Serve() : EcsModbusAnswer();
}
