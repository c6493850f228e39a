#pragma once

#include "common/time/time_value.h"
#include "features/sql_logging/sql_connection.h"

#include <span>

/// A column with, where a row is written, its value.
struct SqlField {
    QString name;
    QString type = {};
    SqlText value = {};
    bool namedByUser = false; ///< the name is quoted, since it may be anything, a reserved word too
    bool updated = true;      ///< otherwise a row that exists keeps its value
};

/// The first is the table's key.
using SqlFields = std::vector<SqlField>;

/// Cuts the text to the column's length.
SqlField TextField(const QString& name, int length, const QString& text);
SqlField IntField(const QString& name, int value);
SqlField FloatField(const QString& name, double value);

/// Everything but letters, digits and '_' becomes '_', and one is put before a leading digit.
QString MakeSqlIdentifier(QString text);

/// Words the statements for one kind of server.
class SqlStatements {
public:
    explicit SqlStatements(SqlDialect dialect) : m_dialect(dialect) {}

    /// As the server keeps a name that comes without quotes, so that users' queries need none: folded, and cut to what
    /// it takes.
    QString StoredName(QString name) const;
    /// Short enough for the names of all three tables, and still another one for each project.
    QString TableBase(const QString& name) const;

    SqlField TimeField(const QString& name, TimeValue time, bool withMilliseconds = false) const;

    /// Gives the names of the table's columns, and none for a table that the current database lacks.
    SqlText ListColumns(const QString& table) const;
    SqlText CreateTable(const QString& table, const SqlFields& fields) const;
    SqlText AddColumns(const QString& table, const SqlFields& fields) const;
    /// Gives nothing for a table without rows. Not for SQL Server.
    SqlText FirstRow(const QString& table) const { return {"SELECT 1 FROM " + Quoted(table) + " LIMIT 1;"}; }
    SqlText ChangeTypes(const QString& table, std::span<const SqlField> fields) const;
    /// Inserts the row, or updates the one with its key.
    SqlText Upsert(const QString& table, const SqlFields& fields) const;

private:
    int LongestName() const;
    QString Cut(QString name, qsizetype length) const;
    QString Quoted(const QString& name) const;
    QString NameOf(const SqlField& field) const { return field.namedByUser ? Quoted(field.name) : field.name; }

    SqlDialect m_dialect;
};
