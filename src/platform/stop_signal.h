#pragma once

#include <chrono>

namespace platform {

/// From now on SIGTERM, SIGINT and SIGHUP only leave a mark, and a file that outgrows its limit is a failed write.
/// `onStop` is called in the signal handler.
void CatchStopSignals(void (*onStop)() = nullptr);
/// Any thread.
bool IsStopRequested();
/// Stops the process as SIGTERM does, but it ends with a failure, so that systemd starts a service again. Any thread.
void StopInFailure();
bool StopsInFailure();
/// Has the system wait for half a minute from now until it kills a service that is to end. Any thread.
void AskForStopTime();

bool IsProcessAlive(int processId);
/// Lets the process write its crash report, if it still can, and then kills it.
void EndHangingProcess(int processId, std::chrono::seconds reportTime);

} // namespace platform
