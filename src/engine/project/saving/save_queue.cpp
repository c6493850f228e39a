#include "engine/project/saving/save_queue.h"

#include "common/binary_io.h"
#include "common/numbers/crc16.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"

#include <algorithm>

namespace {

constexpr qsizetype MergeLimit = 100000;

QUuid GuidOf(const CProject* project)
{
    return project ? project->settings.guid : QUuid();
}

bool Merge(SaveQueue& queue, QueuedSave& request)
{
    // Only into the file's latest request, or the data would overtake those between.
    const auto last =
        std::find_if(queue.rbegin(), queue.rend(), [&](auto& queued) { return queued.path == request.path; });
    // The lines that end the alarms of a stop have no project.
    if (last == queue.rend() || last->flags != request.flags || (request.project && last->project != request.project) ||
        last->giveUp || last->data.size() >= MergeLimit)
        return false;
    RebaseIndexEntries(request.indexData, request.indexLayout, last->data.size());
    last->data += request.data;
    last->indexData += request.indexData;
    last->scanCount += request.scanCount;
    last->lastScanTime = request.lastScanTime;
    last->ticket.TakeBytesOf(request.ticket);
    return true;
}

/// The failures so far carry over, or a file that is renewed often would never be reported.
void DropReplaced(SaveQueue& queue, QueuedSave& request)
{
    queue.remove_if([&](const QueuedSave& queued) {
        if (queued.kind != request.kind || queued.path != request.path || !queued.flags.Has(SaveFlag::Replaceable))
            return false;
        request.errorCount = queued.errorCount;
        request.lastErrorTime = queued.lastErrorTime;
        request.diskFullReported = queued.diskFullReported;
        return true;
    });
}

} // namespace

QueuedSave::QueuedSave(SaveInfo request, PendingSaves& pending)
    : SaveInfo(std::move(request)), projectGuid(GuidOf(project)),
      ticket(pending, projectGuid, kind, static_cast<std::size_t>(data.size() + indexData.size()))
{
    if (!project)
        return;
    owner = project->weak_from_this();
    if (kind != SaveKind::ProjectData)
        return;
    lastScanTime = project->run.scanTime;
    const auto blockLength = static_cast<std::size_t>(std::max(project->layout.blockLength, 1));
    scanCount = static_cast<std::uint32_t>(std::max<std::size_t>(project->recording.blocks.size() / blockLength, 1));
}

void TakeInRequest(SaveQueue& queue, SaveQueue& incoming)
{
    QueuedSave& request = incoming.front();
    if (request.kind == SaveKind::DeleteFile) {
        // Or a new file of that name would follow the old one.
        if (request.flags.Has(SaveFlag::Rewrite))
            queue.remove_if([&](const QueuedSave& queued) { return queued.path == request.path; });
        // A file that is still being written stays.
        if (std::ranges::find(queue, request.path, &QueuedSave::path) == queue.end())
            queue.splice(queue.begin(), incoming, incoming.begin());
        else
            incoming.pop_front();
    } else if (request.flags.Has(SaveFlag::Mergeable) && Merge(queue, request)) {
        incoming.pop_front();
    } else {
        if (request.flags.Has(SaveFlag::Replaceable))
            DropReplaced(queue, request);
        queue.splice(queue.end(), incoming, incoming.begin());
    }
}

void RebaseIndexEntries(QByteArray& entries, const IndexLayout& layout, std::int64_t offset)
{
    const qsizetype positionAt = layout.blockHeaderLength + 1;
    const qsizetype crcAt = positionAt + qsizetype{sizeof(std::int64_t)};
    const qsizetype entryLength = crcAt + qsizetype{sizeof(std::uint16_t)};
    for (qsizetype start = 0; start + entryLength <= entries.size(); start += entryLength) {
        char* entry = entries.data() + start;
        StoreLe<std::int64_t>(entry + positionAt, LoadLe<std::int64_t>(entry + positionAt) + offset);
        StoreLe<std::uint16_t>(entry + crcAt, ComputeCrc16(QByteArrayView(entry, crcAt)));
    }
}
