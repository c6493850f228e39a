#include "features/sql_logging/sql_feature.h"

#include "common/connector.h"
#include "common/system/pass_thread.h"
#include "engine/hooks/data_logging.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "features/sql_logging/sql_logger.h"

namespace {

constexpr std::chrono::seconds PassPause{2};

class SqlFeature final : public SqlLogging {
public:
    bool StartSqlLoggingThread() override
    {
        m_thread.Start();
        return true;
    }

    void StopLogging(const CProject& project) override { m_logger->ForgetError(project); }
    void KeepLastRows(CProject& project) override { m_logger->KeepLastRows(project); }

    void StopSqlLoggingThread() override
    {
        for (const std::shared_ptr<CProject>& project : ProjectsToLog()) {
            KeepBacklog(*project);
            m_logger->KeepLastRows(*project);
        }
        m_thread.Stop();
    }

    std::optional<QString> TestConnection(const QString& connectionString) override
    {
        QString error;
        return OpenOdbcDatabase(connectionString, error) ? std::nullopt : std::optional(error);
    }

private:
    std::shared_ptr<SqlLogger> m_logger = std::make_shared<SqlLogger>();
    PassThread m_thread{"SQLThread", PassPause, std::bind_front(&SqlLogger::RunPass, m_logger),
                        std::bind_front(&SqlLogger::WriteLastRows, m_logger)};
    Connection<SqlLogging> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterSqlLogging()
{
    return std::make_shared<SqlFeature>();
}
