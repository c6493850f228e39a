#pragma once

#include "engine/devices/commands/device_command.h"
#include "engine/devices/io_lists/io_records.h"
#include "engine/devices/table/device_id.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <memory>
#include <vector>

class CProject;
struct DeviceUpdateInfo;
struct RecordedDataState;

/// One copy to make of a device.
struct DeviceCopyInfo {
    int number = 0;
    QString text;
};

/// The layout and value range of a device's channels, seen as an image.
struct ChannelRange {
    int width = 0;
    int height = 0;
    int bytesPerValue = 0;
    int valueEncoding = 0;
    int lowerLimit = 0;
    int upperLimit = 0;
};

/// One request to a driver or to the recorded data, with its answer. It lives on its sender's stack and allocates
/// nothing by itself. `DeviceCommand` says which fields each command uses.
struct DeviceCommandBlock {
    DeviceCommandBlock() = default;
    explicit DeviceCommandBlock(DeviceCommand command, int device = 0) : code(command), deviceIndex(device) {}

    DeviceCommand code = DEV_CMD_NONE;
    int deviceIndex = 0; ///< Negative: the command goes to the driver of `deviceType`.
    DeviceType deviceType = NoDeviceType;
    CProject* project = nullptr; ///< Set by `ProcessDeviceCommand`.

    DeviceStatus status = DEV_STATUS_CONTINUE;
    bool handled = false; ///< A driver served the command. Otherwise the sender does the default work.

    int parameter = 0;
    int secondParameter = 0;
    double value = 0;
    double time = 0;
    double rangeStart = 0;
    double rangeEnd = 0;
    bool quiet = false;    ///< The driver shows no report, question or progress.
    bool setClock = false; ///< The program option to set device clocks at the start of a measurement.
    bool logChanges = false;
    bool wasAway = false; ///< The device could not be reached, so that only the last state of each output counts.

    QString text;
    QStringList texts;
    QString fileName;
    QByteArray bytes;

    DigitalOutputGroup outputs;
    std::vector<DeviceCopyInfo> deviceCopies;
    ChannelRange* channelRange = nullptr;
    std::vector<DeviceUpdateInfo>* deviceUpdates = nullptr;
    int recorder = 0; ///< The camera driver's handle of a thermal recording.

    /// Files, positions, buffers and the private math state of the recorded-data commands, from the open to the close.
    /// Defined by the project layer, which serves those commands.
    std::shared_ptr<RecordedDataState> recorded;
};
