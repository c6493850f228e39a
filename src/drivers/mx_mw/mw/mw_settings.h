#pragma once

#include "common/shared_value.h"
#include "drivers/mx_mw/setup/mx_equipment.h"
#include "engine/devices/table/device_interface_data.h"

/// The settings of an MW100, and how it is equipped.
struct MWDeviceConfig : DriverData, MXEquipment {
    static constexpr int MostMathChannels = 300;
    /// Of every range of an analog output.
    static constexpr int UsualOutputDecimals = 3;
    /// The second rate can be no slower: 500 ms.
    static constexpr int LeastSecondRate = 7;
    /// How much time a file on the unit's memory card covers; settings store the position.
    static constexpr std::array FileLengths{"30M", "1H", "2H", "3H", "4H", "6H",  "8H",  "12H",
                                            "1D",  "2D", "3D", "5D", "7D", "10D", "14D", "31D"};

    MWDeviceConfig()
    {
        firstRate = 7;   // 500 ms
        secondRate = 10; // 50 ms
    }

    DeviceType unitType = NoDeviceType; ///< As the unit names itself.
    int mathChannels = 0;               ///< Acquired: all or none.
    bool cardBackup = true;             ///< The unit records on its memory card.
    int fileLength = 0;
    QString user;
    QString password;
    // These can change during a measurement.
    SharedValue<bool> keepsRunning = false; ///< The end of a measurement does not stop the unit.
    SharedValue<bool> noKeyLock = false;    ///< Its keys stay free while it is polled.

    // Known from the unit only.
    float firmware = 0;
    QString serialNumber;
    int mathFound = 0;                       ///< Math channels that are switched on.
    std::vector<int> analogOutputDecimals;   ///< Of each entry in `analogOutputs`.
    SharedValue<double> lastCardMessage = 0; ///< When the messages were told that it does not record.

    /// The inputs and then the math channels.
    int ChannelCount() const { return InputChannelCount() + mathChannels; }
    /// "01", "02", ..., "A001": in the order of the scan record.
    QStringList ChannelNames() const;

    /// From the dialog, or from a file that another program has changed.
    void TakeWhileMeasured(const MWDeviceConfig& other);

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
