#include "engine/project/dataops/output_file.h"

#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/texts.h"
#include "common/texts.h"

#include <algorithm>

namespace {

constexpr std::int64_t WriteSize = 256 * 1024;

/// The time and the flags of a block are among them, and no block is shorter.
constexpr qsizetype TellingBytes = 9;

QByteArray ReadPiece(const File& file, std::int64_t position, std::int64_t size)
{
    QByteArray piece(size, Qt::Uninitialized);
    piece.resize(std::max<std::int64_t>(file.ReadAt(position, piece.data(), size), 0));
    return piece;
}

/// Whether all of `target` from `position` on is what `source` begins with.
bool ContinuesAs(const File& target, std::int64_t position, const File& source)
{
    const std::int64_t length = target.Size() - position;
    for (std::int64_t done = 0; done < length; done += WriteSize) {
        const std::int64_t size = std::min(WriteSize, length - done);
        const QByteArray piece = ReadPiece(target, position + done, size);
        if (piece.size() != size || piece != ReadPiece(source, done, size))
            return false;
    }
    return true;
}

} // namespace

OutputFile::OutputFile(const QString& path, Mode mode) : m_path(path)
{
    if (mode == Mode::Replace) {
        m_ok = static_cast<bool>(m_replacement.emplace(ApplyPathSubstitutions(path)));
        return;
    }
    m_existed = FileExists(path);
    m_appended = OpenFileShared(path, OpenMode::Append, Share::DenyWrite);
    m_oldSize = m_appended.Size();
    m_ok = m_appended.IsOpen();
}

OutputFile::~OutputFile()
{
    if (m_committed || !m_appended)
        return;
    m_appended.Truncate(m_oldSize);
    m_appended.Close();
    if (!m_existed)
        RemoveFile(m_path);
}

void OutputFile::Add(std::span<const std::uint8_t> bytes)
{
    m_buffer.append(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    if (m_buffer.size() >= WriteSize)
        Flush();
}

void OutputFile::AddRange(const platform::File& source, std::int64_t position, std::int64_t length)
{
    Flush();
    for (std::int64_t done = 0; m_ok && done < length; done += WriteSize) {
        m_buffer.resize(std::min(WriteSize, length - done));
        m_ok = source.ReadAt(position + done, m_buffer.data(), m_buffer.size()) == m_buffer.size();
        Flush();
    }
}

void OutputFile::Flush()
{
    if (m_ok && !m_buffer.isEmpty())
        m_ok = m_replacement ? m_replacement->Write(m_buffer) : m_appended.Write(m_buffer);
    m_buffer.resize(0);
}

bool OutputFile::Commit()
{
    Flush();
    const std::int64_t size = m_replacement ? m_replacement->Content().Size() : m_appended.Size() - m_oldSize;
    DoFileWork(size, text::Copy, BusyFlag::NoCancel, [this](const WorkReport&) {
        m_ok = m_ok && (m_replacement ? m_replacement->Commit() : m_appended.Sync());
    });
    m_committed = m_ok;
    if (m_committed)
        m_appended.Close();
    return m_committed;
}

std::int64_t CountAppendedBytes(const QString& target, const QString& source)
{
    const File to = OpenFileShared(target, OpenMode::Read);
    const File from = OpenFileShared(source, OpenMode::Read);
    const QByteArray head = to && from ? ReadPiece(from, 0, WriteSize) : QByteArray();
    if (head.size() < TellingBytes)
        return 0;
    const QByteArrayView mark = QByteArrayView(head).first(TellingBytes);
    const std::int64_t size = to.Size();
    for (std::int64_t start = std::max<std::int64_t>(size - from.Size(), 0); start < size; start += WriteSize) {
        const QByteArray piece = ReadPiece(to, start, WriteSize + TellingBytes - 1);
        for (qsizetype hit = piece.indexOf(mark); hit >= 0; hit = piece.indexOf(mark, hit + 1)) {
            const QByteArrayView rest = QByteArrayView(piece).sliced(hit, std::min(piece.size() - hit, head.size()));
            if (head.startsWith(rest) && ContinuesAs(to, start + hit, from))
                return size - start - hit;
        }
    }
    return 0;
}

bool AppendWholeFile(const QString& target, const QString& source, bool showProgress, std::int64_t skipped)
{
    const File from = OpenFileShared(source, OpenMode::Read);
    if (!from)
        return false;
    const std::int64_t size = from.Size();
    std::optional<BusyWindow> busy;
    if (showProgress)
        busy.emplace(text::AppendingData, static_cast<double>(size), BusyFlag::NoCancel);
    OutputFile output(target, OutputFile::Mode::Append);
    for (std::int64_t done = skipped; output && done < size; done += WriteSize) {
        output.AddRange(from, done, std::min(WriteSize, size - done));
        if (busy)
            busy->Update(static_cast<double>(done));
    }
    return output.Commit();
}
