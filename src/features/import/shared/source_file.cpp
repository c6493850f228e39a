#include "features/import/shared/source_file.h"

#include "common/strings/characters.h"
#include "features/import/shared/import_job.h"
#include "platform/code_page.h"

QString DecodeDeviceText(QByteArrayView bytes)
{
    const auto end = std::ranges::find_if(bytes, [](char c) { return c == '\0' || c == '\r' || c == '\n'; });
    QString text = BlankControlChars(FromCodePage(QByteArrayView(bytes.begin(), end)));
    while (text.endsWith(u' '))
        text.chop(1);
    return text;
}

QByteArrayView FileBlock::View(qsizetype offset, qsizetype size) const
{
    ExpectInFile(offset >= 0 && size >= 0 && offset + size <= m_bytes.size(), "a field lies outside its block");
    return QByteArrayView(m_bytes).sliced(offset, size);
}

FileBlock FileBlock::Entry(qsizetype offset, qsizetype size, qsizetype index) const
{
    return FileBlock(View(offset + index * size, size).toByteArray(), m_order);
}

SourceFile::SourceFile(const QString& path) : m_file(OpenFileShared(path, OpenMode::Read)), m_size(m_file.Size())
{
    if (!m_file)
        throw ImportRefusal{};
}

std::int64_t SourceFile::CountRecords(std::int64_t offset, std::int64_t length) const
{
    ExpectInFile(offset >= 0 && length > 0, "records without a place or a length");
    return std::max<std::int64_t>(m_size - offset, 0) / length;
}

void SourceFile::ReadInto(QByteArray& buffer, std::int64_t offset, std::int64_t size) const
{
    ExpectInFile(offset >= 0 && size >= 0 && size <= m_size - offset, "a block lies outside the file");
    buffer.resize(size);
    ExpectInFile(m_file.ReadAt(offset, buffer.data(), size) == size, "the file cannot be read");
}

FileBlock SourceFile::Block(std::int64_t offset, std::int64_t size, std::endian order) const
{
    QByteArray bytes;
    ReadInto(bytes, offset, size);
    return FileBlock(bytes, order);
}

RecordStream::RecordStream(const SourceFile& file, std::int64_t offset, std::int64_t length, std::int64_t count,
                           std::int64_t readSize)
    : m_file(file), m_offset(offset), m_length(length),
      m_count(std::clamp<std::int64_t>(count, 0, file.CountRecords(offset, length))), m_unread(m_count),
      m_recordsPerRead(std::max<std::int64_t>(readSize / length, 1))
{
}

bool RecordStream::Refill()
{
    const std::int64_t records = std::min(m_unread, m_recordsPerRead);
    if (records == 0)
        return false;
    m_file.ReadInto(m_buffer, m_offset, records * m_length);
    m_offset += m_buffer.size();
    m_unread -= records;
    m_next = m_buffer.constData();
    m_end = m_next + m_buffer.size();
    return true;
}
