#pragma once

// The frame in which every importer of a recorder's file runs. Any one thread.

#include "common/text.h"
#include "engine/project/import/import_options.h"

#include <QString>

#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>

class CProject;

/// Where the importers differ in how they end.
struct ImporterRules {
    const char* name = "";                 ///< for the program log
    std::optional<Text> errorMessage = {}; ///< about a damaged file
    std::optional<Text> writeErrorMessage = {};
    bool acceptsNoScans = false;
    /// Cancel keeps the scans read so far, unless they would replace a project.
    bool keepsScansAfterCancel = false;
    /// Honours `IMPORT_CONTINUATION` and `IMPORT_TO_BLOCK_BUFFER`.
    bool servesDownloads = false;
};

struct ImportJob {
    ImporterRules rules;
    QString source;
    QString target;
    ImportOptions options;

    bool IsHeaderOnly() const { return options.Has(IMPORT_HEADER_ONLY); }
    bool IsQuiet() const { return options.Has(IMPORT_QUIET); }
    bool SourceContains(const char* extension) const { return source.contains(extension, Qt::CaseInsensitive); }
};

/// Thrown to end an import without a project, for a reason that is no fault of the file's structure.
struct ImportRefusal {
    std::optional<Text> message = {};
};

struct ImportWriteError : std::runtime_error {
    using runtime_error::runtime_error;
};

/// Ends the import as that of a damaged file unless the condition holds.
inline void ExpectInFile(bool condition, const char* fault)
{
    if (!condition)
        throw std::runtime_error(fault);
}

using ImportResult = std::shared_ptr<CProject>;

/// Turns whatever the importer throws into the log line and message of its rules, and a null result.
ImportResult RunImporter(ImportJob job, const std::function<ImportResult(const ImportJob&)>& importer);

/// Refuses a target whose files would take the place of the source.
void ProtectSource(const ImportJob& job);
