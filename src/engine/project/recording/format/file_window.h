#pragma once

#include "platform/file.h"

#include <cstdint>
#include <span>
#include <vector>

/// Reads a file at any place through one buffer. The reads grow while the places follow each other, in either
/// direction, and are small after a jump. One thread at a time.
class FileWindow {
public:
    /// Shared with everybody.
    bool Open(const QString& path);
    void Close();
    bool IsOpen() const { return m_file.IsOpen(); }
    std::int64_t Size() const { return m_file.Size(); }

    /// Good until the next call; shorter at the end of the file and after a failure.
    std::span<const std::uint8_t> Bytes(std::int64_t position, int length)
    {
        if (position >= m_start && position <= m_start + m_filled - length)
            return {m_buffer.data() + (position - m_start), static_cast<std::size_t>(length)};
        return Load(position, length);
    }

    /// Whether a read has failed, which is not the end of the file.
    bool HasFailed() const { return m_failed; }
    /// After the file was changed.
    void Forget() { m_filled = 0; }

private:
    std::span<const std::uint8_t> Load(std::int64_t position, int length);

    platform::File m_file;
    std::vector<std::uint8_t> m_buffer;
    std::int64_t m_start = 0;
    std::int64_t m_filled = 0;
    std::int64_t m_readSize = 0;
    bool m_failed = false;
};
