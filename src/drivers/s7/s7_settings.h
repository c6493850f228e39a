#pragma once

#include "common/former_row.h"
#include "drivers/kit/local_lines.h"
#include "drivers/opc/item_values.h"
#include "drivers/s7/client/s7_client.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/item_texts.h"

enum class S7CpuType : int {
    S7_300,
    S7_400,
    S7_1200,
    S7_1500
};

enum class S7Protocol : int {
    TcpIp,
    NetLink,
    NetLinkPro
};

enum class S7Area : int {
    Inputs,
    Outputs,
    Flags,
    DataBlock
};

enum class S7DataType : int {
    Bit,
    SignedByte,
    Byte,
    Int,
    Word,
    Long,
    DWord,
    Real,
    LongS24, ///< Only the low 24 bits count.
    String,  ///< Its longest length, its length and its characters.
};

/// A variable of the PLC that is read with every scan, or that an output writes.
struct S7ChannelInfo {
    static constexpr int MaxDecimals = 6;

    S7Area area = S7Area::Inputs;
    int dataBlock = 1;
    int address = 0; ///< Of its first byte.
    S7DataType type = S7DataType::Word;
    int bitOrLength = 0; ///< The number of a bit, or the longest length of a string.
    QString unit = {};
    // The value x1 becomes x2, and y1 y2. No scaling while the first two or the last two are equal.
    float x1 = 0;
    float y1 = 0;
    float x2 = 0;
    float y2 = 0;
    int decimals = 2;
    bool trigger = false;         ///< A change runs the device's script.
    bool isDigitalOutput = false; ///< Of an output; it writes 0 or 1, without scaling.
    QString tag = {};
    FormerRow formerRow = {}; ///< While the lists are edited.

    bool IsScaled() const { return x1 != y1 && x2 != y2; }
    bool HasBitOrLength() const { return type == S7DataType::Bit || type == S7DataType::String; }
    /// Nothing for a type or an area that does not exist.
    std::optional<s7::Place> PlaceInPlc() const;

    bool operator==(const S7ChannelInfo&) const = default;
};

/// Of one item; a string takes more.
int S7DataTypeSize(S7DataType type);

using S7Channels = std::vector<S7ChannelInfo>;

/// The settings of one S7 device.
struct S7DeviceInfo : DriverData, DeviceItemTexts {
    S7CpuType cpuType = S7CpuType::S7_300;
    int cpuSlot = 2; ///< Of an S7-300 or S7-400.
    S7Protocol protocol = S7Protocol::TcpIp;
    // Of the adapters, which the program cannot use.
    int mpiAddress = 2;
    int baudRate = 0;
    QString ownAddress;      ///< Of the own network adapter, for an S7-1500; empty for any.
    S7Channels readChannels; ///< In the order of the scan record.
    S7Channels writeChannels;
    QString triggerScript;
    OPCItemValues latest; ///< Of the read channels.

    /// These have neither an identification nor a clock for us.
    bool IsNewFamily() const { return cpuType == S7CpuType::S7_1200 || cpuType == S7CpuType::S7_1500; }

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;

    QString ItemText(int item) const override { return latest.TextOf(item); }
    QStringList ItemTags() const override;
};

/// The channels of a list of symbols: lines of an ignored text, an address such as "MW 10" or "E 0.3", and a symbol,
/// with tabs between them. Leaves out what it does not understand.
S7Channels ParseS7Sequence(QByteArrayView text);
