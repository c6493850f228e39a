#pragma once

#include "drivers/cards/card_family.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_types.h"

#include <array>

/// The coefficients of a resistance thermometer that the user defines.
struct KE3700UserRtdInfo {
    double alpha = 0.00385055;
    double beta = 0.11;
    double delta = 1.5;
    double zero = 100; ///< Ohm at 0 °C.
};

struct KE3700SetupInfo : DriverData {
    static constexpr int SlotCount = 6;
    static constexpr int UserRtdCount = 10;

    explicit KE3700SetupInfo(DeviceType type = DeviceType::KE3706);

    QStringList ChannelNames() const;
    /// The user's set behind the sensor type of a resistance thermometer; null for a standard type.
    const KE3700UserRtdInfo* UserRtdOf(const CardChannel& channel) const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    std::array<Card, SlotCount> cards;
    std::array<KE3700UserRtdInfo, UserRtdCount> userRtds;
    int temperatureUnit = 0; ///< °C, °F or K.
    float extraTime = 0;     ///< Seconds that the instrument gets beyond those it was seen to need.
    int spare = 0;           ///< Only kept.

    // Not stored: what the last setup of the instrument has led to.
    double scanTime = 5; ///< Seconds.
    /// The inputs that it scans, since its readings do not name them. Empty after a setup that failed.
    QStringList scannedInputs;
};

const CardFamily& KE3706Family();
