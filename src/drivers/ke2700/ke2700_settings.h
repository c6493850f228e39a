#pragma once

#include "drivers/cards/card_family.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_types.h"

#include <array>

enum class KEOption : std::uint32_t {
    DisplayOff = 0x1,   ///< During a measurement.
    EmulatingDAQ = 0x2, ///< A newer instrument that emulates this family.
};

/// The settings of a 2700, 2701 or 2750.
struct KE2700SetupInfo : DriverData {
    static constexpr int SlotCount = 5;
    static constexpr int WindowCount = 7;

    explicit KE2700SetupInfo(DeviceType deviceType = DeviceType::KE2700);

    const CardFamily& Family() const;
    QStringList ChannelNames() const;
    /// Some channel or totalizer is in use.
    bool HasInputs() const;
    /// By a field of the instrument's reply to "*OPT?"; 0 for no card or another one.
    int CardTypeOf(QByteArrayView model) const { return Family().TypeOfModel(QByteArray::number(LeadingInt(model))); }

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    DeviceType type;
    std::array<Card, SlotCount> cards;
    /// Of the filters, in percent, in the order of `KE2700FilterFunctions`.
    std::array<float, WindowCount> averagingWindows;
    float triggerDelay = 0;  ///< Seconds for each channel; 0: automatic.
    int temperatureUnit = 0; ///< °C, °F, K.
    Flags<KEOption> options;

    // Not stored: what the last setup of the instrument has shown.
    double scanTime = 5; ///< Seconds.
    bool frontInputs = false;
    bool holdsRelays = false; ///< It may still have the scan list of a measurement.
};

/// The types of the cards that have more than channels.
enum KE2700Card {
    InputOutputCard = 5, ///< 7706: a totalizer, 16 digital and 2 analog outputs.
    DigitalCard = 6,     ///< 7707: 32 digital lines.
    RelayCard = 9,       ///< 7705: 40 relays, and nothing to measure.
};

const CardFamily& KE2700Family(DeviceType type);
/// "SENSE:VOLT:DC" and so on.
const QByteArrayList& KE2700FilterFunctions();
/// The unit of a channel by its function, such as "°C".
QString GetKE2700ChannelUnit(const KE2700SetupInfo& settings, const CardChannel& channel);
