#pragma once

#include "common/time/calendar.h"
#include "engine/project/model/channels/channel_value.h"

#include <QString>
#include <QUuid>

#include <cstdint>
#include <optional>
#include <vector>

inline constexpr float NO_PEAK_VALUE = ValueNotSet;

enum class AlarmHistoryLineKind : std::uint8_t {
    LINE_KIND_TEXT = 1, ///< a line of earlier versions
    LINE_KIND_ALARM = 2,
};
using enum AlarmHistoryLineKind;

/// One alarm, put together from all the lines that tell of it.
struct AlarmHistoryListInfo {
    QString project; ///< only from global files
    int channel = 0;
    QString channelName;
    TimeValue startTime = 0;
    TimeValue endTime = 0; ///< 0 while no going line was read
    TimeValue correctedStartTime = 0;
    TimeValue loggedStartTime = 0; ///< before any correction; the lines of the alarm name it by this
    QString message;
    AlarmHistoryLineKind lineKind = LINE_KIND_ALARM;
    QString alarmName; ///< as written: padded to three characters
    QString tag;
    QString channelComment;
    QString ackUser;
    QString ackUserId;
    TimeValue ackTime = 0;
    QString comment;
    std::int64_t lineOffset = 0;   ///< of the line that made the entry
    std::int64_t endOffset = 0;    ///< behind the last line that was merged into it
    std::int64_t commentStart = 0; ///< 0 without a comment line
    std::int64_t commentEnd = 0;
    QUuid projectGuid;
    float limitValue = 0;
    float peakValue = NO_PEAK_VALUE;
    bool hasLimitValue = false;
    QString unit;
    QString fileName; ///< that held its acknowledgement or comment
};

using AlarmHistory = std::vector<AlarmHistoryListInfo>;

struct AlarmFileCondition {
    bool modified = false; ///< some line is not as it was written
    bool failed = false;   ///< the reading ended early
};

/// Merges the alarms that touch the range into `list`, in the order in which they came: those of the named ".alm" file
/// and of its monthly files. `to` 0 leaves the end open. Troubles are shown unless `quiet`. Any thread.
AlarmFileCondition ReadAlarmFile(const QString& fileName, AlarmHistory& list, TimeValue from, TimeValue to, bool quiet);

/// Alarms are logged with tenths of a second. Where the ends of a range are times of scans, this is the range that
/// holds the alarms of those scans.
TimeRange AsLogged(TimeRange range);

/// The line with which an alarm came, by the number of its channel then. Much quicker than reading the files.
std::optional<AlarmHistoryListInfo> FindLoggedAlarm(const QString& fileName, int channel, int level, TimeValue start);

/// 1 for "H2"; 0 for a name without a digit. Not checked against the number of levels.
int AlarmLevelFromName(QStringView name);

/// The last entry of that alarm; a null GUID on either side matches any. Null when there is none.
AlarmHistoryListInfo* FindAlarmHistoryEntry(AlarmHistory& list, TimeValue startTime, int channel,
                                            const QString& alarmName, const QUuid& projectGuid, int* index = nullptr);
