#include "features/sql_logging/sql_feature.h"

#include "common/connector.h"
#include "engine/hooks/data_logging.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "engine/project/logging/logging_threads.h"
#include "features/sql_logging/sql_logger.h"

namespace {

class SqlFeature final : public SqlLogging {
public:
    SqlFeature()
    {
        for (int connection = 0; connection < BaseConfigInfo::LoggingConnectionCount; ++connection) {
            const auto& logger = m_loggers.emplace_back(std::make_shared<SqlLogger>(OpenOdbcDatabase, connection));
            m_threads.Add("SQLThread", std::bind_front(&SqlLogger::RunPass, logger),
                          std::bind_front(&SqlLogger::WriteLastRows, logger));
        }
    }

    bool StartSqlLoggingThread() override
    {
        m_threads.Start();
        return true;
    }

    void StopLogging(const CProject& project) override
    {
        for (const auto& logger : m_loggers)
            logger->ForgetError(project);
    }

    void KeepLastRows(CProject& project) override
    {
        for (const auto& logger : m_loggers)
            logger->KeepLastRows(project);
    }

    void StopSqlLoggingThread() override
    {
        for (const std::shared_ptr<CProject>& project : ProjectsToLog()) {
            KeepBacklog(*project);
            KeepLastRows(*project);
        }
        m_threads.Stop();
    }

    std::optional<QString> TestConnection(const QString& connectionString) override
    {
        QString error;
        return OpenOdbcDatabase(connectionString, error) ? std::nullopt : std::optional(error);
    }

private:
    std::vector<std::shared_ptr<SqlLogger>> m_loggers; ///< by connection
    LoggingThreads m_threads;
    Connection<SqlLogging> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterSqlLogging()
{
    return std::make_shared<SqlFeature>();
}
