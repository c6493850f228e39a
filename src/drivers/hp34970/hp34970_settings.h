#pragma once

#include "drivers/cards/card_family.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_types.h"

#include <array>

/// The settings of a 34970A, 34972A, 34980A or DAQ970A. The words of `Card::counter` are reserved ones here.
struct HPDeviceSettings : DriverData {
    static constexpr int SlotCount = 8;
    /// The slots whose cards are detected and give the device its inputs.
    static constexpr int UsedSlots = 3;

    explicit HPDeviceSettings(DeviceType deviceType = DeviceType::Model34970A);

    const CardFamily& Family() const;
    /// "101"; "1001" on a 34980A.
    QString NameOfInput(int number) const;
    QStringList ChannelNames() const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    DeviceType type;
    std::array<Card, SlotCount> cards;
    QStringList additionalCommands; ///< Sent after the channels were set up.

    // Only kept.
    std::array<float, 7> reservedFloats;
    int reservedA = 0;
    float reservedB = 0;
    int reservedC = 0;
};

/// The type of the multifunction cards, with two digital ports and a totalizer. They are no part of the scan list.
inline constexpr int MultifunctionCard = 2;

const CardFamily& HP34970Family(DeviceType type);
