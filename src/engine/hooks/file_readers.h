#pragma once

// What reads the files of other devices and programs. GUI thread, or any thread with a hidden project and nothing left
// to ask for.

#include "engine/project/import/ascii_import_settings.h"
#include "engine/project/import/import_options.h"

#include <memory>
#include <optional>

class CProject;

/// The user is asked for what is missing. A failure is shown only when he gave the settings.
struct AsciiImportRequest {
    std::optional<AsciiImportSettings> settings = {};
    QString filePath = {};
    QString projectPath = {};
    ImportOptions options = {};
    QString* unread = nullptr; ///< With `IMPORT_WHOLE_FILE`, gets the first cell that cannot be read, and its place.
};

/// The dialog of the settings.
class AsciiImportEditor {
public:
    virtual ~AsciiImportEditor() = default;

    /// False when cancelled.
    virtual bool Edit(AsciiImportSettings&) { return false; }
};

class FileReaders {
public:
    virtual ~FileReaders() = default;

    /// Recognises the file and calls its importer. Null on failure.
    virtual std::shared_ptr<CProject> ReadDataFile(const QString& /*filePath*/, const QString& /*projectPath*/,
                                                   ImportOptions)
    {
        return nullptr;
    }
    /// Asks for what the request lacks. False when cancelled.
    virtual bool CompleteRequest(AsciiImportRequest&) { return false; }
    /// Null on failure.
    virtual std::shared_ptr<CProject> ReadTextFile(const AsciiImportRequest&, bool /*reportErrors*/) { return nullptr; }
};
