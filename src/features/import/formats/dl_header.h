#pragma once

// The ".hdr" file that describes the traces of a DL oscilloscope's recording.

#include "common/time/time_value.h"
#include "engine/project/import/import_channels.h"

#include <QByteArray>

#include <optional>

struct DlTrace {
    enum class Kind {
        Signed,
        Unsigned,
        Float,
        LogicWord
    };

    ImportChannelInfo channel;
    std::int64_t sampleCount = 0;
    std::int64_t phaseShift = 0; ///< by so many sample times it starts late
    float resolution = 1;
    float offset = 0;
    Kind kind = Kind::Signed;
    int width = 0; ///< bytes, 1 to 4
    bool isLogic = false;
};

struct DlHeader {
    QString model;
    bool bigEndian = true;
    std::vector<DlTrace> traces; ///< at least one
    // Those of the first trace hold for all.
    double interval = 0;
    TimeFields start;
    /// Where a display-memory file says which of its slots are on.
    std::optional<std::int64_t> slotTableOffset;
};

/// All texts come out in capitals. Throws when a key is missing or a value is impossible.
DlHeader ParseDlHeader(const QByteArray& text);
