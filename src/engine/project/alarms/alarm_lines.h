#pragma once

// The lines of the alarm files. Any thread.

#include "common/flags.h"
#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <optional>

class CProject;
struct Channel;
enum class AlarmLogging : std::uint32_t;
namespace platform {
class File;
}

/// Follows the name of an alarm that was found in filled gap data.
inline constexpr char GapFilledSuffix[] = "(GF)";

// The first character of the lines that add to an earlier alarm.
inline constexpr char AcknowledgementMark = '~';
inline constexpr char AlarmCommentMark = '#';
inline constexpr char StartCorrectionMark = '$';

enum class AlarmLineKind {
    Raised,
    Cleared,
    Acknowledged,
    Comment,
    StartCorrection, ///< `endTime` is the corrected start
};

/// Complete lines, each with its CRC, for `SaveAlarms`.
struct AlarmLines {
    QByteArray project;
    QByteArray global;
};

struct AlarmLimitTexts {
    QString limit = {};
    QString peak = {};
};

struct AlarmLineRequest {
    AlarmLineKind kind = AlarmLineKind::Raised;
    std::optional<Flags<AlarmLogging>> files = {}; ///< none for those of the program settings
    QString comment = {};
    std::optional<QString> userName = {}; ///< none for the logged-in user's
    std::optional<QString> userId = {};
    int alarmId = -1;        ///< the current alarm that gives the times and the level while `eventTime` is 0
    TimeValue eventTime = 0; ///< 0 takes the times, the limit and the peak from the level
    TimeValue endTime = 0;
    int deviceAlarmIndex = -1;                    ///< see `FormatAlarmName`
    std::optional<AlarmLimitTexts> gapTexts = {}; ///< marks the alarm as found in filled gap data
    // Of an alarm that was read back: its level may have another type by now, and its channel another number.
    QString loggedName = {};
    int loggedNumber = 0;
};

/// Appends the line of one alarm event and returns the alarm's start time. Appends nothing and returns 0 when no file
/// is chosen or the run logs no alarms.
TimeValue FormatChannelValueLine(AlarmLines& lines, const CProject& project, const Channel& channel, int level,
                                 const AlarmLineRequest& request);

/// What the text of every line of that kind about one alarm begins with.
QByteArray FollowUpPrefix(char mark, int channelNumber, const QString& alarmName, TimeValue start);

/// Writes the lines to those of the two files that are open. False when a write failed.
bool WriteChannelValueLines(platform::File& projectFile, platform::File& globalFile, const CProject& project,
                            const Channel& channel, int level, const AlarmLineRequest& request);

/// Both are empty for a level without a limit; only `AlarmLineKind::Cleared` has a peak.
AlarmLimitTexts FormatAlarmLimitTexts(const Channel& channel, int level, AlarmLineKind kind, float limit, float peak);

/// The text of the level's first message action; none when it has no such action.
const QString* FindAlarmMessageText(const CProject& project, const Channel& channel, int level,
                                    int* actionIndex = nullptr);

/// Readers put the lines of an alarm together by its channel number, so all have the one under which it came.
int LoggedChannelNumber(const CProject& project, const Channel& channel, int level, TimeValue start);
/// Before the channels get other numbers.
void KeepLoggedChannelNumbers(CProject& project);
