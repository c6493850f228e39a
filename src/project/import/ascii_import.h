#pragma once

// The import of free-format text files. GUI thread, or any thread with a complete request and a hidden project.

#include "project/import/ascii_import_settings.h"
#include "project/import/import_options.h"

#include <memory>
#include <optional>

class CProject;

/// The user is asked for what is missing. A failure is shown only when he gave the settings.
struct AsciiImportRequest {
    std::optional<AsciiImportSettings> settings = {};
    QString filePath = {};
    QString projectPath = {};
    ImportOptions options = {};
};

/// The dialog of the settings.
class AsciiImportEditor {
public:
    virtual ~AsciiImportEditor() = default;

    /// False when cancelled.
    virtual bool Edit(AsciiImportSettings&) { return false; }
};

/// Asks for the file, the settings and the project's path, as far as they are missing. False when cancelled.
bool CompleteAsciiImportRequest(AsciiImportRequest& request);
/// Imports by a request that is complete. The new project, which is saved; null on failure.
std::shared_ptr<CProject> RunAsciiImport(const AsciiImportRequest& request, bool reportErrors);
/// Both of these.
std::shared_ptr<CProject> ImportAscii(AsciiImportRequest request);
