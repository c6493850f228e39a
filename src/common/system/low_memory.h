#pragma once

/// Keeps some memory back. When an allocation fails, that is given up, so that the program can go on and say so; only
/// the next one that fails is an error.
void KeepMemoryReserve();

/// Whether the reserve has been used since the last call.
bool TakeLowMemoryReport();
