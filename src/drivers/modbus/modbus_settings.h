#pragma once

#include "common/former_row.h"
#include "engine/devices/table/device_interface_data.h"

#include <QString>

#include <vector>

class LocalLinesReader;
class LocalLinesWriter;

enum class ModbusFormat : int {
    INT,
    FLOAT,
    INT32,
    INT32S24,
    MOD10_3,
    MOD10_4
};

enum class ModbusOutputKind : int {
    Analog,
    Digital, ///< 0 or 1 in a holding register
    Coil,
};

/// One entry of the read list or of the write list.
struct ModbusChannelInfo {
    static constexpr int MaxUnitLength = 11;
    /// The raw range that `minimum` and `maximum` stand for.
    static constexpr double RawSpan = 65535;

    int address = 30001; ///< read list: a reference such as 40001; write list: a number counted from 1
    ModbusFormat format = ModbusFormat::INT;
    bool isSigned = false;
    QString tag = {};

    // Read list
    QString unit = {};
    float minimum = 0;
    float maximum = RawSpan;
    float divisor = 1;

    // Write list
    ModbusOutputKind outputKind = ModbusOutputKind::Analog;
    QString preset = {}; ///< written when a measurement starts

    FormerRow formerRow = {}; ///< while the lists are edited

    /// Registers and coils of a write list.
    static constexpr int HighestOutputAddress = 65536;

    int RegisterCount() const;
    /// Frames have no room for other addresses, and would write to another register. Write list.
    bool CanBeWritten() const
    {
        const int last = address + (outputKind == ModbusOutputKind::Coil ? 1 : RegisterCount()) - 1;
        return address >= 1 && last <= HighestOutputAddress;
    }
    /// With this range the channel shows the number that the device has.
    bool HasRawRange() const;
    void SetRawRange();
    bool operator==(const ModbusChannelInfo&) const = default;
};

/// Both ranges count from 2 to 8 registers.
enum class ModbusSerialFormat : int {
    None = 0,
    Int32 = 1,
    Int32Swapped = 2,
    FirstHex = 3,
    FirstText = 10,
    Last = 16,
};

struct ModbusSettings : DriverData {
    std::vector<ModbusChannelInfo> readList; ///< in channel order
    std::vector<ModbusChannelInfo> writeList;
    int waitMilliseconds = 0; ///< between two requests of a scan, and before a retry
    bool swapWords = true;    ///< the first register is the high word of a 32-bit value
    bool signedByDefault = false;
    bool rtu = false;
    int reserved = 0;
    bool useFifo = false;
    float samplePeriod = 0.1f;
    /// "coil,state;..." with the state 0, 1, or 2 for on, and again after every reconnection.
    QString coilsAtStart;
    QString coilsAtStop;
    ModbusSerialFormat serialFormat = ModbusSerialFormat::None;
    int serialRegister = 30001;
    /// The read list of a dialog that tests the device before it is stored.
    std::vector<ModbusChannelInfo> editedReadList;

    /// How the device is asked.
    void TakeTestOptions(const ModbusSettings& other);
    /// All that the user may change during a measurement, which is reading the rest.
    void TakeWhileMeasured(const ModbusSettings& other);
    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
