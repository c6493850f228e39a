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

} // namespace

QString ToGsmAlphabet(QString text)
{
    constexpr QStringView Letters = u"äöüÄÖÜß°";
    constexpr QStringView Codes = u"{|~[\\^\x1E?";
    for (QChar& character : text) {
        if (const qsizetype index = Letters.indexOf(character); index >= 0)
            character = Codes[index];
    }
    return text;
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
