#pragma once

// Telling the data files of recorders, loggers and controllers apart. Any thread; nothing here touches a file.

#include "engine/devices/table/device_id.h"

#include <QByteArrayView>
#include <QString>

#include <optional>

enum class ImportFormat {
    Unknown,
    ProjectFile, ///< The program's own.
    GX,
    DL,
    DXA, ///< Or else FX1000, whose files have the same extensions.
    DXP,
    MX,
    XL100,
    Yokogawa,
    VR,
    DX,
    CX,
    WagoBinary,
    WagoText,
    W32Com,
    GL,
    MeasurementProtocol,
};

struct ImportFileKind {
    ImportFormat format = ImportFormat::Unknown;
    DeviceType deviceType = NoDeviceType; ///< Where the file's signature tells it.

    bool operator==(const ImportFileKind&) const = default;
};

inline constexpr int ImportHeaderSize = 2000;

/// By an extension anywhere in the path.
std::optional<ImportFormat> RecogniseImportPath(const QString& path);
/// By the first bytes. With electronic records, text files of controllers do not count: anybody could have edited them.
ImportFileKind RecogniseImportHeader(QByteArrayView header, bool electronicRecords);
