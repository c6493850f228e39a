#pragma once

#include <QStringList>

#include <cstdint>

// Tests the CRC of every block, and mends the files so that what follows a damaged stretch can be read. GUI thread.

class CProject;

enum class DataCheckResult : std::int32_t {
    Cancelled = -1,
    CrcOk = 0,
    InvalidBlocks = 1,
    Repaired = 2,
    TooManyInvalid = 3,
    NoValidBlock = 4,
};

struct DataFileCheck {
    DataCheckResult result = DataCheckResult::CrcOk;
    int count = 0; ///< of the repairs if there were any, else of the invalid blocks
};

/// The file must not be the one that is being recorded.
DataFileCheck CheckDataFile(CProject& project, const QString& path);

/// Appends the file's report line to one of the lists.
void AddCrcCheckResult(DataFileCheck check, const QString& path, QStringList& okLines, QStringList& problemLines);

/// Checks all files but the one being recorded and shows the report. False when cancelled, and for a running project
/// that has only that file.
bool CheckDataFiles(CProject& project);
