#include "features/sql_logging/sql_database.h"

#include <array>

#include <sql.h>
#include <sqlext.h>

namespace {

constexpr int LongestMessage = 2000;
constexpr std::uintptr_t LoginSeconds = 10;
constexpr std::uintptr_t StatementSeconds = 60;

static_assert(sizeof(SQLWCHAR) == sizeof(QChar));

/// ODBC takes its inputs through pointers that are not const.
SQLWCHAR* Wide(const QString& text)
{
    return const_cast<SQLWCHAR*>(reinterpret_cast<const SQLWCHAR*>(text.utf16()));
}

QString FromWide(const SQLWCHAR* text)
{
    return QString(reinterpret_cast<const QChar*>(text));
}

SQLPOINTER Attribute(std::uintptr_t value)
{
    return reinterpret_cast<SQLPOINTER>(value);
}

class OdbcHandle {
public:
    OdbcHandle(SQLSMALLINT type, SQLHANDLE parent) : m_type(type)
    {
        SQLAllocHandle(type, parent, &m_handle);
        if (type == SQL_HANDLE_ENV)
            SQLSetEnvAttr(m_handle, SQL_ATTR_ODBC_VERSION, Attribute(SQL_OV_ODBC3), 0);
    }

    ~OdbcHandle() { SQLFreeHandle(m_type, m_handle); }
    OdbcHandle(const OdbcHandle&) = delete;
    OdbcHandle& operator=(const OdbcHandle&) = delete;

    operator SQLHANDLE() const { return m_handle; }

    QString Error() const
    {
        std::array<SQLWCHAR, SQL_SQLSTATE_SIZE + 1> state{};
        std::array<SQLWCHAR, LongestMessage + 1> message{};
        SQLINTEGER nativeError = 0;
        SQLSMALLINT length = 0;
        SQLGetDiagRecW(m_type, m_handle, 1, state.data(), &nativeError, message.data(), LongestMessage, &length);
        return FromWide(message.data()).simplified();
    }

private:
    SQLSMALLINT m_type;
    SQLHANDLE m_handle = SQL_NULL_HANDLE;
};

/// The driver reads the value and `length` when the statement runs.
void Bind(SQLHANDLE statement, SQLUSMALLINT number, const SqlValue& value, SQLLEN& length)
{
    const auto bind = [&](SQLSMALLINT type, SQLSMALLINT sqlType, SQLULEN size, const void* data) {
        SQLBindParameter(statement, number, SQL_PARAM_INPUT, type, sqlType, size, 0, const_cast<void*>(data), length,
                         &length);
    };
    if (const QString* text = std::get_if<QString>(&value)) {
        length = text->size() * SQLLEN{sizeof(SQLWCHAR)};
        bind(SQL_C_WCHAR, SQL_WVARCHAR, std::max<SQLULEN>(text->size(), 1), Wide(*text));
    } else if (const int* integer = std::get_if<int>(&value)) {
        bind(SQL_C_SLONG, SQL_INTEGER, 0, integer);
    } else {
        bind(SQL_C_DOUBLE, SQL_DOUBLE, 0, &std::get<double>(value));
    }
}

QStringList FetchFirstColumn(SQLHANDLE statement)
{
    QStringList texts;
    SQLSMALLINT columns = 0;
    SQLNumResultCols(statement, &columns);
    while (columns > 0 && SQL_SUCCEEDED(SQLFetch(statement))) {
        std::array<SQLWCHAR, LongestMessage + 1> text{};
        SQLLEN length = 0;
        SQLGetData(statement, 1, SQL_C_WCHAR, text.data(), LongestMessage * sizeof(SQLWCHAR), &length);
        if (text.front() != 0)
            texts += FromWide(text.data());
    }
    return texts;
}

class OdbcDatabase final : public SqlDatabase {
public:
    ~OdbcDatabase() override { SQLDisconnect(m_connection); }

    bool Open(const QString& connectionString, QString& error)
    {
        SQLSetConnectAttrW(m_connection, SQL_ATTR_LOGIN_TIMEOUT, Attribute(LoginSeconds), 0);
        SQLSetConnectAttrW(m_connection, SQL_ATTR_CONNECTION_TIMEOUT, Attribute(StatementSeconds), 0);
        if (SQL_SUCCEEDED(SQLDriverConnectW(m_connection, nullptr, Wide(connectionString), SQL_NTS, nullptr, 0, nullptr,
                                            SQL_DRIVER_NOPROMPT)))
            return true;
        error = m_connection.Error();
        return false;
    }

    SqlResult Run(const SqlText& statement) override
    {
        std::vector<SQLLEN> lengths(statement.values.size());
        const OdbcHandle handle(SQL_HANDLE_STMT, m_connection);
        if (handle == SQL_NULL_HANDLE)
            return {.error = m_connection.Error()};
        SQLSetStmtAttrW(handle, SQL_ATTR_QUERY_TIMEOUT, Attribute(StatementSeconds), 0);
        for (std::size_t index = 0; index < lengths.size(); ++index)
            Bind(handle, static_cast<SQLUSMALLINT>(index + 1), statement.values[index], lengths[index]);
        const SQLRETURN result = SQLExecDirectW(handle, Wide(statement.text), SQL_NTS);
        if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA)
            return {.error = handle.Error()};
        return {.firstColumn = FetchFirstColumn(handle)};
    }

private:
    OdbcHandle m_environment{SQL_HANDLE_ENV, SQL_NULL_HANDLE};
    OdbcHandle m_connection{SQL_HANDLE_DBC, m_environment};
};

} // namespace

std::unique_ptr<SqlDatabase> OpenOdbcDatabase(const QString& connectionString, QString& error)
{
    auto database = std::make_unique<OdbcDatabase>();
    return database->Open(connectionString, error) ? std::move(database) : nullptr;
}
