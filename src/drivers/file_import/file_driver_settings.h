#pragma once

#include "common/flags.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/project/import/ascii_import_settings.h"

#include <vector>

class LocalLinesReader;
class LocalLinesWriter;

enum class FDSearchFlag : std::uint32_t {
    Subfolders = 0x1
};

/// A folder into which files are dropped.
struct FDSearchInfo {
    QString path = {};
    Flags<FDSearchFlag> flags = {};
    QString mask = QStringLiteral("*.*");

    bool operator==(const FDSearchInfo&) const = default;
};

/// A recorder or program whose files supply some of the device's channels.
struct FDSourceInfo {
    static constexpr int MaxChannels = 0xFFFF;

    QString identifier = {}; ///< The device id in a binary file; any part of the path of a text file.
    int channels = 0;

    bool operator==(const FDSourceInfo&) const = default;
};

enum class FDFileType : int {
    Binary,
    Ascii
};

enum class FDAfterImport : int {
    Remove,
    Move
};

struct FileDriverSettings : DriverData {
    std::vector<FDSearchInfo> searchPaths;
    FDFileType fileType = FDFileType::Binary;
    AsciiImportSettings asciiImport;
    FDAfterImport afterImport = FDAfterImport::Remove;
    QString moveDirectory;
    std::vector<FDSourceInfo> sources; ///< In the order of their channels.

    int ChannelCount() const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
