#include "common/files/key_value.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"

namespace {

constexpr int MaxNumberLine = 79;
constexpr int MaxTextLine = 299;
constexpr int MaxTextValue = 262;

} // namespace

bool ReadIntAfterKey(TextCursor& cursor, QByteArrayView line, QByteArrayView key, int& value)
{
    if (!line.startsWith(key))
        return false;
    value = LeadingInt(cursor.TakeLine(0, MaxNumberLine));
    return true;
}

bool ReadFloatAfterKey(TextCursor& cursor, QByteArrayView line, QByteArrayView key, float& value)
{
    if (!line.startsWith(key))
        return false;
    value = static_cast<float>(LeadingDouble(cursor.TakeLine(0, MaxNumberLine)));
    return true;
}

bool ReadTextAfterKey(TextCursor& cursor, QByteArrayView line, QByteArrayView key, QString& value)
{
    if (!line.startsWith(key))
        return false;
    value = cursor.TakeText(0, MaxTextLine);
    return true;
}

int KeyValueResult::IntValue() const
{
    int value = 0;
    ScanNumbers(position.Rest(), value);
    return value;
}

QString KeyValueResult::TextValue() const
{
    return FromStoredText(position.ScanToken(0, MaxTextValue));
}

std::optional<KeyValueResult> FindKeyValue(QByteArrayView text, QByteArrayView key)
{
    TextCursor cursor(text);
    const qsizetype position = cursor.Rest().indexOf(key);
    if (position < 0)
        return std::nullopt;
    cursor.Advance(position);
    cursor.SkipLine();
    return KeyValueResult{cursor};
}

void WriteHexLine(QByteArray& out, QByteArrayView data)
{
    out.append(BytesToHex(data)).append("\r\n");
}
