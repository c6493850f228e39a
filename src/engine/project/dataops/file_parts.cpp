#include "engine/project/dataops/file_parts.h"

#include "engine/project/recording/reading/recorded_blocks.h"

#include <QHash>
#include <QSet>

std::vector<FilePart> OrderFileParts(CProject& project, const QStringList& files)
{
    const std::vector<RecordedFile> recorded = RecordedBlocks(project).Files();
    QHash<QString, int> partCounts;
    for (const RecordedFile& part : recorded)
        ++partCounts[part.path];
    std::vector<FilePart> parts;
    // One without readable scans, too: whoever copies it reports that.
    for (const QString& file : files) {
        if (!partCounts.contains(file))
            parts.push_back({file, {}});
    }
    const QSet<QString> wanted(files.begin(), files.end());
    for (const RecordedFile& part : recorded) {
        const BlockSpan blocks{part.blocksBefore, part.blocksBefore + part.blockCount};
        if (wanted.contains(part.path))
            parts.push_back({part.path, partCounts[part.path] > 1 ? blocks : BlockSpan()});
    }
    return parts;
}
