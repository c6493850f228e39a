#pragma once

// Lists of OPC UA channels as the user fills them and exchanges them with other tools. Any thread.

#include "drivers/opc_ua/opc_ua_settings.h"

/// "name;tag;type;namespace".
QByteArray FormatChannelLine(const OPCUAChannelInfo& channel);
/// A line with one field is a tag alone, whose name is its number among such lines.
OPCUAChannels ParseChannelLines(QByteArrayView text);

/// Those of `added` whose tags are new, with the numbers that follow the highest one among the names as their names.
OPCUAChannels NameNewChannels(const OPCUAChannels& present, const OPCUAChannels& added);
