#include "drivers/tr7/tr7_logger.h"

#include "common/strings/hex_text.h"
#include "common/time/time_zone.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

#include <QtEndian>

#include <numeric>

namespace {

constexpr char FrameStart = 0x01;
constexpr char Accepted = 0x06;
constexpr int AddressSize = 4;
constexpr int LengthPosition = 3;
constexpr int HeadSize = 5;

constexpr int ValueSize = 2;
constexpr int NoMeasuredValue = 0xEEEE;
constexpr float StepsPerUnit = 10;
constexpr float LowestValue = -100;
/// No logger measures more.
constexpr float HighestValue = 1000;

// Of the information.
constexpr int InformationSize = 256;
constexpr int SerialPosition = 2;
constexpr int ModePosition = 9;
constexpr int KindsPosition = 32;
constexpr int StartedPosition = 43;
constexpr int ElapsedPosition = 44;
constexpr int NamesPosition = 224;
constexpr int NameSize = 16;
constexpr int MeasuredChannels = 2;

// Of the restart.
constexpr int StartDataSize = 64;
constexpr int StartOptionsPosition = 18;
constexpr int StartTimePosition = 19;
constexpr int StartReplySize = 9;

constexpr int TestReplySize = 11;

/// How a request and its reply begin.
QByteArray FrameHead(TR7Command command)
{
    return QByteArray(1, FrameStart).append(static_cast<char>(command));
}

int WordAt(QByteArrayView bytes, qsizetype position)
{
    return qFromLittleEndian<quint16>(bytes.data() + position);
}

bool Send(int index, const QByteArray& request)
{
    FlushDeviceInput(index);
    return WriteDeviceBytes(index, request, true);
}

} // namespace

QByteArray MakeTR7Request(const QString& serialNumber, TR7Command command, QByteArrayView data, char option)
{
    const QByteArray content = data.isEmpty() ? QByteArray(4, '\0') : data.toByteArray();
    QByteArray payload = FrameHead(command).append(option);
    payload.append(static_cast<char>(content.size())).append('\0').append(content);

    constexpr int Digits = 2 * AddressSize;
    QByteArray frame = HexToBytes(serialNumber.toLatin1().rightJustified(Digits, '0').right(Digits));
    std::ranges::reverse(frame);
    frame.append(static_cast<char>(payload.size() + 2)).append('\0').append(payload);
    const int sum = std::accumulate(payload.begin(), payload.end(), 0,
                                    [](int total, char byte) { return total + static_cast<std::uint8_t>(byte); });
    return frame.append(static_cast<char>(sum)).append(static_cast<char>(sum >> 8));
}

TR7Reply TR7Reply::Parse(QByteArrayView received, TR7Command command)
{
    const QByteArray expected = FrameHead(command).append(Accepted);
    if (!expected.startsWith(received.first(std::min<qsizetype>(received.size(), expected.size()))))
        return {State::Refused};
    if (received.size() < HeadSize || received.size() < HeadSize + WordAt(received, LengthPosition))
        return {};
    return {State::Complete, received.sliced(HeadSize, WordAt(received, LengthPosition))};
}

std::array<DeviceScanValue, 2> DecodeTR7Values(QByteArrayView data)
{
    std::array<DeviceScanValue, 2> values;
    for (int channel = 0; channel < MeasuredChannels; ++channel) {
        const int raw = WordAt(data, channel * ValueSize);
        const float value = static_cast<float>(raw) / StepsPerUnit + LowestValue;
        values[channel] = raw == NoMeasuredValue ? DeviceScanValue{ValueStatus::Error, 0}
                          : value > HighestValue ? DeviceScanValue{ValueStatus::Overflow, 0}
                                                 : DeviceScanValue{ValueStatus::Valid, value};
    }
    return values;
}

std::optional<QByteArray> AskTR7(int index, TR7Command command, QByteArrayView data, char option)
{
    const OpenedDevice opened(index);
    if (!opened || !Send(index, MakeTR7Request(GetDevice(index).serial, command, data, option)))
        return std::nullopt;
    const std::optional<QByteArray> head = ReadDeviceExactly(index, HeadSize);
    if (!head || TR7Reply::Parse(*head, command).state == TR7Reply::State::Refused)
        return std::nullopt;
    const int size = WordAt(*head, LengthPosition);
    return size > 0 ? ReadDeviceExactly(index, size) : QByteArray();
}

std::optional<TR7Information> ReadTR7Information(int index)
{
    const std::optional<QByteArray> data = AskTR7(index, TR7Command::Information);
    return data ? ParseTR7Information(*data) : std::nullopt;
}

std::optional<TR7Information> ParseTR7Information(QByteArrayView data)
{
    if (data.size() < InformationSize)
        return std::nullopt;
    TR7Information information{
        .interval = WordAt(data, 0),
        .serialNumber = {},
        .mode = static_cast<std::uint8_t>(data[ModePosition]),
        .started = data[StartedPosition] != 0,
        .elapsedSeconds = WordAt(data, ElapsedPosition),
        .channels = {},
    };
    QByteArray serialNumber = data.sliced(SerialPosition, AddressSize).toByteArray();
    std::ranges::reverse(serialNumber);
    information.serialNumber = QString::fromLatin1(BytesToHex(serialNumber));
    for (int channel = 0; channel < MeasuredChannels; ++channel) {
        const QByteArray name = data.sliced(NamesPosition + channel * NameSize, NameSize).toByteArray();
        information.channels.push_back(
            {static_cast<std::uint8_t>(data[KindsPosition + channel]), FromCodePage(name.split('\0').front())});
        information.channels.back().name.remove(u'\r').remove(u'\n');
    }
    information.channels.push_back({TR7ChannelInfo::Battery, "Bat"});
    return information;
}

TR7Start StartTR7Recording(int index, int interval)
{
    QByteArray data(StartDataSize, '\0');
    qToLittleEndian(static_cast<quint16>(interval), data.data());
    data[StartOptionsPosition] = static_cast<char>(0xF0);
    // The logger knows no summer time; a download adds it to the times of the records.
    qToLittleEndian(static_cast<qint64>(GetStandardTime()), data.data() + StartTimePosition);
    const OpenedDevice opened(index);
    if (!opened || !Send(index, MakeTR7Request(GetDevice(index).serial, TR7Command::StartRecording, data)))
        return TR7Start::NoAnswer;
    const std::optional<QByteArray> reply = ReadDeviceExactly(index, StartReplySize);
    if (!reply)
        return TR7Start::NoAnswer;
    constexpr char Refusal = 0x15;
    const bool isAnswer = reply->startsWith(FrameHead(TR7Command::StartRecording));
    return isAnswer && (*reply)[2] != Refusal ? TR7Start::Started : TR7Start::Refused;
}

bool ProbeTR7(int index)
{
    if (!Send(index, MakeTR7Request(GetDevice(index).serial, TR7Command::Test)))
        return false;
    const std::optional<QByteArray> reply = ReadDeviceExactly(index, TestReplySize);
    return reply && reply->startsWith(QByteArray::fromHex("0135060400"));
}
