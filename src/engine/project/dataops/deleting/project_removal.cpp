#include "engine/project/dataops/deleting/project_removal.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/dataops/deleting/data_archive.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/settings/users/user_access.h"

namespace {

/// False when the other projects had better stay too.
bool ArchiveAndRemove(const QString& path)
{
    if (!CheckProjectFileAccess(path))
        return true;
    if (!TheAuditTrail().CheckAppend())
        return false;
    const std::optional<QString> archive = BackupProjectFiles(path);
    if (!archive || !RemoveProjectFile(path, true)) {
        ShowMessage(Format("%s\n%s", LoadResourceText(text::OperationFailed), path), PromptIcon::Error);
        return archive.has_value();
    }
    Connected<ProjectViews>().RemoveRecentFile(path);
    TheAuditTrail().LogAction(AuditAction::ProjectRemoved, path, {"--> " + *archive});
    return true;
}

} // namespace

void RemoveProjectsOnDisk(const QStringList& files)
{
    const int count = static_cast<int>(files.size());
    if (count > 1 &&
        AskQuestion(text::ZelkServiceMessage, Format(text::RemoveSeveralProjectsQuestion, count)) != REQ_CONFIRMED)
        return;
    QStringList open;
    for (const QString& path : files) {
        if (TestProjectOpen(path, count > 1) != ProjectOpenState::NotOpen) {
            open += GetFileBaseName(path);
            continue;
        }
        if (count == 1 && AskQuestion(Format(text::RemoveOneProjectQuestion, GetFileBaseName(path))) != REQ_CONFIRMED)
            return;
        const WaitCursor wait;
        if (!TheAuditTrail().IsActive())
            RemoveProjectFile(path, false);
        else if (!ArchiveAndRemove(path))
            return;
    }
    if (count > 1 && !open.isEmpty())
        ShowMessage(Format("%s\n%s", LoadResourceText(text::ProjectInUse), open.join('\n')));
}
