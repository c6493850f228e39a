#include "engine/project/alarms/sql_alarms.h"

#include "common/format.h"
#include "common/strings/hex_text.h"
#include "common/strings/identifiers.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"

namespace {

QString WithUnit(float value, const Channel& channel)
{
    return Format("%g%s", value, channel.settings.unit);
}

SQLAlarmInfo NewRecord(const CProject& project, const Channel& channel, int level, const SqlAlarmUpdate& update)
{
    const QString identity = Format("%d_%d_%s", channel.number, level, FormatDateTime(update.startTime));
    return {.key = FormatGuid(project.settings.guid) + QLatin1String(TextToHex(identity)),
            .channelNumber = channel.number,
            .level = level,
            .startTime = update.startTime,
            .endTime = update.endTime != 0 ? update.endTime : GetLocalTimeSeconds(),
            .limitText = WithUnit(update.limit, channel),
            .valueText = WithUnit(update.value, channel),
            .value = update.value,
            .ackTime = update.ackTime,
            .userName = update.userName,
            .userId = update.userId,
            .comment = update.comment};
}

void UpdateRecord(SQLAlarmInfo& record, const Channel& channel, const SqlAlarmUpdate& update)
{
    record.endTime = update.endTime;
    if (record.value != update.value) {
        record.value = update.value;
        record.valueText = WithUnit(update.value, channel);
    }
    if (update.ackTime == 0)
        return;
    record.ackTime = update.ackTime;
    record.userName = update.userName;
    record.userId = update.userId;
    record.comment = update.comment;
}

} // namespace

void AddSqlAlarmRecord(CProject& project, const Channel& channel, int level, const SqlAlarmUpdate& update)
{
    if (project.settings.sqlConnection < 0 || channel.settings.sqlColumnName.isEmpty() ||
        !channel.settings.levels[level].flags.Has(ALARM_FLAG_LOG))
        return;

    std::scoped_lock lock(SqlAlarmLock());
    std::vector<SQLAlarmInfo>& records = project.alarms.sqlRecords;
    const auto [position, isNew] =
        project.alarms.sqlPositions.try_emplace({channel.number, level, update.startTime}, records.size());
    if (isNew)
        records.push_back(NewRecord(project, channel, level, update));
    else
        UpdateRecord(records.at(position->second), channel, update);
}

std::vector<SQLAlarmInfo> TakeSqlAlarmRecords(CProject& project)
{
    std::scoped_lock lock(SqlAlarmLock());
    project.alarms.sqlPositions.clear();
    return std::exchange(project.alarms.sqlRecords, {});
}
