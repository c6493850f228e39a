#include "batch/session_database.h"

#include "batch/batch_files.h"
#include "batch/batch_session.h"
#include "common/connector.h"

bool IsSessionDatabaseOpen()
{
    const BatchSession& session = Connected<BatchSession>();
    const QString open = Connected<BatchFiles>().OpenDatabaseFile();
    return session.IsLoaded() && !open.isEmpty() && open.compare(session.DatabaseFile(), Qt::CaseInsensitive) == 0;
}
