#pragma once

// Lists of MQTT channels as the user edits them and exchanges them with other tools. Any thread.

#include "drivers/mqtt/mqtt_settings.h"

/// One line for each channel: "name;topic;item;x1;y1;x2;y2;unit;timeout".
QByteArray FormatChannelListFile(const MQTTChannels& channels);
/// Up to the first line with fewer than eight fields. A line without a time-out keeps that of the line before.
MQTTChannels ParseChannelListFile(QByteArrayView text);
