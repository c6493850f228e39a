#pragma once

#include "platform/atomic_file.h"

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <optional>
#include <span>

/// A file that is replaced or appended to in full or not at all: without a successful `Commit` it is afterwards as it
/// was. Collects small pieces, and remembers a failure until then. One thread at a time.
class OutputFile {
public:
    enum class Mode {
        Replace,
        Append
    };

    explicit OutputFile(const QString& path, Mode mode = Mode::Replace);
    ~OutputFile();

    /// Open, and nothing has failed.
    explicit operator bool() const { return m_ok; }

    void Add(std::span<const std::uint8_t> bytes);
    /// A source that ends early is a failure.
    void AddRange(const platform::File& source, std::int64_t position, std::int64_t length);
    /// True once all is on the disk.
    bool Commit();

private:
    void Flush();

    QString m_path;
    std::optional<platform::AtomicFile> m_replacement;
    platform::File m_appended;
    bool m_existed = false;
    std::int64_t m_oldSize = 0;
    QByteArray m_buffer;
    bool m_ok = false;
    bool m_committed = false;
};

/// Appends the whole source, which must exist, in that way, but for its first `skipped` bytes.
bool AppendWholeFile(const QString& target, const QString& source, bool showProgress = false, std::int64_t skipped = 0);

/// How much of the source the target ends with already, because the program was stopped during or just after an append.
/// For files whose records begin with their time or a checksum.
std::int64_t CountAppendedBytes(const QString& target, const QString& source);
