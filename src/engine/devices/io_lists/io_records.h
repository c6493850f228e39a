#pragma once

// The entries of the program-wide input and output lists, and the output jobs that drivers make of them.

#include "common/numbers/bit_buffer.h"
#include "common/numbers/value_status.h"
#include "engine/devices/table/device_id.h"

#include <QString>

#include <cstdint>
#include <vector>

/// What the entries of the three lists have in common.
struct DeviceIoPoint {
    QString name; ///< The key of every lookup, such as "MODBUS - 1: DO3".
    DeviceType type = NoDeviceType;
    int specifier = 0;
    int deviceIndex = 0;
};

struct DigitalInputInfo : DeviceIoPoint {
    int value = 0;       ///< As last read.
    int inputNumber = 0; ///< Within the device, from 0; also the place of its value in the device's scan record.
    int listIndex = 0;
};

struct DigitalOutputInfo : DeviceIoPoint {
    bool present = false; ///< False: no longer offered, and listed only so that the others keep their places.
    int outputNumber = 0; ///< Within the device, from 0.
    int outputKind = 0;   ///< The driver's own.
    int listIndex = 0;
    QString label;
    QString comment;
};

/// The value of an analog output that was never set.
inline constexpr float NoOutputValue = 3.4028235e37f;

struct AnalogOutputInfo : DeviceIoPoint {
    int outputNumber = 0;   ///< Within the device, from 0.
    int outputKind = 0;     ///< The driver's own.
    bool takesText = false; ///< `text` is written in place of `value`.

    float value = NoOutputValue; ///< To write.
    ValueStatus status = {};     ///< Of `value`.
    std::int32_t rawValue = 0;   ///< The integer that scripts and plug-ins give beside the value.
    QString text;
    bool textOnce = false; ///< An empty text is written after it.

    bool pending = false;  ///< A write is due. Cleared by the driver when it takes the value.
    bool sent = false;     ///< The driver has written the value.
    bool isRepeat = false; ///< The write before it has ended the connection without an answer.
    float lastSentValue = NoOutputValue;
    double lastWriteTime = 0;
};

/// The digital outputs of one device: output n of the group is entry `first + n` of the digital output list.
struct DigitalOutputGroup {
    int first = 0;
    int count = 0;
    BitBuffer states;
    BitBuffer setMask; ///< The outputs to switch.
};

struct AnalogOutputItem {
    int listIndex = 0;
    int outputNumber = 0;
    int outputKind = 0;
    float value = 0;
    ValueStatus status = {};
    QString text;
};

/// A job in a device's output queue.
struct DeviceOutputInfo {
    enum class Kind {
        Digital,
        Analog
    };

    Kind kind = Kind::Digital;
    DigitalOutputGroup digital;
    std::vector<AnalogOutputItem> analog;
    bool isBegun = false; ///< Belongs to the measurement thread.
    int position = 0;     ///< The next output or item to write.
    bool awaitingAnswer = false;
};

/// An analog value that went out and is not confirmed yet.
struct AnalogSentInfo {
    int listIndex = 0;
    float value = 0;
};
