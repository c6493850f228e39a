#include "engine/project/import/data_import.h"

#include "common/connector.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/log/service_message.h"
#include "engine/project/daf/texts.h"
#include "engine/project/dataops/combining/project_combining.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/import/texts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/files/texts.h"

#include <QScopeGuard>

#include <algorithm>
#include <map>
#include <ranges>

namespace {

constexpr QChar IntervalMark = u'_';

/// Before the import, which would have replaced the base project by the time that it is applied.
bool CheckTargetIsNotBase(const QString& projectPath, const QString& baseProjectPath)
{
    if (baseProjectPath.isEmpty() || !IsSamePath(projectPath, baseProjectPath))
        return true;
    ServiceMessage(text::TargetIsBaseProject);
    return false;
}

/// Adds a temporary project to `parts` for each file, also for the one that fails. A file with several scan intervals
/// has one for each, named as in "ZEL1_1s.pro".
bool ImportParts(const ImportFilesRequest& request, QStringList& parts)
{
    std::optional<BusyWindow> progress;
    if (!request.quiet)
        progress.emplace(text::ImportCaption, static_cast<double>(request.files.size()), BusyFlag::NoCancel);
    ImportOptions options = request.options | IMPORT_NO_PROGRESS;
    options.Clear(IMPORT_CHOSEN_TARGET);
    int done = 0;
    for (const QString& file : request.files) {
        if (progress)
            progress->Update(done++);
        const QString part = MakeTempFileName();
        if (part.isEmpty())
            return false;
        parts += part;
        const QString project = ImportDataFileAndOpen(file, part, request.baseProjectPath, options);
        if (!IsSamePath(project, part)) {
            const QString names = GetFileBaseName(part) + IntervalMark + '*' + ProjectFileExtension;
            for (const FoundFile& found : ListFiles(GetTempDirectory(), names, false))
                parts += found.path;
        }
        if (project.isEmpty())
            return false;
        if (HasImportedScans(part))
            options.Set(IMPORT_CONTINUATION);
    }
    return true;
}

/// Returns the first of the projects when the files have several scan intervals.
QString ImportAndCombine(const ImportFilesRequest& request)
{
    const QString& target = request.targetProjectPath;
    const auto isSafe = [&request](const QString& path) {
        return std::ranges::all_of(request.files,
                                   [&](const QString& file) { return CheckImportTarget(file, path, request.options); });
    };
    if (!CheckTargetIsNotBase(target, request.baseProjectPath) || !isSafe(target))
        return {};
    QStringList parts;
    const auto removeParts = qScopeGuard([&parts] {
        for (const QString& part : parts)
            RemoveProjectFile(part, true);
    });
    if (!ImportParts(request, parts))
        return {};
    std::map<QString, QStringList> recorded;
    for (const QString& part : parts) {
        // A device that was switched off again at once leaves a file without scans.
        if (!HasImportedScans(part))
            continue;
        const QString interval = GetFileBaseName(part).section(IntervalMark, 1);
        const QString path =
            interval.isEmpty() ? target : RemoveFileExtension(target) + IntervalMark + interval + ProjectFileExtension;
        recorded[path] += part;
    }
    const auto mayBeMade = [&](const QString& path) {
        return path == target || (isSafe(path) && ConfirmFurtherTarget(path, request.options));
    };
    const auto combine = [&request](const auto& entry) {
        const auto& [path, projects] = entry;
        return !CombineProject(projects, {.target = path, .silent = request.quiet, .imported = true}).isEmpty();
    };
    const bool made = !recorded.empty() && std::ranges::all_of(recorded | std::views::keys, mayBeMade) &&
                      std::ranges::all_of(recorded, combine);
    return made ? recorded.begin()->first : QString();
}

} // namespace

bool HasImportedScans(const QString& projectPath)
{
    return GetFileSize64(ReplaceFileExtension(projectPath, DataFileExtension)) > 0;
}

std::shared_ptr<CProject> ImportDataFile(const QString& filePath, const QString& projectPath, ImportOptions options)
{
    return Connected<FileReaders>().ReadDataFile(filePath, projectPath, options);
}

QString ImportDataFileAndOpen(const QString& filePath, const QString& projectPath, const QString& baseProjectPath,
                              ImportOptions options)
{
    if (!CheckTargetIsNotBase(projectPath, baseProjectPath))
        return {};
    return FinishImportedProject(ImportDataFile(filePath, projectPath, options | IMPORT_HIDDEN_PROJECT),
                                 baseProjectPath);
}

QString ImportAsciiFileAndOpen(AsciiImportRequest request, std::optional<QString> baseProjectPath)
{
    if (!baseProjectPath)
        baseProjectPath = AskImportMode();
    const bool byUser = !request.settings;
    if (!baseProjectPath || !Connected<FileReaders>().CompleteRequest(request) ||
        !CheckTargetIsNotBase(request.projectPath, *baseProjectPath))
        return {};
    request.options.Set(IMPORT_HIDDEN_PROJECT);
    return FinishImportedProject(Connected<FileReaders>().ReadTextFile(request, byUser), *baseProjectPath);
}

ImportFilesResult ImportFilesIntoProject(ImportFilesRequest request)
{
    if (request.files.isEmpty())
        return {};
    const QString& first = request.files.first();
    QString& target = request.targetProjectPath;
    if (target.isEmpty()) {
        target = AskImportTarget(first);
        request.options.Set(IMPORT_CHOSEN_TARGET);
    }
    if (target.isEmpty())
        return {};
    request.options.Assign(IMPORT_NO_PROGRESS, request.quiet || request.options.Has(IMPORT_NO_PROGRESS));
    const QString path = request.files.size() == 1
                             ? ImportDataFileAndOpen(first, target, request.baseProjectPath, request.options)
                             : ImportAndCombine(request);
    return {.path = path, .failed = path.isEmpty()};
}
