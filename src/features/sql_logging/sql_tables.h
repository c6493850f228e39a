#pragma once

#include "engine/project/logging/logging_means.h"
#include "engine/project/model/channels/alarm_level.h"
#include "features/sql_logging/sql_statements.h"

struct SQLAlarmInfo;

/// What the tables say of a channel.
struct SqlChannel {
    QString column; ///< empty for one that is not logged
    QString device;
    QString name;
    QString unit;
    QString tag;
    QString comment;
    SqlFields details = {}; ///< its alarm levels and user columns
    std::array<QString, AlarmLevelCount> alarmNames = {};
    std::array<QString, AlarmLevelCount> alarmMessages = {};
};

/// The table name of the settings or else "ZELK_" and the project's name; in lower case, with '_' for blanks and '-'.
QString GetTableName(const CProject& project);

/// The three tables of a project: scans, channels and alarms. It holds a copy of what it needs of the project, so it is
/// made on the GUI thread and then used on any. A statement that the database rejects is reported and passed over.
class SqlTables {
public:
    /// Descriptions cost time. The tables need those of all channels, alarm rows only those of their own channels.
    SqlTables(const CProject& project, SqlConnection& connection, bool withDescriptions,
              std::span<const SQLAlarmInfo> alarms = {});

    /// Creates or extends the tables of scans and channels, and writes a row for each logged channel.
    void UpdateTables();
    void CheckAlarmTable();
    /// A channel without a mean gets 1e31. False when the row has to be written later: the link has dropped, or the
    /// database cannot take it now.
    bool WriteScanRow(const MeanRow& row);
    /// Leaves those records in the list that a dropped link has kept out.
    void WriteAlarmRows(std::vector<SQLAlarmInfo>& records);

private:
    SqlStatements Statements() const { return SqlStatements(m_connection.Dialect()); }
    // The dialect, on which the names depend, is known once the connection is open.
    QString ScanTable() const { return Statements().TableBase(m_baseName); }
    QString ChannelTable() const { return ScanTable() + "_channels"; }
    QString AlarmTable() const { return ScanTable() + "_ALARMS"; }

    /// In PostgreSQL a row of double precision has room for about a thousand channels.
    bool NeedsNarrowMeans() const;
    void WriteWhatHasRoom(const SqlFields& fields);
    void NarrowUnusedTable(const SqlFields& fields);
    bool StallForLackOfARight(const QString& table, const SqlStall& stall);
    void CreateOrExtend(const QString& table, const SqlFields& wanted);
    SqlFields FieldsMissingIn(const QStringList& columns, const SqlFields& wanted) const;
    /// A name that is taken would make the database reject the whole table or row.
    SqlFields WithoutRepeatedNames(SqlFields fields) const;
    bool WriteRow(const QString& table, SqlFields fields);
    SqlFields ChannelFields(const SqlChannel& channel) const;
    SqlFields ScanFields(const MeanRow& row) const;
    SqlFields AlarmFields(const SQLAlarmInfo& record, const SqlChannel& channel, bool withAcknowledgement) const;

    SqlConnection& m_connection;
    QString m_baseName;
    QString m_projectName;
    bool m_withMilliseconds;
    std::vector<SqlChannel> m_channels;
    SqlChannel m_blankChannel; ///< gives the columns
};
