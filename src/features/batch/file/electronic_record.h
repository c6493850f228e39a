#pragma once

#include "engine/hooks/batch_info.h"
#include "features/batch/database/batch_file_info.h"
#include "features/batch/file/batch_writer.h"

/// How a caller wants a data file filed, in place of the project's own settings for electronic records.
struct ElectronicRecordRule {
    QString database;
    QString folder;    ///< may hold time placeholders
    QString directory; ///< in the database's tree
    QString batchText;
    QString lotNumber;
    std::vector<BatchFileIDInfo> fixedIdentifiers;
    std::array<QString, BatchFieldCount> captions;
    BatchPrintout printout;
    BatchSignatures signatures;
    bool runScript = false;
    QString scriptFile;
    Flags<BatchFileOption> options;
};

/// Files a data file of the project as a batch: the automatic file of that suffix, or the online file for an empty
/// one. True only when the batch file is written and listed; `resultPath` then names it. GUI thread.
bool MakeEresFile(CProject& project, const QString& suffix, bool interactive,
                  const ElectronicRecordRule* rule = nullptr, QString* resultPath = nullptr);
