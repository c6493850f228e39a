#include "features/window_layouts/project_window_manager.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/system/program_folders.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/users.h"
#include "features/window_layouts/layout_format.h"
#include "features/window_layouts/texts.h"

#include <QRegularExpression>

namespace {

QString UserProfileFileName(const CProject& project)
{
    // A name must not lead out of the folder of the profiles.
    const QString user = GetCurrentUserName().replace(QRegularExpression(R"([/\\]|\.\.)"), "_");
    const QString folder =
        JoinPath(GetProgramPath(ProgramPath::ProfilesFolder), IsUserAdministrationActive() ? user : "ALL_USERS");
    const QUuid guid = project.IsRemoteView() ? project.settings.serverGuid : project.settings.guid;
    return JoinPath(folder, FormatGuid(guid).remove(u'-') + ".pwm");
}

/// Its layouts are not in the list that is about to replace it, and may still be rescued.
void KeepDamagedFile(const QString& path)
{
    ProjectWindowManager stored;
    if (GetFileSize64(path) > 0 && !stored.Load(path, true) && MoveFileWithTimestamp(path, path + ".damaged"))
        WriteLogLine(Format("The damaged window layouts in %s were kept", path));
}

} // namespace

LayoutReference SplitLayoutReference(const QString& reference)
{
    return {reference.section(u'\t', 0, 0), LeadingInt(reference.section(u'\t', 1)) == 1};
}

QString JoinLayoutReference(const LayoutReference& reference)
{
    return Format("%s\t%d", reference.name, reference.common ? 1 : 0);
}

QString ProjectWindowManager::GetLayoutFileName(const CProject* project, LayoutFileKind kind)
{
    if (kind == LayoutFileKind::Common)
        return JoinPath(GetProgramFolders().work, "zelk.bpw");
    if (kind == LayoutFileKind::MultiProject || !project)
        return JoinPath(GetProgramFolders().work, "zelk.mpw");
    return kind == LayoutFileKind::Project ? ::GetLayoutFileName(*project) : UserProfileFileName(*project);
}

bool ProjectWindowManager::Load(const QString& path, bool silent)
{
    return Read(ReadWholeFile(path).value_or(QByteArray()), silent);
}

bool ProjectWindowManager::Read(QByteArray content, bool silent)
{
    layouts.clear();
    if (content.isEmpty())
        return false;
    if (!VerifyBufferCrc(content, CrcCheck::Tolerant) && !IsMasterControlOn()) {
        if (!silent)
            ServiceMessage(text::WindowLayoutFileCorrupt);
        return false;
    }
    if (HasCrcTrailer(content))
        StripCrcTrailerFromBuffer(content);
    if (ParseWindowLayouts(content, layouts))
        return true;
    WriteLogLine("ProjectWindowManager::Load");
    return false;
}

bool ProjectWindowManager::Save(const QString& path, const CProject* project) const
{
    std::vector<PWMLayoutInfo> stored = layouts;
    for (PWMLayoutInfo& layout : stored) {
        for (PWMBaseInfo& window : layout.windows) {
            if (project && !window.projectPath.isEmpty()) {
                window.projectPath = project->files.path;
                window.projectGuid = project->settings.guid;
            }
        }
    }
    EnsureDirectoryExists(path, true);
    KeepDamagedFile(path);
    return WriteFileWithCrc(path, FormatWindowLayouts(stored), true);
}

QStringList ProjectWindowManager::Names() const
{
    QStringList names;
    for (const PWMLayoutInfo& layout : layouts)
        names += layout.name;
    return names;
}

const PWMLayoutInfo* ProjectWindowManager::FindLayout(const QString& name, Qt::CaseSensitivity sensitivity) const
{
    const auto found = std::ranges::find_if(
        layouts, [&](const PWMLayoutInfo& layout) { return layout.name.compare(name, sensitivity) == 0; });
    return found == layouts.end() ? nullptr : &*found;
}

bool ProjectWindowManager::RemoveLayout(const QString& name)
{
    return std::erase_if(layouts, [&](const PWMLayoutInfo& layout) { return layout.name == name; }) > 0;
}
