#include "common/system/file_version_info.h"

#include "common/files/path_substitutions.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "platform/process.h"

#include <QFileInfo>

namespace {

std::optional<FileVersionInfo> ParseVersion(QByteArrayView text)
{
    FileVersionInfo version;
    auto& [first, second, third, fourth] = version.numbers;
    return NumberScanner(text).ReadList('.', first, second, third, fourth) > 0 ? std::optional(version) : std::nullopt;
}

} // namespace

std::optional<FileVersionInfo> FileVersionInfo::OfFile(const QString& path)
{
    const QString real = QFileInfo(ToNativePath(path)).canonicalFilePath();
    if (real.isEmpty())
        return std::nullopt;
    if (real == platform::ExecutablePath())
        return OfProgram();
    return ParseVersion(QFileInfo(real).fileName().section(".so.", 1).toLatin1());
}

FileVersionInfo FileVersionInfo::OfProgram()
{
    return ParseVersion(ZELK_VERSION "." ZELK_BUILD_NUMBER).value_or(FileVersionInfo());
}

QString FileVersionInfo::ToText() const
{
    return Format("%d.%d.%d.%d", numbers[0], numbers[1], numbers[2], numbers[3]);
}
