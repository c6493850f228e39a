#include "drivers/sms_receiver/sms_deliver_pdu.h"

#include "common/strings/hex_text.h"

#include <algorithm>

namespace {

constexpr int Century = 2000;
constexpr int BitsPerLetter = 7;
constexpr int BitsPerByte = 8;
constexpr char FillDigit = 'F';
constexpr double QuarterHour = 900;

/// Other messages hold bytes or wide letters.
bool IsInDefaultAlphabet(int coding)
{
    const int group = coding >> 4;
    if (group < 8)
        return (coding & 0x2C) == 0;
    return group != 0xE && (group != 0xF || (coding & 4) == 0);
}

/// Of the service centre's clock, from its two digits with the sign in the first.
double ZoneOffset(int digits)
{
    const int quarters = (digits & 7) * 10 + (digits >> 4);
    return ((digits & 8) != 0 ? -quarters : quarters) * QuarterHour;
}

/// Takes the bytes one after another. Past the end it gives zeros, and says so.
class PduReader {
public:
    explicit PduReader(QByteArray bytes) : m_bytes(std::move(bytes)) {}

    int Byte()
    {
        m_cutShort |= m_at >= m_bytes.size();
        return m_cutShort ? 0 : static_cast<unsigned char>(m_bytes[m_at++]);
    }

    /// Two digits to a byte, the lower half first.
    QString Digits(int bytes)
    {
        QString digits;
        for (; bytes > 0 && !m_cutShort; --bytes) {
            QByteArray pair = BytesToHex(QByteArray(1, static_cast<char>(Byte())));
            std::ranges::reverse(pair);
            digits += QString::fromLatin1(pair.replace(FillDigit, ""));
        }
        return digits;
    }

    QString PackedText(int letters)
    {
        QString text;
        unsigned bits = 0;
        int bitCount = 0;
        for (; letters > 0 && !m_cutShort; --letters) {
            if (bitCount < BitsPerLetter) {
                bits |= static_cast<unsigned>(Byte()) << bitCount;
                bitCount += BitsPerByte;
            }
            text += QChar(static_cast<char16_t>(bits & 0x7F));
            bits >>= BitsPerLetter;
            bitCount -= BitsPerLetter;
        }
        return text.left(text.indexOf(QChar(0)));
    }

    bool IsCutShort() const { return m_cutShort; }

private:
    const QByteArray m_bytes;
    qsizetype m_at = 0;
    bool m_cutShort = false;
};

} // namespace

std::optional<SMSDeliverPdu> SMSDeliverPdu::Decode(QByteArrayView hexadecimal)
{
    PduReader reader(HexToBytes(hexadecimal));
    SMSDeliverPdu message;
    if (const int length = reader.Byte(); length > 0) {
        reader.Byte(); // the type of the address
        message.serviceCentre = reader.Digits(length - 1);
    }
    reader.Byte(); // the type of the message
    const int senderDigits = reader.Byte();
    reader.Byte(); // the type of the address
    message.sender = reader.Digits((senderDigits + 1) / 2);
    reader.Byte(); // the protocol
    const int coding = reader.Byte();
    TimeFields time;
    for (int* field : {&time.year, &time.month, &time.day, &time.hour, &time.minute, &time.second})
        *field = reader.Digits(1).toInt();
    time.year += Century;
    message.time = MakeTimeValue(time);
    message.utcTime = message.time - ZoneOffset(reader.Byte());
    message.text = reader.PackedText(reader.Byte());
    const bool isSound = !reader.IsCutShort() && message.time != InvalidTimeValue && IsInDefaultAlphabet(coding);
    return isSound ? std::optional(message) : std::nullopt;
}
