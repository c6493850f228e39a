#pragma once

// Reading the binary files of recorders. Whatever lies outside the file or its block throws. Any one thread.

#include "common/binary_io.h"
#include "common/files/files.h"

#include <algorithm>
#include <array>
#include <bit>

template <BinaryField T>
T LoadBe(const void* bytes)
{
    std::array<char, sizeof(T)> reversed;
    std::reverse_copy(static_cast<const char*>(bytes), static_cast<const char*>(bytes) + sizeof(T), reversed.begin());
    return LoadLe<T>(reversed.data());
}

/// A number at an offset of a block.
template <BinaryField T>
struct NumberAt {
    int offset;
};

struct TextAt {
    int offset;
    int size;
};

/// Up to the first zero or line end, without trailing blanks and control characters.
QString DecodeDeviceText(QByteArrayView bytes);

/// A header or a table entry.
class FileBlock {
public:
    explicit FileBlock(QByteArray bytes, std::endian order = std::endian::little)
        : m_bytes(std::move(bytes)), m_order(order)
    {
    }

    template <class T>
    T operator[](NumberAt<T> field) const
    {
        const char* const bytes = View(field.offset, sizeof(T)).data();
        return m_order == std::endian::little ? LoadLe<T>(bytes) : LoadBe<T>(bytes);
    }
    QString operator[](TextAt field) const { return DecodeDeviceText(View(field.offset, field.size)); }

    QByteArrayView View(qsizetype offset, qsizetype size) const;
    /// The entry of a table that begins at `offset`.
    FileBlock Entry(qsizetype offset, qsizetype size, qsizetype index = 0) const;
    void SetOrder(std::endian order) { m_order = order; }

private:
    QByteArray m_bytes;
    std::endian m_order;
};

class SourceFile {
public:
    /// Refuses the import when the file cannot be opened.
    explicit SourceFile(const QString& path);

    std::int64_t Size() const { return m_size; }
    /// How many whole records lie between the offset and the end.
    std::int64_t CountRecords(std::int64_t offset, std::int64_t length) const;

    void ReadInto(QByteArray& buffer, std::int64_t offset, std::int64_t size) const;
    FileBlock Block(std::int64_t offset, std::int64_t size, std::endian order = std::endian::little) const;

private:
    File m_file;
    std::int64_t m_size;
};

/// Hands out records of one length from large reads: `count` of them, or the whole ones that a cut file still has.
class RecordStream {
public:
    static constexpr std::int64_t DefaultReadSize = 256 * 1024;

    RecordStream(const SourceFile& file, std::int64_t offset, std::int64_t length, std::int64_t count,
                 std::int64_t readSize = DefaultReadSize);

    std::int64_t Count() const { return m_count; }

    /// Good until the next call; null after the last.
    const char* Next()
    {
        if (m_next == m_end && !Refill())
            return nullptr;
        return std::exchange(m_next, m_next + m_length);
    }

private:
    bool Refill();

    const SourceFile& m_file;
    std::int64_t m_offset;
    std::int64_t m_length;
    std::int64_t m_count;
    std::int64_t m_unread;
    std::int64_t m_recordsPerRead;
    QByteArray m_buffer;
    const char* m_next = nullptr;
    const char* m_end = nullptr;
};
