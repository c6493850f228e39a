#pragma once

#include "drivers/w750/w750_settings.h"

/// What the audit trail tells of edited settings: one line for each group that differs, without any secret.
QStringList DescribeW750Changes(const W750DeviceInfo& before, const W750DeviceInfo& now);
