#include "drivers/pc_link/pc_link_protocol.h"

#include "common/format.h"

#include <numeric>

namespace {

constexpr char FrameStart = '\x02';
constexpr char FrameEnd = '\x03';
/// Station and processor, before "OK".
constexpr int AddressLength = 4;
constexpr QByteArrayView Accepted = "OK";
constexpr int SumLength = 2;
constexpr int WordLength = 4;

} // namespace

std::uint8_t PCLinkReplySum(QByteArrayView text)
{
    return std::accumulate(text.begin(), text.end(), std::uint8_t(0),
                           [](std::uint8_t sum, char each) { return static_cast<std::uint8_t>(sum + each); });
}

QByteArray PCLinkFrame(int station, const QByteArray& command, bool checksum)
{
    // The processor is the first, and its answer may come at once.
    QByteArray body = FormatBytes("%02d010", station) + command;
    if (checksum)
        body += FormatBytes("%02X", PCLinkReplySum(body));
    return FrameStart + body + FrameEnd + PCLinkLineEnd;
}

bool IsPCLinkAnswerOf(int station, QByteArrayView line)
{
    return line.startsWith(FrameStart + FormatBytes("%02d", station));
}

std::optional<QByteArray> PCLinkAnswer(QByteArrayView line, bool checksum)
{
    if (line.endsWith(PCLinkLineEnd))
        line.chop(1);
    if (!line.startsWith(FrameStart) || !line.endsWith(FrameEnd))
        return std::nullopt;
    QByteArrayView body = line.sliced(1).chopped(1);
    if (checksum) {
        if (body.size() < SumLength)
            return std::nullopt;
        const QByteArrayView sum = body.last(SumLength);
        body.chop(SumLength);
        if (sum != FormatBytes("%02X", PCLinkReplySum(body)))
            return std::nullopt;
    }
    if (body.size() < AddressLength + Accepted.size() || !body.sliced(AddressLength).startsWith(Accepted))
        return std::nullopt;
    return body.sliced(AddressLength + Accepted.size()).toByteArray();
}

std::optional<std::vector<std::uint16_t>> PCLinkWords(QByteArrayView line, int count, bool checksum)
{
    const std::optional<QByteArray> data = PCLinkAnswer(line, checksum);
    if (!data || data->size() != static_cast<qsizetype>(count) * WordLength)
        return std::nullopt;
    std::vector<std::uint16_t> words;
    for (int position = 0; position < data->size(); position += WordLength) {
        bool isNumber = false;
        words.push_back(data->mid(position, WordLength).toUShort(&isNumber, 16));
        if (!isNumber)
            return std::nullopt;
    }
    return words;
}
