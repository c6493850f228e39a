#include "common/binary_io.h"

#include "common/strings/stored_text.h"

#include <algorithm>

void ByteWriter::PutText(const QString& text, qsizetype size)
{
    const QByteArray bytes = ToStoredText(text, size - 1);
    PutBytes(bytes);
    PutZeros(size - bytes.size());
}

QByteArrayView ByteReader::GetBytes(qsizetype count)
{
    if (!m_ok || count < 0 || count > Remaining()) {
        m_ok = false;
        return {};
    }
    m_position += count;
    return m_bytes.sliced(m_position - count, count);
}

QString ByteReader::GetText(qsizetype size)
{
    const QByteArrayView field = GetBytes(size);
    return FromStoredText(field.first(std::find(field.begin(), field.end(), '\0') - field.begin()));
}
