#include "engine/hooks/session_database.h"

#include "common/connector.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/batch_session.h"

bool IsSessionDatabaseOpen()
{
    const BatchSession& session = Connected<BatchSession>();
    const QString open = Connected<BatchFiles>().OpenDatabaseFile();
    return session.IsLoaded() && !open.isEmpty() && open.compare(session.DatabaseFile(), Qt::CaseInsensitive) == 0;
}
