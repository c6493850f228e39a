#pragma once

#include "drivers/kit/local_lines.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/settings/startup/startup_settings.h"

#include <array>

/// The driver's own settings of one device.
struct UR10000Settings : DriverData {
    static constexpr int MostMathChannels = 24;
    /// How many a recorder with the option has.
    static int MathChannelsFor(int channels);

    int channelCount = 1;
    int mathChannelCount = 0;
    QString userName = "admin";
    QString password = Startup()->recorderPassword;
    /// One number for each math channel, and one more. They are only kept.
    std::array<int, MostMathChannels> mathList = {};
    int listExtra = 0;

    /// What the last test has shown of the login.
    SharedValue<bool> administrator = false;

    int ChannelCount() const { return channelCount + mathChannelCount; }
    /// By which projects and the recorder know the channels.
    QStringList ChannelNames() const;

    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};
