#pragma once

// The MX100 that the stand-ins of its maker's libraries pretend to talk to. They share it with the test.

#include "drivers/mx_mw/mx/mx_library.h"

#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

struct SimulatedMX {
    static constexpr std::uint32_t Universal10 = 0xF0001C10;
    static constexpr std::uint32_t Universal4 = 0xF0000010;
    static constexpr std::uint32_t Relays = 0x00402010;
    static constexpr std::uint32_t AnalogOutputs = 0x0080C010;

    std::recursive_mutex mutex;
    std::function<double()> utcNow; ///< Seconds since 1970.

    // What the test does to it.
    std::atomic<bool> isReachable = true;
    std::atomic<bool> isSilent = false; ///< Calls wait until it is no more.
    std::atomic<bool> talksNonsense = false;
    int openResult = 0;
    bool refusesConfig = false;
    bool refusesOutputs = false;
    double clockError = 0;
    std::int64_t fifoCapacity = 1000;
    std::function<void(std::int64_t scans)> onRequest = [](std::int64_t) {};

    // How it stands.
    ZelkMxConfig config{};
    int backup = -1;
    int card = 3;
    bool fifoRuns = false;
    double fifoStart = 0;
    std::array<bool, ZELK_MX_CHANNELS> relays{};
    std::array<int, ZELK_MX_CHANNELS> analogValues{};
    std::string reply = "E0\r\n";
    std::vector<ZelkMxFoundUnit> network;

    // What it was asked for.
    int connections = 0;
    int configsSent = 0;
    int clocksSet = 0;
    int formats = 0;
    std::vector<int> initSteps;
    std::vector<std::string> lines;

    /// Of the FIFO, by the modules that it serves.
    double Interval(int fifo) const
    {
        constexpr double MillisecondsPerSecond = 1000;
        for (const ZelkMxModule& module : config.modules) {
            if (module.interval > 0 && module.fifo == fifo)
                return module.interval / MillisecondsPerSecond;
        }
        return 0;
    }
    std::int64_t LastScan(int fifo) const
    {
        constexpr double RoundingError = 1e-6;
        return fifoRuns
                   ? static_cast<std::int64_t>(std::floor((utcNow() - fifoStart) / Interval(fifo) + RoundingError)) - 1
                   : -1;
    }
    /// What a channel measures: its number, and the scan's in the decimals.
    static double ValueOf(int channel, std::int64_t scan)
    {
        constexpr int Cycle = 10000;
        return channel + static_cast<double>(scan % Cycle) / Cycle;
    }
};

/// Exported by the stand-in.
using TheSimulatedMXFunction = SimulatedMX*();
