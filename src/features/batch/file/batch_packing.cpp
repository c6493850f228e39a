#include "features/batch/file/batch_packing.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "features/batch/texts.h"
#include "platform/atomic_file.h"

#include <algorithm>

namespace {

constexpr std::int64_t CopyBlockSize = 1 << 20;
constexpr std::int64_t ProjectReserve = 50'000;

bool CopyRange(const File& source, MemberPlace range, File& target, BusyWindow* progress)
{
    QByteArray buffer(std::min(range.size, CopyBlockSize), Qt::Uninitialized);
    for (std::int64_t done = 0; done < range.size; done += CopyBlockSize) {
        const std::int64_t size = std::min(range.size - done, CopyBlockSize);
        if (source.ReadAt(range.offset + done, buffer.data(), size) != size || !target.Write(buffer.constData(), size))
            return false;
        if (progress)
            progress->Update(static_cast<double>(target.Position()));
    }
    return true;
}

} // namespace

void BatchMembers::Add(BatchMember member, QByteArray bytes)
{
    const MemberPlace range{0, bytes.size()};
    m_sources.push_back({.member = member, .bytes = std::move(bytes), .range = range});
}

bool BatchMembers::AddFile(BatchMember member, const QString& path, std::int64_t padding)
{
    const auto file = std::make_shared<const File>(OpenFileShared(path, OpenMode::Read));
    if (file->IsOpen())
        m_sources.push_back({.member = member, .file = file, .range = {0, file->Size()}, .padding = padding});
    return file->IsOpen();
}

const BatchMembers::Source* BatchMembers::Find(BatchMember member) const
{
    const auto found = std::ranges::find(m_sources, member, &Source::member);
    return found == m_sources.end() ? nullptr : &*found;
}

std::int64_t BatchMembers::SizeOf(BatchMember member) const
{
    const Source* source = Find(member);
    return source ? source->range.size : 0;
}

std::optional<BatchFileHeader> BatchMembers::KeepOthersOf(const QString& batchFile)
{
    const auto file = std::make_shared<File>(OpenFileShared(batchFile, OpenMode::Read));
    const auto header = BatchFileHeader::FromBytes(file->Read(BatchFileHeader::Size), file->Size());
    if (!header)
        return std::nullopt;
    for (const BatchMember member : batch_member::InFileOrder()) {
        const MemberPlace place = header->Place(member);
        if (place.offset == 0 || Find(member))
            continue;
        const std::int64_t gapToData = header->Place(batch_member::Data).offset - place.offset - place.size;
        const std::int64_t padding = member == batch_member::Index ? std::max<std::int64_t>(gapToData, 0) : 0;
        m_sources.push_back({.member = member, .file = file, .range = place, .padding = padding});
    }
    return header;
}

/// A project file that still fits its room keeps it, so that nothing behind it moves.
std::int64_t BatchMembers::PaddingOf(const Source& source, const BatchFileHeader& header) const
{
    if (source.member != batch_member::Project)
        return std::min(source.padding, CopyBlockSize);
    const std::int64_t free = header.ProjectRoom() - source.range.size;
    return free >= 0 && free <= CopyBlockSize ? free : ProjectReserve;
}

bool BatchMembers::WriteTo(File& target, BatchFileHeader& header, bool showProgress) const
{
    std::vector<std::pair<const Source*, std::int64_t>> paddedSources;
    std::int64_t end = BatchFileHeader::Size;
    for (const BatchMember member : batch_member::InFileOrder()) {
        const Source* source = Find(member);
        if (!source)
            continue;
        const std::int64_t padding = PaddingOf(*source, header);
        header.SetPlace(member, {end, source->range.size});
        if (member == batch_member::Project)
            header.SetProjectRoom(source->range.size + padding);
        paddedSources.emplace_back(source, padding);
        end += source->range.size + padding;
    }
    if (end > BatchFileHeader::MaxFileSize || !target.Write(header.ToBytes()))
        return false;

    std::optional<BusyWindow> progress;
    if (showProgress)
        progress.emplace(text::CreatingBatchFile, static_cast<double>(end), BusyFlag::NoCancel);
    return std::ranges::all_of(paddedSources, [&](const auto& padded) {
        const auto& [source, padding] = padded;
        const bool copied = source->file
                                ? CopyRange(*source->file, source->range, target, progress ? &*progress : nullptr)
                                : target.Write(source->bytes);
        return copied && target.Write(QByteArray(padding, '\0'));
    });
}

std::optional<BatchFileHeader> CopyBatchFile(const QString& source, const QString& target, BatchMembers members)
{
    std::optional<BatchFileHeader> header = members.KeepOthersOf(source);
    if (!header)
        return std::nullopt;
    platform::AtomicFile file(ApplyPathSubstitutions(target));
    return file && members.WriteTo(file.Content(), *header) && file.Commit() ? header : std::nullopt;
}
