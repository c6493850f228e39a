#include "common/files/damaged_file.h"

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"

std::optional<QString> ReplaceDamagedFile(const QString& path, QByteArrayView backup, platform::FileAccess access)
{
    const std::optional<QByteArray> damaged = ReadWholeFile(path);
    const QString kept =
        RemoveFileExtension(path) + ExpandTimePlaceholders(GetLocalTimeSeconds(), ".damaged$Y$M$D$H$I$S");
    if (!damaged || !WriteWholeFile(kept, *damaged, access) || !WriteWholeFile(path, backup, access))
        return std::nullopt;
    return kept;
}
