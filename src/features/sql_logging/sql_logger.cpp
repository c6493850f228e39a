#include "features/sql_logging/sql_logger.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/system/gui_call.h"
#include "common/time/clock.h"
#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/settings/messages/messages.h"
#include "features/sql_logging/sql_tables.h"

namespace {

constexpr int ProjectPauseMilliseconds = 100;
constexpr double LongestExtensionSeconds = 600;

/// To add columns to a large table may take longer than any statement may. Its rows must not wait for that for ever.
bool IsHopeless(const SqlText& statement, double seconds)
{
    return seconds > LongestExtensionSeconds && statement.text.startsWith("ALTER TABLE");
}

bool HasDueRows(const CProject& project)
{
    const std::scoped_lock lock(SqlAlarmLock());
    return project.run.serviceJobs.Has(ServiceJob::SqlRowDue) || !project.alarms.sqlRecords.empty();
}

QSet<QString> ColumnsOf(const CProject& project)
{
    QSet<QString> names;
    for (const Channel& channel : project.channels)
        names.insert(channel.settings.sqlColumnName.toLower());
    names.remove({});
    return names;
}

/// Nobody could tell their rows apart, of which one replaces the other when they have the same time.
void ReportSharedColumns(const CProject& project)
{
    for (const std::shared_ptr<CProject>& other : ProjectsToLog()) {
        // Of several that start at once, the last one reports.
        if (other.get() != &project && other->IsMeasuring() && other->run.sqlActive &&
            !other->run.serviceJobs.Has(ServiceJob::CompareSqlColumns) &&
            other->settings.sqlConnection == project.settings.sqlConnection &&
            GetTableName(*other) == GetTableName(project) && ColumnsOf(*other).intersects(ColumnsOf(project)))
            AddDeviceMessage(MessageKind::SqlError,
                             Format("%s and %s write to the same columns of the table %s", ShownProjectName(project),
                                    ShownProjectName(*other), GetTableName(project)));
    }
}

void CheckTables(SqlTables& tables)
{
    tables.UpdateTables();
    tables.CheckAlarmTable();
}

} // namespace

std::optional<int> SqlLogger::ConnectionOf(const CProject& project) const
{
    const int index = project.settings.sqlConnection;
    const bool enabled =
        index >= 0 && index < BaseConfigInfo::LoggingConnectionCount && Settings()->sqlConnections[index].active;
    return enabled && index == m_onlyConnection.value_or(index) ? std::optional(index) : std::nullopt;
}

void SqlLogger::RunPass(const std::stop_token& stop)
{
    m_catchUp.BeginPass();
    WriteLastRows();
    for (const std::shared_ptr<CProject>& project : ProjectsToLog()) {
        const std::optional<int> index = ConnectionOf(*project);
        if (stop.stop_requested() || !index || !HasWork(*project))
            continue;
        Guarded("SQLThread", [&] { Serve(*project, *index, stop); });
        SleepMilliseconds(ProjectPauseMilliseconds);
    }

    const auto canServe = [this](const CProject& project) {
        const std::optional<int> index = ConnectionOf(project);
        return index && !m_connections[*index].IsResting() && !m_stalls.contains(project.settings.guid);
    };
    if (const std::shared_ptr<CProject> project = m_catchUp.NextProject(canServe))
        SQLWriteBacklog(*project, stop);
    m_catchUp.KeepOutages(stop);
    Disconnect();
}

void SqlLogger::Disconnect()
{
    for (SqlConnection& connection : m_connections)
        connection.Disconnect();
}

void SqlLogger::ForgetError(const CProject& project)
{
    if (const std::optional<int> index = ConnectionOf(project))
        m_connections[*index].ForgetErrors();
}

bool SqlLogger::HasWork(const CProject& project) const
{
    return HasDueRows(project) || project.run.serviceJobs.Has(ServiceJob::StartSqlLogging) ||
           m_catchUp.HasOutage(project.settings.guid) || m_stalls.contains(project.settings.guid);
}

SqlConnection* SqlLogger::Connect(int index)
{
    SqlConnection& connection = m_connections[index];
    return connection.Connect(Settings()->sqlConnections[index].connectionString, m_open) ? &connection : nullptr;
}

bool SqlLogger::IsStalled(CProject& project, SqlConnection& connection)
{
    const auto stall = m_stalls.find(project.settings.guid);
    if (stall == m_stalls.end())
        return false;
    // A changed configuration may write to other tables.
    if (!project.run.serviceJobs.Has(ServiceJob::StartSqlLogging)) {
        auto& [what, since, triedAt] = stall->second;
        if (GetPerformanceSeconds() - triedAt < SqlRetrySeconds)
            return true;
        const bool resumes = connection.Resume(what);
        triedAt = GetPerformanceSeconds();
        if (!resumes && !IsHopeless(what.statement, triedAt - since))
            return true;
        if (!resumes)
            connection.GiveUp(what.statement);
        // The statement may have been one of the table check.
        project.run.serviceJobs.Set(ServiceJob::StartSqlLogging);
    }
    m_stalls.erase(stall);
    return false;
}

