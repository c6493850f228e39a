#pragma once

// The importers that read a file's bytes themselves. Each returns the new project, or null when it fails or the user
// cancels. With `IMPORT_HEADER_ONLY` the project has its device, channels and times, and no file is touched. Any
// thread, as for `ImportDataFile`.

#include "engine/devices/table/device_id.h"
#include "features/import/shared/import_job.h"

/// DX100, DX200, MV100, MV200 and FX100.
ImportResult ImportDX(const QString& source, const QString& target, ImportOptions options);
ImportResult ImportCX(const QString& source, const QString& target, ImportOptions options);
/// A ".WVF" or ".RTM" file with its ".hdr".
ImportResult ImportDL(const QString& source, const QString& target, ImportOptions options);
ImportResult ImportGL(const QString& source, const QString& target, ImportOptions options);
/// With its ".inf", if there is one.
ImportResult ImportVRFile(const QString& source, const QString& target, ImportOptions options);
ImportResult ImportW32Com(const QString& source, const QString& target, ImportOptions options);
ImportResult ImportXL100File(const QString& source, const QString& target, ImportOptions options);
/// The HR, LR, UR, DR, DC and OR recorders.
ImportResult ImportYokogawaFile(DeviceType type, const QString& source, const QString& target, ImportOptions options);

enum class WagoForm {
    Binary,
    Text
};
ImportResult ImportWagoFile(const QString& source, const QString& target, ImportOptions options, WagoForm form);
