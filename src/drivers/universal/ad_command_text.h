#pragma once

// From the text that a user writes to the bytes on the wire. Any thread.
//
//     [13]     the character with that code
//     [SX4]    the device's station address with four hexadecimal digits; any other letter gives decimal ones
//     #0D0A#   those bytes; "##" is one '#'

#include "drivers/universal/ad_settings.h"

/// With the command's end of line. For HTTP the text is the path, followed for a POST by ';' and the body.
QByteArray ADBuildCommand(const ADCmdInfo& command, const DeviceSettings& device);
/// The value takes the place of "$$$", or with two decimals of "$$$.$$".
QByteArray ADBuildOutputCommand(QString text, float value, const DeviceSettings& device);
/// Only the character codes, for the patterns of tags.
QByteArray ADExpandCharCodes(const QString& pattern);
/// Empty for the end modes that have no characters.
QByteArray ADEndOfLine(const ADCmdInfo& command);
