#pragma once

#include "support/child_process.h"

#include <QTemporaryDir>

#include <memory>

/// A real database server with an empty database, on a free loopback port.
class SqlServer {
public:
    enum Kind {
        PostgreSql,
        MariaDb
    };

    explicit SqlServer(Kind kind);
    ~SqlServer() { Stop(); }

    /// Returns once it answers.
    void Start();
    void Stop();
    /// It keeps its connections and says nothing more, as a computer that has gone; or it goes on.
    void Freeze(bool frozen) const;
    QString ConnectionString() const;
    /// Through the server's own client: a line for each row, with '|' between the fields.
    QStringList Ask(const QString& query) const;

private:
    Kind m_kind;
    int m_port;
    /// Not in the test's folder, which the account that stands in for root cannot enter.
    QTemporaryDir m_folder{"/tmp/zelk-sql-XXXXXX"};
    std::unique_ptr<ChildProcess> m_process;
};
