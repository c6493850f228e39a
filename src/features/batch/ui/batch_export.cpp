#include "features/batch/ui/batch_export.h"

#include "common/files/numbered_file_name.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/user_access.h"
#include "features/batch/file/batch_project.h"
#include "features/export/text_export.h"
#include "features/export/ui/export_dialog.h"

namespace {

bool ExportBatch(const BatchFileInfo& record, const QString& file, const ExportSettings& settings)
{
    std::shared_ptr<CProject> project = record.damaged ? nullptr : OpenBatchFile(record.path, OpenKind::Frameless);
    const bool exported = project && CheckUserRight(Right::ExportPrint, project.get()) &&
                          ExportProjectData(*project, {.outputFile = file}, &settings);
    RemoveProjectDocument(project);
    return exported;
}

} // namespace

void ExportBatches(const std::vector<BatchFileInfo>& records)
{
    ExportDialog dialog(nullptr, {.settings = LoadExportDefaultSettings()});
    const QString folder = dialog.DoModal() == IdOk ? SelectFolder({}, GetProgramFolders().exports) : QString();
    if (folder.isEmpty())
        return;

    const ExportSettings& settings = dialog.job.settings;
    QStringList failed;
    for (const BatchFileInfo& record : records) {
        QString name = QString(record.name).replace(u'/', u'_').replace(u'\\', u'_');
        name = MakeValidFileName(name + u'.' + GetExportFileExtension(settings.type));
        // Numbers begin anew each day, so the folder may hold another batch of that name.
        if (!ExportBatch(record, MakeNumberedFileName(JoinPath(folder, name)), settings))
            failed.append(record.name);
    }
    if (!failed.isEmpty())
        ServiceMessageText(Format("%s\n%s", text::OperationFailed, failed.join(u'\n')));
}
