#pragma once

#include <QString>

#include <chrono>
#include <functional>

namespace platform {

class Drive;

/// The drive that the file is on; null for a local disk. Asks none that may hang. Any thread.
Drive* FindDrive(const QString& path);

/// For tests: takes the folder for such a drive, and begins each call to it with that. It counts as silent after
/// `longestSilence`.
void StandInForDrive(const QString& folder, std::function<void()> beforeCall,
                     std::chrono::milliseconds longestSilence = std::chrono::seconds(10));

} // namespace platform
