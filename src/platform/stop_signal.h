#pragma once

namespace platform {

/// From now on SIGTERM, SIGINT and SIGHUP only leave a mark, and a file that outgrows its limit is a failed write.
/// `onStop` is called in the signal handler.
void CatchStopSignals(void (*onStop)() = nullptr);
/// Any thread.
bool IsStopRequested();

bool IsProcessAlive(int processId);

} // namespace platform
