#include "drivers/senso_torq/senso_torq_quantities.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"

#include <QtEndian>

#include <algorithm>

namespace {

constexpr int DigitsPerByte = 2;
constexpr int ChecksumDigits = 2;

bool IsValueDigit(char letter)
{
    return IsAsciiDigit(letter) || (letter >= 'A' && letter <= 'F');
}

} // namespace

std::optional<QByteArrayView> CheckSensoTorqLine(QByteArrayView line)
{
    const qsizetype end = line.indexOf('*');
    if (end < 1)
        return std::nullopt;
    const QByteArrayView reply = line.first(end);
    int sum = 0;
    for (const char each : reply.sliced(1))
        sum ^= each & 0xFF;
    const QByteArrayView digits = line.sliced(end + 1);
    const std::optional<std::int64_t> sent =
        NumberScanner(digits.first(std::min<qsizetype>(digits.size(), ChecksumDigits))).ReadHexInteger();
    return sent == sum ? std::optional(reply) : std::nullopt;
}

std::optional<float> FindSensoTorqValue(QByteArrayView reply, const SensoTorqQuantity& quantity)
{
    const qsizetype letter = reply.indexOf(quantity.letter);
    if (letter < 0)
        return std::nullopt;
    const QByteArrayView rest = reply.sliced(letter + 1);
    const QByteArrayView digits(rest.begin(), std::ranges::find_if_not(rest, IsValueDigit));
    if (digits.isEmpty())
        return std::nullopt;
    // The lowest byte comes first, and the highest that are sent carry the sign.
    std::array<char, sizeof(qint32)> bytes{};
    char last = 0;
    for (std::size_t position = 0; position < bytes.size(); ++position) {
        const qsizetype at = static_cast<qsizetype>(position) * DigitsPerByte;
        if (at < digits.size())
            last = static_cast<char>(digits.sliced(at, std::min<qsizetype>(DigitsPerByte, digits.size() - at))
                                         .toByteArray()
                                         .toInt(nullptr, 16));
        const bool isNegative = (last & 0x80) != 0;
        bytes[position] = at < digits.size() ? last : static_cast<char>(isNegative ? 0xFF : 0);
    }
    return static_cast<float>(qFromLittleEndian<qint32>(bytes.data())) * quantity.scale;
}
