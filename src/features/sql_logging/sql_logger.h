#pragma once

#include "engine/project/logging/catch_up.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/settings/program/settings.h"
#include "features/sql_logging/sql_connection.h"

/// The work of the SQL logging's thread.
class SqlLogger {
public:
    explicit SqlLogger(OpenDatabase open = OpenOdbcDatabase) : m_open(std::move(open)) {}

    /// Writes what the projects have due, then a slice of one backlog, and closes the connections.
    void RunPass(const std::stop_token& stop = {});
    /// The next error of the project's connection is reported again. Any thread.
    void ForgetError(const CProject& project);

private:
    struct Stall {
        SqlText statement;
        // On the steady clock.
        double since = 0;
        double triedAt = since;
    };

    bool HasWork(const CProject& project) const;
    /// Null when the database cannot be reached.
    SqlConnection* Connect(int index);
    /// Whether the database still cannot do what it could not do for the project before.
    bool IsStalled(CProject& project, SqlConnection& connection);
    void NoteStall(const CProject& project, SqlConnection& connection);
    void Serve(CProject& project, int index, const std::stop_token& stop);
    void WriteDueRows(CProject& project, SqlConnection& connection, bool afterOutage, const std::stop_token& stop);
    void SQLWriteBacklog(CProject& project, const std::stop_token& stop);

    OpenDatabase m_open;
    std::array<SqlConnection, BaseConfigInfo::LoggingConnectionCount> m_connections;
    std::map<QUuid, Stall> m_stalls; ///< by project
    CatchUp m_catchUp{LoggingService::Sql};
};
