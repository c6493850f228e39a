#pragma once

#include "common/flags.h"
#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/hooks/remote_messages.h"
#include "engine/project/model/channels/alarm_level.h"
#include "engine/project/runtime/start_options.h"

#include <array>
#include <optional>

// The records and numbers on which server and client agree. The readers throw `BadPayload`.

class ChannelList;
class PayloadReader;
struct Channel;

inline constexpr int RemoteProtocolVersion = 17;
/// A flag byte and the time, before the value slots of a scan.
inline constexpr int ScanHeadSize = 9;
/// Between the texts of a batch request, and between a user's directory groups.
inline constexpr char FieldMark = '\x01';

/// The files that a client may reserve, fetch and replace.
enum class SharedFile : int {
    ChannelEvents = 1,
    ResourceCosts = 2,
};

/// What a request for such a file is answered with, unless it is the file's size.
enum SharedFileState : int {
    SharedFileUnknown = 1,
    SharedFileInUse = 2,
    SharedFileMissing = 3,
    SharedFileLeastSize = 10,
};

/// Which batch of a unit a client wants to configure; without either, whichever the unit has.
enum class BatchChoice : unsigned {
    OnlyWaiting = 0x1,
    RunningFirst = 0x2,
};

/// What a client wants to follow when it has the server load a project; without either, only the view opens.
inline constexpr int AnswerOnly = 0x1;
inline constexpr int AnswerAndOpen = 0x2;

/// Which files of a project a client has the server delete.
inline constexpr int DeleteEventLog = 1;
inline constexpr int DeleteAlarmLogs = 2;

/// With the time ranges in which a project had alarms.
inline constexpr int AlarmPresentNow = 0x1;
inline constexpr int AlarmPresentBefore = 0x2;

/// In a unit's status message.
inline constexpr int BatchSessionEnded = 0x1;

/// A start request carries the upper half of the options' first byte.
constexpr int RequestOfStartOptions(StartOptions options)
{
    return static_cast<int>(options.Raw() >> 4 & 0xF);
}

constexpr int StartOptionsOfRequest(int request)
{
    return (request & 0xF) << 4;
}

/// Else with numbers, a record or a file.
bool IsAnsweredWithText(ZServCommand command);

/// One project of a server.
struct ZServProjectInfo {
    static constexpr int Size = 10452;
    static constexpr std::uint32_t TestRun = 0x1;
    static constexpr std::uint32_t ReferenceRun = 0x2;

    QString projectPath = {};
    int channelCount = 0;
    TimeValue startTime = 0;
    std::uint32_t fileSize = 0;
    QUuid projectGuid = {};
    std::uint32_t projectFlags = 0;
    std::uint32_t hideFlags = 0;
    QString batchUnitName = {};
    int batchUnit = 0; ///< negative for none
    int documentKind = 0;
    std::uint32_t runFlags = 0;

    bool IsRunning() const { return (runFlags & 1) != 0; }
    bool IsOffered() const { return (hideFlags & (TestRun | ReferenceRun)) == 0; }
};
QByteArray EncodeProjectInfo(const ZServProjectInfo& info);
ZServProjectInfo ReadProjectInfo(PayloadReader& reader);

/// The limits and states of one channel's levels.
struct ZServAlarmInfo {
    int channel = 0;
    std::uint32_t activeLevels = 0;
    std::array<float, AlarmLevelCount> limits{};
    std::array<std::int32_t, AlarmLevelCount> limitStatus{}; ///< 0 for a valid limit
};
QByteArray EncodeAlarmInfos(const std::vector<ZServAlarmInfo>& infos);
std::vector<ZServAlarmInfo> DecodeAlarmInfos(QByteArrayView bytes);

QByteArray EncodeAlarmList(const std::vector<AlarmMessageInfo>& alarms);
/// Leaves out records whose level, type or state does not exist.
std::vector<AlarmMessageInfo> DecodeAlarmList(QByteArrayView bytes);

/// The settings of a level that may change while clients watch, as two lines.
QString FormatAlarmSettingChange(const Channel& channel, int level);
struct AlarmSettingChange {
    int channelNumber = 0;
    int level = 0;
    AlarmLevelSettings settings = {}; ///< of which only those that travel are set
    std::optional<AlarmType> type = {};
};
AlarmSettingChange ReadAlarmSettingChange(PayloadReader& reader);
void TakeAlarmSettingChange(const AlarmSettingChange& change, AlarmLevelSettings& level);

/// Takes the units, tags, comments and decimals of a `ZCLIENT_MSG_CHANNEL_TEXTS`. False when it has none, or those of
/// other channels.
bool TakeChannelTexts(PayloadReader reader, ChannelList& channels);
