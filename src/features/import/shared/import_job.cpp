#include "features/import/shared/import_job.h"

#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "engine/project/file/file_names.h"
#include "engine/project/import/imported_project.h"
#include "features/import/texts.h"

ImportResult RunImporter(ImportJob job, const std::function<ImportResult(const ImportJob&)>& importer)
{
    if (!job.rules.servesDownloads)
        job.options.Clear({IMPORT_CONTINUATION, IMPORT_TO_BLOCK_BUFFER});
    if (job.IsHeaderOnly())
        job.options.Set(IMPORT_NO_PROGRESS);

    std::optional<Text> message;
    try {
        return importer(job);
    } catch (const ImportRefusal& refusal) {
        message = refusal.message;
    } catch (const ImportWriteError&) {
        LogCaughtException(job.rules.name);
        message = job.rules.writeErrorMessage;
    } catch (...) {
        LogCaughtException(job.rules.name);
        message = job.rules.errorMessage;
    }
    if (message && !job.IsQuiet())
        ServiceMessage(*message);
    return nullptr;
}

void ProtectSource(const ImportJob& job)
{
    if (job.IsHeaderOnly())
        return;
    if (job.target.isEmpty())
        throw ImportRefusal{};
    if (IsSamePath(job.source, ReplaceFileExtension(job.target, DataFileExtension)))
        throw ImportRefusal{text::CannotOverwriteSource};
    if (!CheckImportTarget(job.source, job.target, job.options))
        throw ImportRefusal{};
}