void SqlLogger::NoteStall(const CProject& project, SqlConnection& connection)
{
    if (std::optional<SqlStall> stall = connection.TakeStalled())
        m_stalls[project.settings.guid] = {std::move(*stall), GetPerformanceSeconds()};
}

void SqlLogger::Serve(CProject& project, int index, const std::stop_token& stop)
{
    const TimeValue begun = GetLocalTimeSeconds();
    SqlConnection* connection = Connect(index);
    if (connection && IsStalled(project, *connection))
        connection = nullptr;
    if (connection)
        WriteDueRows(project, *connection, stop);
    if (!connection || !connection->IsOpen())
        m_catchUp.BeginOutage(project, begun);
    if (connection)
        NoteStall(project, *connection);
}

std::unique_ptr<SqlLogger::DueRows> SqlLogger::TakeDueRows(CProject& project, SqlConnection& connection)
{
    if (project.edit.takingOver)
        return nullptr;
    const bool checksTables = project.run.serviceJobs.Take(ServiceJob::StartSqlLogging);
    if (project.IsMeasuring() && project.run.serviceJobs.Take(ServiceJob::CompareSqlColumns))
        ReportSharedColumns(project);
    std::vector<SQLAlarmInfo> alarms = TakeSqlAlarmRecords(project);
    std::vector<int> ids = alarms.empty() ? std::vector<int>() : ChannelIds(project);
    SqlTables tables(project, connection, checksTables, alarms);
    return std::make_unique<DueRows>(checksTables, TakeDueMeans(project, LoggingService::Sql), std::move(alarms),
                                     std::move(ids), std::move(tables));
}

bool SqlLogger::DueRows::Write(bool afterOutage)
{
    if (checksTables)
        CheckTables(tables);
    // After an outage it would be the mean of all that time. The data file gives the rows.
    const bool isWritten = !row || afterOutage || tables.WriteScanRow(*row);
    tables.WriteAlarmRows(alarms);
    return isWritten;
}

void SqlLogger::WriteDueRows(CProject& project, SqlConnection& connection, const std::stop_token& stop)
{
    std::unique_ptr<DueRows> due;
    CallOnGuiThread(stop, [&] { due = TakeDueRows(project, connection); });
    if (!due)
        return;
    const std::optional<TimeValue> rowTime = due->row ? std::optional(due->row->time) : std::nullopt;
    const bool wasAway = m_catchUp.EndOutage(project, rowTime);
    if (wasAway)
        AddDeviceMessage(MessageKind::SqlOk);
    if (due->Write(wasAway) && rowTime)
        m_catchUp.NoteRow(project, *rowTime);
    if (due->checksTables && !connection.IsOpen() && !connection.HasStalled())
        project.run.serviceJobs.Set(ServiceJob::StartSqlLogging);
    if (due->alarms.empty())
        return ForgetKeptAlarms(project.settings.guid);
    // Only that thread may look at the channels, which may have got other numbers meanwhile.
    const auto giveBack = [&] { ReturnSqlAlarmRecords(project, std::move(due->alarms), due->channelIds); };
    if (!CallOnGuiThread(stop, giveBack))
        ReturnSqlAlarmRecords(project, std::move(due->alarms));
}

void SqlLogger::KeepLastRows(CProject& project)
{
    const std::optional<int> index = ConnectionOf(project);
    if (!index || !HasDueRows(project))
        return;
    if (std::unique_ptr<DueRows> due = TakeDueRows(project, m_connections[*index])) {
        const std::scoped_lock lock(m_lastRowsLock);
        m_lastRows.push_back({project.settings.guid, *index, std::move(due)});
    }
}

void SqlLogger::WriteLastRows()
{
    std::unique_lock lock(m_lastRowsLock);
    const std::vector<LastRows> kept = std::exchange(m_lastRows, {});
    lock.unlock();
    for (const LastRows& last : kept) {
        SqlConnection* connection = m_stalls.contains(last.project) ? nullptr : Connect(last.connection);
        if (!connection)
            continue;
        Guarded("SQLThread", [&] { last.due->Write(m_catchUp.HasOutage(last.project)); });
        connection->TakeStalled();
        if (last.due->alarms.empty())
            ForgetKeptAlarms(last.project);
    }
    Disconnect();
}

void SqlLogger::SQLWriteBacklog(CProject& project, const std::stop_token& stop)
{
    const std::optional<int> index = ConnectionOf(project);
    if (!index)
        return;
    SqlConnection& connection = m_connections[*index];
    std::optional<SqlTables> tables;
    // One that is not running may never have been logged.
    bool tablesChecked = project.IsMeasuring() && !project.run.serviceJobs.Has(ServiceJob::StartSqlLogging);
    const auto describe = [&] { tables.emplace(project, connection, !tablesChecked); };
    m_catchUp.SendPending(project, stop, describe, [&](const MeanRow& row) {
        if (!Connect(*index))
            return false;
        if (!std::exchange(tablesChecked, true))
            CheckTables(*tables);
        tables->WriteScanRow(row);
        return connection.IsOpen();
    });
    NoteStall(project, connection);
}
