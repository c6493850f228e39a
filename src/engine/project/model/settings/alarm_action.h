#pragma once

#include "common/time/time_value.h"

#include <QString>
#include <QStringList>
#include <QUuid>

#include <array>
#include <cstdint>
#include <vector>

enum class AlarmActionType : std::int32_t {
    ALARM_ACTION_NONE,
    ALARM_ACTION_MESSAGE,
    ALARM_ACTION_SMS,
    ALARM_ACTION_OUTPUT,
    ALARM_ACTION_EMAIL,
    ALARM_ACTION_SCRIPT,
    ALARM_ACTION_IRIMAGE,
};
using enum AlarmActionType;

// What `AlarmActionInfo::option` means, by type.
enum class OutputBehaviour : std::int32_t {
    FollowAlarm,
    ResetWithAck,
    SinglePulse
};
enum class AlarmImageMode : std::int32_t {
    LastImage,
    FirstAndLastImage
};
inline constexpr int ScriptAtAlarmStart = 0x1;
inline constexpr int ScriptAtAlarmEnd = 0x2;

/// What happened to a level when its actions are queued.
enum class AlarmChange : std::int32_t {
    Raised,
    StillActive,
    Cleared
};

inline constexpr int SmsNumberCount = 5;

/// One alarm action of a project ("AlarmInfo:"). A copy of it is also the entry of the action queues.
struct AlarmActionInfo {
    AlarmActionType type = ALARM_ACTION_NONE;
    int actionNumber = 0; ///< unique in the project while it is open; not stored
    int option = 0;       ///< read through the functions below
    /// By type: message, SMS text, output name, e-mail body, script file or `AlarmImageParameters`.
    QString text;
    int messageOption = 0;
    double outputDuration = 0; ///< seconds of a single pulse
    /// In the program's digital-output list, resolved before a start. In a queued SMS: the number being tried.
    int outputIndex = 0;
    std::array<QString, SmsNumberCount> smsNumbers; ///< the main number, then those tried on non-delivery
    QString reservedText;                           ///< stored with e-mail actions; collects lines at run time
    QString recipient1;                             ///< addresses separated by ';'
    QString recipient2;
    QString subject;
    QString script; ///< the loaded text of a script action; not stored

    // Only a queued copy uses these.
    QUuid projectGuid;
    AlarmChange eventKind = AlarmChange::Raised;
    int sendState = 0; ///< 0 new, then the executor's step
    TimeValue queuedTime = 0;
    TimeValue workTime = 0;
    int workIndex = 0;
    int workValue = 0;

    OutputBehaviour Behaviour() const { return static_cast<OutputBehaviour>(option); }
    bool MailsAtAlarmEnd() const { return option != 0; }
    bool RunsAtAlarmStart() const { return (option & ScriptAtAlarmStart) != 0; }
    bool RunsAtAlarmEnd() const { return (option & ScriptAtAlarmEnd) != 0; }
};

/// The alarm settings that belong to the project rather than to a channel.
struct AlarmSettings {
    /// "AlarmInfo:". Levels name actions by index; entry 0 is always "no action" and is not stored.
    std::vector<AlarmActionInfo> actions = std::vector<AlarmActionInfo>(1);
    int nextActionNumber = 1;
    QStringList defaultAlarmComments; ///< "DefaultAlarmComments:", offered when acknowledging
    QString userAlarmLevelsText;      ///< "#~ASL:": 1-based levels that users may change, as "1-4,6"; empty for all
    bool useDynamicAlarmFile = false; ///< "#~DAFInfo:"
    int dynamicAlarmFileIndex = 0;    ///< into `ProjectSettings::dynamicAlarmFiles`

    /// The "no action" entry for an index that the list lacks.
    const AlarmActionInfo& Action(int index) const;
};

/// Gives the action its number and appends it. Returns its index.
int AddAlarmAction(AlarmSettings& settings, AlarmActionInfo action);

enum class ActionTextMode {
    Plain,  ///< tabs become blanks: combo boxes, exports
    Tabbed, ///< list boxes, printouts
    Full,   ///< tabbed, with up to 500 characters of recipients: scripts
};

/// The one line that stands for an action in lists; empty for an index that the list lacks.
QString FormatAlarmActionText(const std::vector<AlarmActionInfo>& actions, int index, ActionTextMode mode);

/// The text of an IR-image action.
struct AlarmImageParameters {
    int firstX = 0;
    int firstY = 0;
    int secondX = 0;
    int secondY = 0;
    float maximumTemperature = 0;
    float minimumTemperature = 0;
    QString deviceName; ///< the camera for channels that are not infrared channels

    static AlarmImageParameters Parse(const QString& text);
    QString Format() const;

    bool operator==(const AlarmImageParameters&) const = default;
};
