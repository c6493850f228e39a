#pragma once

#include "common/time/calendar.h"
#include "engine/project/dataops/gaps/gap_import.h"

#include <QStringList>

#include <vector>

// Filling gaps from sources that the user names. GUI thread.

/// Stops at the first project that is refused.
void FillGapsFromProjects(CProject& project, const QStringList& files, Flags<GapImportOption> options);
void FillGapsFromDeviceFiles(CProject& project, const QStringList& files, Flags<GapImportOption> options);
/// Asks for a folder of device files and for open projects, and fills each from the files of its own devices.
void MultiGapFilling(Flags<GapImportOption> options);

/// The indexes of the project's devices that keep data in their memory; none unless it is running.
std::vector<int> GapCapableDevices(const CProject& project);
/// The drivers fill the range in the background. False when none takes the request, or it did not reach the service.
bool RequestGapDownload(const CProject& project, const std::vector<int>& devices, TimeRange range);
/// The same for devices of this instance.
bool RequestGapDownload(const std::vector<int>& devices, TimeRange range);
