#include "engine/project/file/project_file.h"

#include "common/files/files.h"
#include "common/strings/identifiers.h"
#include "engine/project/file/sections/project_keys.h"
#include "engine/project/file/sections/section_reader.h"

std::optional<ProjectFileIdentity> ReadProjectFileGuid(const QString& path)
{
    constexpr int MostOtherLines = 100;
    constexpr int HeadSize = 32 * 1024;
    const QByteArray head = OpenFileShared(path, OpenMode::Read).Read(HeadSize);
    SectionReader in(head);
    ProjectFileIdentity identity;
    bool found = false;
    for (int others = 0; others <= MostOtherLines && !in.AtEnd() && !in.StartsWithNoCase(ProjectKey::OldChannels);) {
        const SectionReader line = in;
        in.SkipLines(1);
        if (line.StartsWithNoCase(ProjectKey::OldProjectId)) {
            identity.guid = QUuid();
            in.Fields(identity.guid.data1);
            found = true;
        } else if (line.StartsWithNoCase(ProjectKey::Guid)) {
            identity.guid = ParseGuid(in.TextLine());
            found = true;
        } else if (line.StartsWithNoCase(ProjectKey::ServerGuid)) {
            identity.serverGuid = ParseGuid(in.TextLine());
        } else if (line.StartsWithNoCase(ProjectKey::SecondCopyOf)) {
            identity.secondCopyOf = in.TextLine();
        } else {
            ++others;
        }
    }
    return found ? std::optional(identity) : std::nullopt;
}
