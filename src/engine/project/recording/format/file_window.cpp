#include "engine/project/recording/format/file_window.h"

#include "common/files/files.h"

#include <algorithm>

namespace {

constexpr std::int64_t SmallestRead = 4 * 1024;
/// More would no longer fit into the processor's cache, and be slower.
constexpr std::int64_t LargestRead = 256 * 1024;
constexpr int Growth = 4;

} // namespace

bool FileWindow::Open(const QString& path)
{
    Close();
    m_file = OpenFileShared(path, OpenMode::Read);
    return IsOpen();
}

void FileWindow::Close()
{
    m_file = {};
    m_start = m_filled = m_readSize = 0;
    m_failed = false;
}

std::span<const std::uint8_t> FileWindow::Load(std::int64_t position, int length)
{
    if (position < 0 || length <= 0 || !IsOpen())
        return {};
    const bool isNear = m_filled > 0 && position + 2 * length >= m_start && position <= m_start + m_filled + length;
    m_readSize = std::max<std::int64_t>(isNear ? std::min(m_readSize * Growth, LargestRead) : SmallestRead, length);
    const bool backwards = isNear && position < m_start;
    m_start = backwards ? std::max<std::int64_t>(0, position + length - m_readSize) : position;
    if (std::ssize(m_buffer) < m_readSize)
        m_buffer.resize(m_readSize);

    const std::int64_t count = m_file.ReadAt(m_start, m_buffer.data(), m_readSize);
    m_failed |= count < 0;
    m_filled = std::max<std::int64_t>(count, 0);
    const std::int64_t offset = position - m_start;
    return std::span(m_buffer).subspan(offset, std::clamp<std::int64_t>(m_filled - offset, 0, length));
}
