#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

#include <bit>
#include <cstring>
#include <type_traits>

// Records in files and on wires are written field by field, little-endian. Name the width at the call:
// writer.Put<std::int32_t>(count).

static_assert(std::endian::native == std::endian::little, "LoadLe and StoreLe copy bytes as they are");

template <class T>
concept BinaryField = (std::is_arithmetic_v<T> || std::is_enum_v<T>)&&!std::is_same_v<T, bool>;

/// Reads a field at any alignment.
template <BinaryField T>
T LoadLe(const void* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

template <BinaryField T>
void StoreLe(void* bytes, T value)
{
    std::memcpy(bytes, &value, sizeof value);
}

class ByteWriter {
public:
    template <BinaryField T>
    void Put(T value)
    {
        m_bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void PutBytes(QByteArrayView bytes) { m_bytes.append(bytes); }
    void PutZeros(qsizetype count) { m_bytes.append(count, '\0'); }
    /// A field of `size` bytes: the text, cut so that at least one zero ends it, and zeros.
    void PutText(const QString& text, qsizetype size);

    const QByteArray& Bytes() const { return m_bytes; }
    qsizetype Size() const { return m_bytes.size(); }

private:
    QByteArray m_bytes;
};

/// Reads from bytes that must outlive it. Past their end it gives zeros and IsOk() turns false for good.
class ByteReader {
public:
    explicit ByteReader(QByteArrayView bytes) : m_bytes(bytes) {}

    template <BinaryField T>
    T Get()
    {
        const QByteArrayView field = GetBytes(sizeof(T));
        return field.isEmpty() ? T{} : LoadLe<T>(field.data());
    }
    QByteArrayView GetBytes(qsizetype count);
    /// A field of `size` bytes, up to its first zero.
    QString GetText(qsizetype size);
    void Skip(qsizetype count) { GetBytes(count); }

    bool IsOk() const { return m_ok; }
    qsizetype Position() const { return m_position; }
    qsizetype Remaining() const { return m_bytes.size() - m_position; }

private:
    QByteArrayView m_bytes;
    qsizetype m_position = 0;
    bool m_ok = true;
};
