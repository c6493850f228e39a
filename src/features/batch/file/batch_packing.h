#pragma once

// Putting members together to a batch file. Any thread; files of any size are streamed.

#include "features/batch/file/batch_header.h"
#include "platform/file.h"

#include <deque>
#include <memory>

/// What a batch file is to hold. A file is opened when it is added, and exactly the bytes that it has then are packed.
class BatchMembers {
public:
    void Add(BatchMember member, QByteArray bytes);
    /// False when the file cannot be opened. `padding` is a count of zeros behind the member.
    bool AddFile(BatchMember member, const QString& path, std::int64_t padding = 0);
    /// 0 for one that was not added.
    std::int64_t SizeOf(BatchMember member) const;

    /// Takes from the batch file the members that were not added. Gives its header; nothing when it is corrupt.
    std::optional<BatchFileHeader> KeepOthersOf(const QString& batchFile);

    /// Writes header and members, and enters their places in `header`. False when a member could not be read whole,
    /// a write failed or the offsets would not fit their 32 bits.
    bool WriteTo(platform::File& target, BatchFileHeader& header, bool showProgress = false) const;

private:
    struct Source {
        BatchMember member;
        QByteArray bytes = {};
        std::shared_ptr<const platform::File> file = {};
        MemberPlace range = {};
        std::int64_t padding = 0;
    };

    const Source* Find(BatchMember member) const;
    std::int64_t PaddingOf(const Source& source, const BatchFileHeader& header) const;

    std::deque<Source> m_sources;
};

/// Copies a batch file with the given members in place of its own. The target, which may be the source, changes in one
/// step or not at all. Gives the new header.
std::optional<BatchFileHeader> CopyBatchFile(const QString& source, const QString& target, BatchMembers members);
