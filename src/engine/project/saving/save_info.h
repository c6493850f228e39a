#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>
#include <QUuid>

#include <cstdint>
#include <optional>

class CProject;

enum class SaveKind : std::int32_t {
    Other = 0,
    ProjectData = 1, ///< Blocks of a running project.
    AuditTrail = 2,
    BatchDatabase = 3,
    ReferenceData = 4, ///< Blocks of a project's reference measurement.
    ProjectAlarms = 5,
    GlobalAlarms = 6,
    SecondCopy = 8, ///< For a project's second saving target; also raw blocks.
    ExportData = 9,
    ThermalImages = 10,
    AlarmBackup = 11,
    DeleteFile = 12, ///< Carries no data.
    /// For thermal images: the path is a folder, and the data are the names of data files, joined by slashes.
    DeleteImages = 13,
};

enum class SaveFlag : std::uint32_t {
    Rewrite = 0x1,       ///< Replace the file instead of appending to it.
    Indexed = 0x2,       ///< `indexData` goes to the data file's index.
    Replaceable = 0x4,   ///< Dropped when a later request of this kind for the same file is replaceable too.
    Mergeable = 0x8,     ///< May be joined to a queued request with the same path, flags and project.
    BeginsImages = 0x10, ///< Kept until it is written: the images that follow could not be read without it.
};
using SaveFlags = Flags<SaveFlag>;

/// How the index entries of a request are laid out: the block's header, one byte, the block's position (8 bytes) and a
/// CRC-16. Positions are handed in counted from the start of the request's data.
struct IndexLayout {
    int blockHeaderLength = 0;
    std::int64_t dataOffset = 0; ///< Where the blocks start in the data file; stored positions count from there.
};

/// One write that its sender does not wait for.
struct SaveInfo {
    static constexpr std::uint32_t DefaultPendingLimit = 60;

    SaveKind kind = SaveKind::Other;
    QString path = {};
    QByteArray data = {};
    QByteArray fileHead = {}; ///< Goes before the data that begin a file.
    SaveFlags flags = {};
    CProject* project = nullptr; ///< An open project, or null. The request is dropped when the project is closed.
    QUuid copyOf = {}; ///< The project of whose data or images this is the second copy. A deletion: whose file.
    QByteArray indexData = {};
    IndexLayout indexLayout = {};
    /// Project data: how many scans may pile up before a write error is acted on. Others: how many attempts may fail.
    std::uint32_t pendingLimit = DefaultPendingLimit;
    /// A deletion: a file with a later scan has been recorded into since, and stays.
    std::optional<TimeValue> lastScan = {};
    /// A deletion: so has one that is longer than this, unless it is 0, whatever the clock was that it was recorded by.
    std::int64_t lastSize = 0;
};
