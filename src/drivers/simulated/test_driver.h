#pragma once

#include "drivers/kit/driver.h"

#include <atomic>
#include <random>

/// The device type TESTDRV: curves, a saw-tooth, a random walk and noise, each times the device's specifier, and eight
/// digital inputs that follow the clock. It lets projects and alarms run without instruments.
class TestDriver final : public Driver {
public:
    TestDriver();

private:
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalInputs(const DriverCall& call) override;
    DriverAnswer ReadDigitalInputs(const DriverCall& call) override;

    double Simulate(int channel, double seconds);
    float NextSawTooth();
    /// 0 to 32767.
    int Random();

    static constexpr int ShortestSawPeriod = 100;

    /// Of the last preparation of any of its devices.
    std::atomic<double> m_startTime = 0;

    // Shared by all its devices. Measurement thread.
    int m_sawPeriod = ShortestSawPeriod;
    double m_sawAccumulator = 0;
    float m_previousSawValue = 0;
    double m_walkValue = 0;
    std::minstd_rand m_random;
};
