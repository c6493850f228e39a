#pragma once

/// Whether the batch database that is open is the one of the loaded session. GUI thread.
bool IsSessionDatabaseOpen();
