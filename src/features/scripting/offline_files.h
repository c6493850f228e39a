#pragma once

#include "common/time/time_value.h"
#include "engine/project/model/channels/channel_value.h"
#include "engine/project/recording/format/block_format.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "platform/file.h"

#include <map>
#include <memory>

// The data files that scripts and automation clients read and write through handles. GUI thread.

/// Each block that it reads also goes into `recorded` of the project's channels.
class OfflineReader {
public:
    /// An empty name is the project's data file.
    OfflineReader(CProject& project, const QString& file);

    bool Next();
    /// Reads the first block at or after the time.
    bool SetPosition(TimeValue time);
    /// Goes on over the automatic files of the range, from its start; 0 leaves an end open.
    bool LinkAutoFiles(TimeValue from, TimeValue to);
    /// Of its own block; null for a channel number that it lacks.
    const ScanChannelInfo* Value(int channel) const;

private:
    friend class OfflineFiles;
    RecordedDataReader* Reader();

    std::weak_ptr<CProject> m_project;
    ReadOptions m_options;
    std::unique_ptr<RecordedDataReader> m_reader; ///< made when needed
    std::int64_t m_nextBlock = 0;
    std::vector<ScanChannelInfo> m_values;
};

/// Appends scans in the project's format. Values stay from one block to the next.
class OfflineWriter {
public:
    OfflineWriter(CProject& project, const QString& file, bool replace);

    void SetTime(TimeValue time, bool startsSection);
    /// Ignores a channel that has no place in the file.
    void SetValue(int channel, ScanChannelInfo value);
    bool Write();

private:
    friend class OfflineFiles;
    bool Close();

    std::weak_ptr<CProject> m_project;
    QString m_path;
    BlockFormat m_format;
    std::map<int, int> m_slotOfChannel;
    std::vector<ScanChannelInfo> m_values; ///< in block order
    TimeValue m_time = 0;
    Flags<BlockFlag> m_flags;
    platform::File m_file;
};

/// Handles are never 0, and never used again. One whose project has been closed is unknown. When too many are left
/// open, the oldest ends.
class OfflineFiles {
public:
    /// Reads the first block. 0 when there is none.
    int StartRead(CProject& project, const QString& file);
    OfflineReader* FindReader(int handle);
    bool EndRead(int handle);

    /// 0 when the file cannot be opened, or is being recorded.
    int StartWrite(CProject& project, const QString& file, bool replace);
    OfflineWriter* FindWriter(int handle);
    bool EndWrite(int handle);

    /// Of the block that any reader of the project has read last; 0 before the first.
    TimeValue& BlockTime(CProject& project);

    /// After each script or call: a reader that was left open must not keep its project from closing. It finds its
    /// place again when it is next used.
    void ReleaseProjects();

private:
    std::map<int, OfflineReader> m_readers;
    std::map<int, OfflineWriter> m_writers;
    std::map<std::weak_ptr<CProject>, TimeValue, std::owner_less<>> m_blockTimes;
    int m_lastHandle = 0;
};

OfflineFiles& TheOfflineFiles();
