#pragma once

#include "common/geometry/color.h"
#include "common/time/calendar.h"
#include "engine/project/alarms/alarm_colors.h"

#include <QString>

#include <functional>
#include <optional>
#include <span>
#include <vector>

class CProject;
class RecordedBlocks;

/// The records that a table shows: those of one file, or those of a time range across the automatic files.
struct NumSource {
    QString file = {};
    std::optional<TimeRange> range = {};
    bool isReferenceFile = false;
};

/// Records by their 0-based numbers within a source.
struct RecordSpan {
    std::int64_t first = 0;
    std::int64_t count = 0;

    std::int64_t Last() const { return first + count - 1; }
    bool Contains(std::int64_t record) const { return record >= first && record <= Last(); }
    bool operator==(const RecordSpan&) const = default;
};

struct NumCell {
    QString text;
    std::optional<Color> alarmColor = {};
};

struct NumRow {
    std::int64_t record = 0;
    bool valid = false; ///< else it failed its check, and has neither time nor cells
    TimeValue time = 0;
    bool startsSection = false;
    bool endsPause = false;
    std::vector<NumCell> cells = {};
};

/// Reads pages of recorded scans. It keeps neither values nor open files between calls. Records keep their numbers
/// until the next `Update`, though a series may delete its oldest files meanwhile. GUI thread only.
class NumRecords {
public:
    /// Reads how many records there are.
    NumRecords(CProject& project, NumSource source);

    const NumSource& Source() const { return m_source; }
    /// Both as of the construction or the last `Update`.
    std::int64_t Count() const { return m_count; }
    TimeRange Times() const { return m_times; }
    /// Counts again. True when the count has changed.
    bool Update();
    /// When the series has deleted the first records since, `Update` and how many they were.
    std::int64_t DropDeleted();
    /// Lets a range reach to the newest record; `Update` then counts it.
    void ExtendRange();

    /// The first record that is not earlier; past the last when all are.
    std::int64_t FindRecord(TimeValue time) const;
    /// Both ends included.
    RecordSpan FindRecords(TimeRange times) const;
    /// What the colours of the rows need. `ReadRows` does it too, but windows are painted meanwhile.
    void ReadAlarms();
    /// Every `step`th record of the span, with a cell for each of the channels at these positions. Fewer rows at the
    /// end of the data; nothing when the file is gone, and once `goesOn`, which long reading calls, gives false.
    std::optional<std::vector<NumRow>> ReadRows(RecordSpan span, std::span<const int> positions, std::int64_t step = 1,
                                                const std::function<bool()>& goesOn = {});

private:
    struct FileStart {
        QString path;
        TimeValue time = 0;
        std::int64_t block = 0;
    };

    static std::vector<FileStart> FileStartsOf(const RecordedBlocks& recorded);
    /// How many blocks the series has deleted since the last `Update`.
    std::int64_t CountDeletedBlocks(const RecordedBlocks& recorded) const;
    /// The times of the files that hold these records; none when all files must be looked at.
    std::optional<TimeRange> FilesOf(RecordSpan span) const;
    /// Whether these are of files that follow one another, so that they can be counted.
    bool HasFilesInARow(const RecordedBlocks& recorded) const;
    bool TakesColorsFromLog() const;
    /// By their numbers there.
    RecordSpan BlocksOf(RecordedBlocks& recorded, TimeRange times) const;
    /// Begins with record 0, which may have been deleted and then lies before the first block.
    RecordSpan AllBlocks(RecordedBlocks& recorded) const;

    CProject* m_project;
    NumSource m_source;
    std::int64_t m_count = 0;
    // As of the last `Update`.
    std::int64_t m_firstBlock = 0;
    std::vector<FileStart> m_fileStarts;
    TimeRange m_times;
    std::optional<AlarmIntervals> m_alarmHistory; ///< read when it is first needed
};
