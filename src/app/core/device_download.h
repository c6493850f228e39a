#pragma once

#include <memory>

class CProject;
struct DeviceCommandBlock;

/// Sends `DEV_CMD_DOWNLOAD`, opens the project whose path the driver returns and writes it to the audit trail, so that
/// no driver does either. Null when no project was made. GUI thread.
std::shared_ptr<CProject> RunDeviceDownload(DeviceCommandBlock& block);
