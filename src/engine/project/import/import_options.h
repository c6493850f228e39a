#pragma once

#include "common/flags.h"

/// Each importer honours those that apply to it.
enum class ImportOption : unsigned {
    IMPORT_NO_PROGRESS = 0x01,
    IMPORT_HEADER_ONLY = 0x02,     ///< Channels and header information, but no scans.
    IMPORT_HIDDEN_PROJECT = 0x04,  ///< The project does not become a document. A must on a worker thread.
    IMPORT_QUIET = 0x08,           ///< No message boxes.
    IMPORT_CONTINUATION = 0x10,    ///< The file continues another: its first scan begins no section.
    IMPORT_TO_BLOCK_BUFFER = 0x20, ///< The save manager writes the scans, as changed-value blocks with an index.
    IMPORT_WHOLE_FILE = 0x40,      ///< Fails when a line of values in a text file cannot be read.
    IMPORT_CHOSEN_TARGET = 0x80,   ///< The user has chosen the target, but not what else may be made beside it.
    IMPORT_FOR_GAPS = 0x100,       ///< Of a device that the program measures, for the gaps of its projects.
};
using enum ImportOption;
using ImportOptions = Flags<ImportOption>;
