#pragma once

#include "engine/project/model/scan_layout.h"

// The devices that a project polls, and the place of each channel in a block. GUI thread; in a running project only
// while the measurement thread is held off.

class CProject;

/// Derives the table of scan devices from the channels, gives each channel its device index and slot, and then runs
/// `LayoutScanBlock`, `CollectOutputDevices` and `AssignUniqueColors`. A device that stays in the table keeps its
/// identification, serial number and image settings, and its value coding while there is recorded data.
void InitScanDevices(CProject& project);

/// Appends the device, or gives its entry the uses that it lacks. Ignores a negative index.
void AddScanDevice(CProject& project, int deviceIndex, ScanDeviceUse use, bool outputUse);

/// Adds the devices that the project needs besides those of its channels: inputs of combining devices, the external
/// start and stop, outputs, and the wishes of scripts.
void CollectOutputDevices(CProject& project);

/// Cuts the table at the first shadow device and forgets the wishes of scripts.
void RemoveShadowDevices(CProject& project);

/// The device's position in the table, or -1.
int GetScanDeviceSlot(const CProject& project, int deviceIndex);

/// Computes `project.layout` and returns the record length. Without `writeOffsets` only that length and the size of
/// the time field are computed, and no channel changes.
int LayoutScanBlock(CProject& project, bool writeOffsets = true);

/// Whether blocks that the one has recorded can be read with the other's layout. Fixed blocks do not say what they
/// hold; those of changed values count their channels, and may lack the last ones.
bool CanReadBlocksOf(const CProject& recorder, const CProject& reader);
