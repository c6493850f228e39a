#pragma once

#include <QString>

#include <cstdint>
#include <functional>

/// What one run of an example folder came to.
struct RunFigures {
    double cpuShare = 0; ///< of one core
    std::int64_t scans = 0;
    std::int64_t lostScans = 0; ///< missing from the data file, damaged, or without values
    double lateness99 = 0;      ///< seconds within which 99 % of the scans started
    double memoryGrowth = 0;    ///< bytes, since the rings were full
    bool alarmLogged = false;

    QString ToLine() const;
    static RunFigures FromLine(const QString& line);
};

/// Starts the folder's project as the program does, lets it settle, measures for that long and stops it. Once in a
/// process. Throws when the project does not start.
/// `betweenTicks` passes so many milliseconds; without it the main thread sleeps.
RunFigures RunExample(const QString& folder, double seconds, const std::function<void(int)>& betweenTicks = {});
