#pragma once

#include <QByteArray>

#include <cstdint>
#include <span>

// What a fast project hands to the save thread at once is megabytes. The system takes longer to give new memory than it
// takes to fill it, so that the next scans would be late: that of earlier copies is used again, once they are written.

/// Readies memory for copies of that size. Any thread, before the measurement.
void PrepareCopyToSave(qsizetype bytes);

QByteArray MakeCopyToSave(std::span<const std::uint8_t> bytes);
