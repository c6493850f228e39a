#pragma once

// Making projects of the data files of other devices and programs. GUI thread; any thread with `IMPORT_HIDDEN_PROJECT`
// or a function that returns a path, as long as no path is left to ask for. Only the GUI thread shows messages.

#include "engine/hooks/file_readers.h"

#include <QStringList>

/// Recognises the file and calls its importer. The new project, which the caller closes; null on failure.
std::shared_ptr<CProject> ImportDataFile(const QString& filePath, const QString& projectPath,
                                         ImportOptions options = {});

/// Gives an imported project the configuration and window layout of the base project, if one is named, and closes it.
/// Returns its path; empty when the two do not fit.
QString FinishImportedProject(std::shared_ptr<CProject> project, const QString& baseProjectPath);

// These return the path of a project that is ready to be opened; empty when none was made.
QString ImportDataFileAndOpen(const QString& filePath, const QString& projectPath, const QString& baseProjectPath = {},
                              ImportOptions options = {});
/// An empty base project is none; without any, the user is asked whether he wants one.
QString ImportAsciiFileAndOpen(AsciiImportRequest request = {}, std::optional<QString> baseProjectPath = {});

struct ImportFilesRequest {
    QStringList files;
    QString baseProjectPath = {};
    QString targetProjectPath = {}; ///< Empty: the user is asked.
    ImportOptions options = {};
    bool quiet = false; ///< No progress window, and nothing is said about the combining.
};

struct ImportFilesResult {
    QString path = {};
    bool failed = false; ///< Without a path and without failure, the user has cancelled.
};

/// Several files are combined into one project. When one of them fails, none is made. Those without scans are left out.
ImportFilesResult ImportFilesIntoProject(ImportFilesRequest request);

/// Some files have channels, but no scans yet.
bool HasImportedScans(const QString& projectPath);
