#pragma once

// What the recorders with the older command sets have in common: the line in which they tell their status, and the list
// of their channels.

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_TEST_DEVICE` of an instrument that answers ESC S with a line that begins with "ER".
DeviceStatus TestByStatusLine(const DriverCall& call);
/// Sends ESC S to the open device and returns the answer; nothing when it is silent.
std::optional<QByteArray> AskStatusLine(int index);

/// Where a line of the list has its fields, as in "NS001mV    ,2". The first character of a line is 'S' for a skipped
/// channel, whose line may end behind its name, and the second is 'E' in the last line.
struct ChannelLineColumns {
    int length = 13;
    int name = 2;
    int nameLength = 3;
    int unit = 5;
    int decimals = 12;
};

/// The number that an HR2500 has for a channel, counted from 0: 1 to 60, 101 to 160 and so on.
int GroupedChannelNumber(int channel);

/// Without the blanks behind it. The recorders have several signs for a degree, and their own for "micro".
QString RecorderUnitOf(QByteArrayView text);
/// Nothing for a line of another form.
std::optional<DeviceChannelInfo> ParseChannelLine(QByteArrayView line, const ChannelLineColumns& columns);
/// Fills the table from the list that the open device is about to send. `DEV_STATUS_EXCEPTION`, after a message unless
/// the block is quiet, when the device has more channels than the table.
DeviceStatus ReadChannelList(const DriverCall& call, const ChannelLineColumns& columns,
                             std::vector<DeviceChannelInfo>& table);

/// Fills the table from the answer to a newer recorder's request, whose lines are like "S 001mV    ,2". The names are
/// the three characters in front of the unit. Tells the user of a list that does not fit, unless the block is quiet.
DeviceStatus ReadChannelTable(const DriverCall& call, const QByteArray& request, std::vector<DeviceChannelInfo>& table);
