#pragma once

// Outputs are known by name. Before a name goes, or is to stand for another output, the one that it stands for is
// switched off, as nobody could do so later. GUI thread.

#include <QStringList>

QStringList DigitalOutputsOf(int deviceIndex);
/// False when the device does not answer and the user would rather leave everything as it is.
bool SwitchOutputsOff(int deviceIndex, const QStringList& outputs);
