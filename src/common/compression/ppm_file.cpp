#include "common/compression/ppm_file.h"

#include "common/binary_io.h"
#include "common/compression/ppmd.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/strings/stored_text.h"
#include "platform/atomic_file.h"

namespace {

constexpr QByteArrayView Signature = "PPMD_A";
constexpr qsizetype FixedHeaderSize = 12;
constexpr std::uint32_t MaxNameLength = 100'000'000;
constexpr qsizetype BlockSize = 1 << 16;

struct Header {
    PpmdParameters parameters;
    QString storedName;
};

QByteArray HeaderBytes(const Header& header)
{
    const QByteArray name = ToStoredText(header.storedName);
    ByteWriter writer;
    writer.PutBytes(Signature);
    writer.Put<std::uint8_t>(header.parameters.order);
    writer.Put<std::uint8_t>(header.parameters.memoryMebibytes - 1);
    writer.Put<std::uint32_t>(name.size());
    writer.PutBytes(name);
    return writer.Bytes();
}

std::optional<Header> ReadHeader(File& file)
{
    const QByteArray fixedPart = file.Read(FixedHeaderSize);
    ByteReader reader(fixedPart);
    if (reader.GetBytes(Signature.size()) != Signature)
        return std::nullopt;

    Header header;
    header.parameters.order = reader.Get<std::uint8_t>();
    header.parameters.memoryMebibytes = reader.Get<std::uint8_t>() + 1;
    const auto nameLength = reader.Get<std::uint32_t>();
    if (!reader.IsOk() || nameLength > MaxNameLength || nameLength > file.Size() - FixedHeaderSize)
        return std::nullopt;
    header.storedName = FromStoredText(file.Read(nameLength));
    return header;
}

/// The stored name comes from outside: neither its folders nor a path macro in it may choose where to write.
std::optional<QString> PathBesideSource(const QString& sourcePath, const QString& storedName)
{
    const QString name = GetFileNameOfPath(storedName);
    if (name.isEmpty() || name == "." || name == ".." || name.contains(QChar::Null))
        return std::nullopt;
    const QString source = ApplyPathSubstitutions(sourcePath);
    return source.chopped(GetFileNameOfPath(source).size()) + name;
}

PpmdSource BlocksOf(File& file)
{
    return [&file]() -> std::optional<QByteArray> {
        QByteArray block(BlockSize, Qt::Uninitialized);
        const std::int64_t count = file.Read(block.data(), block.size());
        return count >= 0 ? std::optional(block.first(count)) : std::nullopt;
    };
}

PpmdSink SinkOf(platform::AtomicFile& file)
{
    return [&file](QByteArrayView block) { return file.Write(block); };
}

} // namespace

bool CompressFileToPpm(const QString& sourcePath, const QString& targetPath)
{
    File source = OpenFileShared(sourcePath, OpenMode::Read);
    if (!source)
        return false;

    const Header header{{}, sourcePath};
    platform::AtomicFile target(ApplyPathSubstitutions(targetPath.isEmpty() ? sourcePath + ".ppm" : targetPath));
    return target && target.Write(HeaderBytes(header)) &&
           PpmdEncode(BlocksOf(source), SinkOf(target), header.parameters) && target.Commit();
}

bool ExpandPpmFile(const QString& sourcePath, const QString& targetPath)
{
    File source = OpenFileShared(sourcePath, OpenMode::Read);
    const auto header = source ? ReadHeader(source) : std::nullopt;
    if (!header)
        return false;
    const std::optional<QString> path =
        targetPath.isEmpty() ? PathBesideSource(sourcePath, header->storedName) : ApplyPathSubstitutions(targetPath);
    if (!path)
        return false;

    platform::AtomicFile target(*path);
    return target && PpmdDecode(BlocksOf(source), SinkOf(target), header->parameters) && target.Commit();
}
