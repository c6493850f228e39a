#pragma once

#include "engine/project/logging/catch_up.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/settings/program/settings.h"
#include "features/sql_logging/sql_tables.h"

/// The work of the SQL logging's threads.
class SqlLogger {
public:
    /// For the projects that use this connection; without one, for all.
    explicit SqlLogger(OpenDatabase open = OpenOdbcDatabase, std::optional<int> connection = std::nullopt)
        : m_open(std::move(open)), m_onlyConnection(connection)
    {
    }

    /// Writes what the projects have due, then a slice of one backlog, and closes the connections.
    void RunPass(const std::stop_token& stop = {});
    /// Takes what the project has due, to be written without it. GUI thread.
    void KeepLastRows(CProject& project);
    /// Writes what was kept, and closes the connections.
    void WriteLastRows();
    /// The next error of the project's connection is reported again. Any thread.
    void ForgetError(const CProject& project);

private:
    struct DueRows {
        bool checksTables = false;
        std::optional<MeanRow> row = {};
        std::vector<SQLAlarmInfo> alarms = {};
        std::vector<int> channelIds = {}; ///< that the alarms' channels had then, by position
        SqlTables tables;

        /// Leaves those alarms that did not get through. False when the row did not.
        bool Write(bool afterOutage);
    };

    struct LastRows {
        QUuid project;
        int connection = 0;
        std::unique_ptr<DueRows> due;
    };

    struct Stall {
        SqlStall what;
        // On the steady clock.
        double since = 0;
        double triedAt = since;
    };

    /// Nothing for a project that is not served.
    std::optional<int> ConnectionOf(const CProject& project) const;
    bool HasWork(const CProject& project) const;
    void Disconnect();
    /// Null while the project's configuration is being replaced. GUI thread.
    static std::unique_ptr<DueRows> TakeDueRows(CProject& project, SqlConnection& connection);
    /// Null when the database cannot be reached.
    SqlConnection* Connect(int index);
    /// Whether the database still cannot do what it could not do for the project before.
    bool IsStalled(CProject& project, SqlConnection& connection);
    void NoteStall(const CProject& project, SqlConnection& connection);
    void Serve(CProject& project, int index, const std::stop_token& stop);
    void WriteDueRows(CProject& project, SqlConnection& connection, const std::stop_token& stop);
    void SQLWriteBacklog(CProject& project, const std::stop_token& stop);

    const OpenDatabase m_open;
    const std::optional<int> m_onlyConnection;
    std::array<SqlConnection, BaseConfigInfo::LoggingConnectionCount> m_connections;
    std::map<QUuid, Stall> m_stalls; ///< by project
    CatchUp m_catchUp{LoggingService::Sql};
    std::mutex m_lastRowsLock;
    std::vector<LastRows> m_lastRows;
};
