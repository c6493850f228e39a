#include "common/strings/sms_text.h"

#include "common/numbers/bit_buffer.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"

#include <algorithm>

namespace {

constexpr int BitsPerSeptet = 7;
constexpr int TimeStampOctets = 7;

/// Reads the hexadecimal text of a message from the front, two digits to an octet.
class PduReader {
public:
    explicit PduReader(QByteArrayView pdu) : m_rest(pdu) {}

    QByteArrayView Take(qsizetype octets)
    {
        const QByteArrayView digits = m_rest.first(std::clamp<qsizetype>(2 * octets, 0, m_rest.size()));
        m_rest = m_rest.sliced(digits.size());
        return digits;
    }

    int TakeNumber() { return static_cast<int>(NumberScanner(Take(1)).ReadHexInteger().value_or(0)); }

    /// Decimal digits are stored with the two of each octet swapped.
    QByteArray TakeSwapped(int octets)
    {
        QByteArray digits = Take(octets).toByteArray();
        for (qsizetype index = 0; index + 1 < digits.size(); index += 2)
            std::swap(digits[index], digits[index + 1]);
        return digits;
    }

    QString TakePhoneNumber(int octets)
    {
        Take(1); // type of address
        return QString::fromLatin1(TakeSwapped(octets).toUpper()).remove('F');
    }

    TimeValue TakeTimeStamp()
    {
        const QByteArray digits = TakeSwapped(TimeStampOctets);
        const auto pair = [&digits](int index) { return LeadingInt(digits.mid(2 * index, 2)); };
        return MakeTimeValue({pair(2), pair(1), 2000 + pair(0), pair(3), pair(4), pair(5)});
    }

    QString TakeSeptets(int count)
    {
        const QByteArray bytes = HexToBytes(Take(m_rest.size()));
        const BitBuffer bits(bytes.begin(), bytes.end());
        QString text;
        for (int index = 0; index < count; ++index) {
            int code = 0;
            for (int bit = 0; bit < BitsPerSeptet; ++bit)
                code |= TestBit(bits, BitsPerSeptet * index + bit) << bit;
            if (code == 0)
                break;
            text += QChar(code);
        }
        return text;
    }

private:
    QByteArrayView m_rest;
};

/// In the order of their codes. A blank stands for those that would erase a letter or end the message.
constexpr QStringView GsmLetters = u"@£$¥èéùì Ç\nØø\rÅåΔ_ΦΓΛΩΠΨΣΘ  ÆæßÉ"
                                   u" !\"#¤%&'()*+,-./0123456789:;<=>?"
                                   u"¡ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÑÜ§"
                                   u"¿abcdefghijklmnopqrstuvwxyzäöñü ";
static_assert(GsmLetters.size() == 1 << BitsPerSeptet);

char GsmCodeOf(QChar letter)
{
    constexpr QStringView Others = u"µ\u03BC\u2126[]{}\\|~^`\t";
    constexpr QStringView Replacements = u"uuΩ()()//-'' ";
    static_assert(Others.size() == Replacements.size());
    if (const qsizetype other = Others.indexOf(letter); other >= 0)
        letter = Replacements[other];
    if (letter == u' ' || letter < u'\n')
        return ' ';
    qsizetype code = GsmLetters.indexOf(letter);
    // An accent more or less does no harm.
    if (const QString parts = letter.decomposition(); code < 0 && !parts.isEmpty())
        code = GsmLetters.indexOf(parts[0]);
    if (code < 0)
        return letter < u' ' ? ' ' : '?';
    return static_cast<char>(code);
}

} // namespace

QByteArray ToGsmAlphabet(const QString& text)
{
    QByteArray codes;
    for (const QChar letter : text)
        codes += GsmCodeOf(letter);
    return codes;
}

SmsMessageInfo DecodeSmsPdu(QByteArrayView pdu)
{
    PduReader reader(pdu);
    SmsMessageInfo message;
    // The length includes the type of address, which is absent when the modem leaves the service centre out.
    if (const int octets = reader.TakeNumber(); octets > 0)
        message.serviceCentre = reader.TakePhoneNumber(octets - 1);
    reader.Take(1); // message type
    message.sender = reader.TakePhoneNumber((reader.TakeNumber() + 1) / 2);
    reader.Take(2); // protocol identifier and data coding scheme
    message.time = reader.TakeTimeStamp();
    message.text = reader.TakeSeptets(reader.TakeNumber());
    return message;
}
