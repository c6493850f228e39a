#include "features/vbscript/objects/text_stream.h"

#include "features/vbscript/objects/native_object.h"

#include "common/files/files.h"
#include "platform/code_page.h"
#include "platform/file_error.h"

namespace vbs {

namespace {

constexpr QByteArrayView UnicodeMark = "\xFF\xFE";
constexpr int BlockSize = 1 << 16;

class TextStream final : public NativeObject<TextStream> {
public:
    static constexpr const char* ClassName = "TextStream";

    TextStream(File file, bool reads, bool unicode) : m_file(std::move(file)), m_reads(reads), m_unicode(unicode)
    {
        if (unicode && reads && m_file.Read(UnicodeMark.size()) != UnicodeMark)
            m_file.Seek(0);
        if (unicode && !reads && m_file.Size() == 0)
            CheckFileCall(m_file.Write(UnicodeMark));
    }

    static std::span<const Member> Members()
    {
        using S = TextStream;
        static constexpr Member members[] = {Property("AtEndOfStream", Gives<&S::AtEnd>),
                                             Property("AtEndOfLine", Gives<&S::AtLineEnd>),
                                             Property("Line", Gives<&S::m_line>),
                                             Property("Column", Gives<&S::m_column>),
                                             Method("ReadLine", 0, 0, Gives<&S::ReadLine>),
                                             Method("SkipLine", 0, 0, Gives<&S::ReadLine>),
                                             Method("Read", 1, 1, Calls<&S::Read>),
                                             Method("Skip", 1, 1, Calls<&S::Read>),
                                             Method("ReadAll", 0, 0, Gives<&S::ReadAll>),
                                             Method("Write", 1, 1, Calls<&S::Write>),
                                             Method("WriteLine", 0, 1, Calls<&S::WriteLine>),
                                             Method("WriteBlankLines", 1, 1, Calls<&S::WriteBlankLines>),
                                             Method("Close", 0, 0, Calls<&S::Close>)};
        return members;
    }

private:
    void RequireMode(bool reading) const
    {
        if (!m_file || m_reads != reading)
            Raise(m_file ? Fault::BadFileMode : Fault::ObjectNotSet);
    }

    /// False at the end of the file.
    bool Fill()
    {
        RequireMode(true);
        QByteArray bytes(BlockSize, '\0');
        const std::int64_t count = m_file.Read(bytes.data(), bytes.size());
        CheckFileCall(count >= 0);
        bytes.truncate(m_unicode ? count / 2 * 2 : count);
        m_buffer.remove(0, std::exchange(m_next, 0));
        m_buffer += m_unicode ? Value::FromBytes(bytes).Text() : FromCodePage(bytes);
        if (m_buffer.size() > MaxStringLength)
            Raise(Fault::OutOfStringSpace);
        return !bytes.isEmpty();
    }

    qsizetype Waiting() const { return m_buffer.size() - m_next; }
    bool AtEnd() { return Waiting() == 0 && !Fill(); }
    bool AtLineEnd() { return AtEnd() || m_buffer[m_next] == '\r' || m_buffer[m_next] == '\n'; }

    void Advance(const QString& text)
    {
        const qsizetype lastBreak = text.lastIndexOf('\n');
        m_line += static_cast<int>(text.count('\n'));
        m_column = static_cast<int>(lastBreak < 0 ? m_column + text.size() : text.size() - lastBreak);
    }

    QString Take(qsizetype count)
    {
        if (AtEnd())
            Raise(Fault::InputPastEnd);
        while (Waiting() < count && Fill()) {
        }
        const QString text = m_buffer.mid(m_next, count);
        m_next += text.size();
        Advance(text);
        return text;
    }

    QString Read(Arguments a)
    {
        const int count = ToLong(a[0]);
        if (count < 0)
            Raise(Fault::InvalidArgument);
        return Take(count);
    }

    QString ReadAll() { return Take(INT32_MAX); }

    QString ReadLine()
    {
        while (m_buffer.indexOf('\n', m_next) < 0 && Fill()) {
        }
        const qsizetype end = m_buffer.indexOf('\n', m_next);
        const QString line = Take(end < 0 ? Waiting() : end + 1 - m_next);
        return line.chopped(line.endsWith("\r\n") ? 2 : line.endsWith('\n'));
    }

    void Put(const QString& text)
    {
        RequireMode(false);
        CheckFileCall(m_file.Write(m_unicode ? Value(text).Bytes() : ToCodePage(text)));
        Advance(text);
    }

    void Write(Arguments a) { Put(ToText(a[0])); }
    void WriteLine(Arguments a) { Put(TextOr(a, 0) + "\r\n"); }
    void WriteBlankLines(Arguments a) { Put(QString("\r\n").repeated(ToInteger(a[0]))); }

    void Close(Arguments)
    {
        m_buffer.clear();
        m_next = 0;
        CheckFileCall(!m_file || m_file.Close());
    }

    File m_file;
    bool m_reads;
    bool m_unicode;
    QString m_buffer;
    qsizetype m_next = 0;
    int m_line = 1;
    int m_column = 1;
};

} // namespace

Value OpenTextStream(const QString& path, OpenMode mode, bool unicode)
{
    const bool reads = mode == OpenMode::Read;
    if (path.isEmpty() || IsDirectory(path))
        Raise(path.isEmpty() ? Fault::InvalidArgument : Fault::PermissionDenied);
    File file = OpenFileShared(path, mode, reads ? Share::DenyNone : Share::DenyWrite);
    CheckFileCall(file.IsOpen());
    return new TextStream(std::move(file), reads, unicode);
}

void CheckFileCall(bool succeeded)
{
    using platform::FileError;
    if (succeeded)
        return;
    switch (platform::LastFileError()) {
    case FileError::NotFound:
        Raise(Fault::FileNotFound);
    case FileError::PathNotFound:
        Raise(Fault::PathNotFound);
    case FileError::AccessDenied:
    case FileError::SharingViolation:
        Raise(Fault::PermissionDenied);
    case FileError::AlreadyExists:
        Raise(Fault::FileExists);
    case FileError::DiskFull:
        Raise(Fault::DiskFull);
    case FileError::TooManyOpenFiles:
        Raise(Fault::TooManyFiles);
    default:
        Raise(Fault::DeviceError);
    }
}

} // namespace vbs
