#include "drivers/t6000/t6000_transmitter.h"

#include "common/numbers/number_scanner.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/device_io.h"

#include <cmath>

namespace {

constexpr int LongestHeaderLine = 1000;
constexpr int MostHeaderLines = 100;
constexpr int LongestBody = 100'000;

constexpr int LongestText = 50;
constexpr int LongestValue = 30;
constexpr int LongestUnit = 10;
constexpr QByteArrayView HeaderEnd = "\r\n\r\n";
/// Of a degree sign in UTF-8. The second is the sign itself in the code page.
constexpr char FirstByteOfDegree = static_cast<char>(0xC2);

/// What follows up to the next tag or line end.
QByteArray TextAt(QByteArrayView body, qsizetype position, qsizetype longest)
{
    const QByteArrayView text = body.sliced(position).first(std::min(longest, body.size() - position));
    const auto end = std::ranges::find_if(text, [](char each) { return each == '<' || each == '\r' || each == '\n'; });
    return text.first(end - text.begin()).toByteArray();
}

/// Moves behind the next such tag. False without one.
bool FindTag(QByteArrayView body, QByteArrayView tag, qsizetype& position)
{
    const qsizetype found = body.indexOf(tag, position);
    if (found < 0)
        return false;
    position = found + tag.size();
    return true;
}

std::optional<int> ContentLength(QByteArrayView line)
{
    const qsizetype colon = line.indexOf(':');
    if (colon < 0 || line.first(colon).trimmed().compare("Content-Length", Qt::CaseInsensitive) != 0)
        return std::nullopt;
    return LeadingInt(line.sliced(colon + 1).trimmed());
}

} // namespace

std::vector<T6000Channel> T6000ParseChannels(QByteArrayView reply)
{
    constexpr QByteArrayView ChannelTag = "<channel_type>";
    std::vector<T6000Channel> channels;
    qsizetype position = 0;
    while (FindTag(reply, ChannelTag, position)) {
        // What it lacks must not be taken from the next one.
        const qsizetype next = reply.indexOf(ChannelTag, position);
        const QByteArrayView body = next < 0 ? reply : reply.first(next);
        T6000Channel channel;
        channel.info.type = FromCodePage(TextAt(body, position, LongestText));
        if (!FindTag(body, "<measurement_value>", position) || !FindTag(body, "<value>", position))
            break;
        const std::optional<double> value = NumberScanner(TextAt(body, position, LongestValue)).ReadDouble();
        if (value && std::isfinite(static_cast<float>(*value)))
            channel.value = static_cast<float>(*value);
        if (!FindTag(body, "<unit>", position))
            break;
        channel.info.unit = FromCodePage(TextAt(body, position, LongestUnit).replace(FirstByteOfDegree, ""));
        channels.push_back(std::move(channel));
    }
    return channels;
}

T6000Reply T6000Reply::Parse(QByteArrayView received)
{
    const qsizetype headerSize = received.indexOf(HeaderEnd);
    if (headerSize < 0)
        return {};
    const qsizetype bodyPosition = headerSize + HeaderEnd.size();
    for (const QByteArray& line : received.first(headerSize).toByteArray().split('\n')) {
        const std::optional<int> length = ContentLength(line);
        if (!length)
            continue;
        if (*length < 0 || bodyPosition + *length > LongestReply)
            return {State::Invalid};
        if (received.size() >= bodyPosition + *length)
            return {State::Complete, received.sliced(bodyPosition, *length)};
        break;
    }
    return {};
}

std::optional<QByteArray> T6000HttpGet(int index, const QByteArray& request)
{
    StringToDevice(index, request);
    int length = 0;
    for (int count = 0; count < MostHeaderLines; ++count) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestHeaderLine);
        if (!line || line->trimmed().isEmpty())
            break;
        length = ContentLength(*line).value_or(length);
    }
    return length > 0 && length < LongestBody ? ReadDeviceExactly(index, length) : std::nullopt;
}

std::optional<T6000Settings> T6000ReadConfiguration(int index)
{
    // It takes one request on each connection.
    const auto get = [index](const char* request) {
        const OpenedDevice opened(index);
        return opened ? T6000HttpGet(index, request) : std::nullopt;
    };
    const std::optional<QByteArray> channels = get(T6000ChannelRequest);
    const std::optional<QByteArray> serial = channels ? get(T6000SerialRequest) : std::nullopt;
    if (!serial)
        return std::nullopt;
    T6000Settings settings;
    for (const T6000Channel& channel : T6000ParseChannels(*channels))
        settings.channels.push_back(channel.info);
    qsizetype position = 0;
    if (serial->contains("<serialnumber>") && FindTag(*serial, "<number>", position))
        settings.serial = FromCodePage(TextAt(*serial, position, LongestText));
    return settings;
}
