#pragma once

#include "engine/project/model/channels/formula_references.h"
#include "engine/project/model/settings/screen_design.h"

// What the items of a process screen refer to.

/// Whether the item shows its `channel`. Others carry a number there too, which means nothing.
bool ShowsChannel(const SWItemInfo& item);
/// Whether the item is a text that follows the register which its `text` numbers.
bool ShowsRegister(const SWItemInfo& item);
/// The number in a register's name, from 1; 0 when it has none.
int RegisterNumberOf(const QString& name);

/// The outputs that buttons and sliders write.
QStringList DigitalOutputNames(const ScreenDesign& design);
/// Those that buttons switch on for a while.
QStringList PulsedOutputNames(const ScreenDesign& design);
QStringList AnalogOutputNames(const ScreenDesign& design);
/// The 1-based numbers of the math registers that the items show or set.
std::vector<int> UsedRegisters(const ScreenDesign& design);

/// An item that shows a removed channel, whose new number is 0, is deleted.
void ShiftScreenItemChannels(ScreenDesign& design, const ChannelRenumbering& renumber);
void RemoveItemsWithoutChannel(ScreenDesign& design, int channelCount);
