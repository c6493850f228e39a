#pragma once

#include "engine/project/recording/reading/block_reader.h"

#include <QString>
#include <QStringList>

#include <vector>

class CProject;

/// A data file or, where an older one was continued, the blocks from before or after those of other files.
struct FilePart {
    QString file;
    BlockSpan blocks; ///< of a whole file all that it will have
};

/// The project's data files in the order of their scans, which is theirs in a common file.
std::vector<FilePart> OrderFileParts(CProject& project, const QStringList& files);
