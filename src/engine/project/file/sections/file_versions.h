#pragma once

/// The versions at which the project file changed. A file's version is a float that is compared with these as a
/// double, so 4.9 lies above `LastWithoutChecksum` and 3.05 does not lie above `LastWithoutFixpointTime`; stored
/// files rely on that.
struct FileVersion {
    static constexpr float Unstated = 1.0f;
    static constexpr double FirstWithChannelOptions = 1.415;
    static constexpr double LastWithoutFormulas = 1.39;
    static constexpr double LastWithoutComments = 1.69;
    static constexpr double LastWithoutDeviceRows = 1.71;
    static constexpr double FirstWithInputNames = 1.825;
    static constexpr double FirstWithTrueColors = 2.99;
    static constexpr double LastWithoutFixpointTime = 3.05;
    static constexpr double AlarmRecords = 3.09; ///< below it two limits, above it seven levels
    static constexpr double LastWithoutChecksum = 4.9;
    static constexpr double FirstWithTextChannels = 5.9;
    static constexpr double ThirtyTwoColumns = 6.25;
    static constexpr double FirstWithSavingTypes = 7.0;
    static constexpr double FirstWithTextSources = 7.0;
    /// By how much a file may be newer than the program.
    static constexpr double Tolerance = 0.01;
};
