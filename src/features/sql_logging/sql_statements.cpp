#include "features/sql_logging/sql_statements.h"

#include "common/format.h"
#include "common/numbers/crc16.h"

#include <cmath>

namespace {

QString FormatTime(TimeValue time, bool withMilliseconds)
{
    // Times are whole milliseconds, which a double holds only nearly.
    constexpr double MillisecondsPerSecond = 1000, Tolerance = 0.01;
    const TimeFields at = SplitTimeValue(std::floor(time));
    const double milliseconds = std::min((time - std::floor(time)) * MillisecondsPerSecond + Tolerance, 999.0);
    return Format("'%04d-%02d-%02dT%02d:%02d:%02d.%03d'", at.year, at.month, at.day, at.hour, at.minute, at.second,
                  withMilliseconds ? static_cast<int>(milliseconds) : 0);
}

void AppendToList(SqlText& list, const SqlText& item)
{
    if (!list.text.isEmpty())
        list.text += u',';
    list += item;
}

} // namespace

SqlField TextField(const QString& name, int length, const QString& text)
{
    QString cut = text.left(length).remove(QChar::Null);
    if (!cut.isEmpty() && cut.back().isHighSurrogate())
        cut.chop(1);
    return {name, Format("varchar(%d)", length), {"?", {cut}}};
}

SqlField IntField(const QString& name, int value)
{
    return {name, "int", {"?", {value}}};
}

SqlField FloatField(const QString& name, double value)
{
    return {name, "float", {"?", {value}}};
}

QString MakeSqlIdentifier(QString text)
{
    for (QChar& character : text) {
        if (!character.isLetterOrNumber())
            character = u'_';
    }
    return !text.isEmpty() && text.front().isDigit() ? text.prepend(u'_') : text;
}

SqlField SqlStatements::TimeField(const QString& name, TimeValue time, bool withMilliseconds) const
{
    return {name, m_dialect == SqlDialect::PostgreSql ? "timestamp" : "datetime", {FormatTime(time, withMilliseconds)}};
}

SqlText SqlStatements::ListColumns(const QString& table) const
{
    const char* place = m_dialect == SqlDialect::PostgreSql ? "table_schema = current_schema()"
                        : m_dialect == SqlDialect::MariaDb  ? "table_schema = DATABASE()"
                                                            : "table_catalog = DB_NAME()";
    return {Format("select column_name from information_schema.columns where table_name = ? and %s;", place),
            {StoredName(table)}};
}

SqlText SqlStatements::CreateTable(const QString& table, const SqlFields& fields) const
{
    const bool keyComesLast = m_dialect == SqlDialect::MariaDb;
    const SqlField& key = fields.front();
    QString text = Format("CREATE TABLE %s%s (%s %s NOT NULL %s", m_dialect == SqlDialect::SqlServer ? "dbo." : "",
                          Quoted(table), key.name, key.type, keyComesLast ? "" : "PRIMARY KEY");
    for (const SqlField& field : std::span(fields).subspan(1))
        text += Format(",%s %s", NameOf(field), field.type);
    if (keyComesLast)
        text += Format(",PRIMARY KEY (%s)", key.name);
    // Whatever the server's own choice is, names and units may have any letter.
    return {text + (m_dialect == SqlDialect::MariaDb ? ") DEFAULT CHARACTER SET utf8mb4;" : ");")};
}

SqlText SqlStatements::AddColumns(const QString& table, const SqlFields& fields) const
{
    const bool addsOnce = m_dialect == SqlDialect::SqlServer;
    QStringList items;
    for (const SqlField& field : fields)
        items += Format("%s%s %s", addsOnce ? "" : "ADD COLUMN ", NameOf(field), field.type);
    return {Format("ALTER TABLE %s %s%s", Quoted(table), addsOnce ? "ADD " : "", items.join(u','))};
}

SqlText SqlStatements::ChangeTypes(const QString& table, std::span<const SqlField> fields) const
{
    QStringList items;
    for (const SqlField& field : fields)
        items += Format("ALTER COLUMN %s TYPE %s", NameOf(field), field.type);
    return {Format("ALTER TABLE %s %s", Quoted(table), items.join(u','))};
}

SqlText SqlStatements::Upsert(const QString& table, const SqlFields& fields) const
{
    const SqlField& key = fields.front();
    const auto assignment = [this](const SqlField& field) { return SqlText{NameOf(field) + u'='} + field.value; };
    SqlText columns, values, assignments;
    for (const SqlField& field : fields) {
        AppendToList(columns, {NameOf(field)});
        AppendToList(values, field.value);
        if (field.updated && &field != &key)
            AppendToList(assignments, assignment(field));
    }
    if (assignments.text.isEmpty())
        assignments = assignment(key);

    const QString name = Quoted(table);
    const SqlText insert = SqlText{Format("INSERT INTO %s (%s) VALUES (", name, columns.text)} + values + SqlText{")"};
    const SqlText end{";"};
    if (m_dialect == SqlDialect::MariaDb)
        return insert + SqlText{" ON DUPLICATE KEY UPDATE "} + assignments + end;
    if (m_dialect == SqlDialect::PostgreSql)
        return insert + SqlText{Format(" ON CONFLICT (%s) DO UPDATE SET ", StoredName(key.name))} + assignments + end;
    const SqlText where = SqlText{Format(" WHERE %s = ", key.name)} + key.value;
    return SqlText{"IF EXISTS (SELECT * FROM " + name} + where + SqlText{Format(") UPDATE %s SET ", name)} +
           assignments + where + SqlText{" ELSE "} + insert + end;
}

QString SqlStatements::StoredName(QString name) const
{
    for (QChar& character : name) {
        if (m_dialect == SqlDialect::PostgreSql && character >= u'A' && character <= u'Z')
            character = character.toLower();
    }
    return Cut(name, LongestName());
}

QString SqlStatements::TableBase(const QString& name) const
{
    constexpr int LongestSuffix = 9, MarkLength = 5;
    const int room = LongestName() - LongestSuffix;
    return Cut(name, room) == name ? name : Cut(name, room - MarkLength) + Format("_%04x", ComputeCrc16(name.toUtf8()));
}

int SqlStatements::LongestName() const
{
    return m_dialect == SqlDialect::PostgreSql ? 63 : m_dialect == SqlDialect::MariaDb ? 64 : 128;
}

QString SqlStatements::Cut(QString name, qsizetype length) const
{
    // PostgreSQL counts bytes.
    const auto isTooLong = [&] {
        return (m_dialect == SqlDialect::PostgreSql ? name.toUtf8().size() : name.size()) > length;
    };
    while (isTooLong() || (!name.isEmpty() && name.back().isHighSurrogate()))
        name.chop(1);
    return name;
}

QString SqlStatements::Quoted(const QString& name) const
{
    const QString marks = m_dialect == SqlDialect::PostgreSql ? "\"\"" : m_dialect == SqlDialect::MariaDb ? "``" : "[]";
    return marks.front() + StoredName(name).remove(QChar::Null).replace(marks.back(), QString(2, marks.back())) +
           marks.back();
}
