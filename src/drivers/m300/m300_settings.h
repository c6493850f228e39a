#pragma once

#include "drivers/cards/card_family.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_types.h"

#include <array>

struct M300SetupInfo : DriverData {
    static constexpr int SlotCount = 5;

    explicit M300SetupInfo(DeviceType type = DeviceType::M300);

    QStringList ChannelNames() const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    std::array<Card, SlotCount> cards;
    int temperatureUnit = 0; ///< °C, °F or K.
    float triggerDelay = 0;  ///< Seconds that the instrument gets for each channel beyond the usual.

    // Only kept.
    std::array<float, 7> averagingWindows;
    int options = 0;

    double scanTime = 5; ///< Seconds; as measured when the instrument was set up. Not stored.
};

const CardFamily& M300Family();
/// By the module number in the instrument's reply.
int M300CardTypeFromModel(int module);
