#pragma once

// The import of free-format text files. GUI thread, or any thread with a complete request and a hidden project.

#include "engine/hooks/file_readers.h"

/// Asks for the file, the settings and the project's path, as far as they are missing. False when cancelled.
bool CompleteAsciiImportRequest(AsciiImportRequest& request);
/// Imports by a request that is complete. The new project, which is saved; null on failure.
std::shared_ptr<CProject> RunAsciiImport(const AsciiImportRequest& request, bool reportErrors);
/// Both of these.
std::shared_ptr<CProject> ImportAscii(AsciiImportRequest request);
