#pragma once

/// As LogCaughtException, but once a minute for each operation: for what may fail with every value of every scan, whose
/// lines would fill the disk. Only inside a catch block.
void LogRepeatedException(const char* operation) noexcept;
