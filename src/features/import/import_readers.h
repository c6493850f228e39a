#pragma once

#include "engine/hooks/file_readers.h"

/// Hands each file to the importer of its format.
class ImportReaders : public FileReaders {
public:
    std::shared_ptr<CProject> ReadDataFile(const QString& filePath, const QString& projectPath,
                                           ImportOptions options) override;
    bool CompleteRequest(AsciiImportRequest& request) override;
    std::shared_ptr<CProject> ReadTextFile(const AsciiImportRequest& request, bool reportErrors) override;
};
