#pragma once

// The importers of the files that only their makers' libraries can read; api/ says what these must offer. Otherwise
// they are like those of device_formats.h.

#include "features/import/shared/import_job.h"

/// DX1000 and DX2000.
ImportResult ImportDXAFile(const QString& source, const QString& target, ImportOptions options);
ImportResult ImportDXP(const QString& source, const QString& target, ImportOptions options);
ImportResult ImportFX1000File(const QString& source, const QString& target, ImportOptions options);
/// GX, GP and GM.
ImportResult ImportGXFile(const QString& source, const QString& target, ImportOptions options);
/// MX100 and MW100. Several FIFOs make a project each, named for its interval; the first is returned.
ImportResult ImportMXFile(const QString& source, const QString& target, ImportOptions options);
