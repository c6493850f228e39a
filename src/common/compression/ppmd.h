#pragma once

// PPMd variant H with the carry-less range coder. The stream marks its own end. Any thread, several at once.

#include <QByteArray>
#include <QByteArrayView>

#include <cstdint>
#include <functional>
#include <optional>

struct PpmdParameters {
    int order = 4;           ///< 2 to 64
    int memoryMebibytes = 1; ///< 1 to 256
};

struct PpmdStatistics {
    std::int64_t bytesRead = 0;
    std::int64_t bytesWritten = 0;
    std::uint32_t memoryUsed = 0;
};

/// The next block of the input: empty at its end, nothing on a failure.
using PpmdSource = std::function<std::optional<QByteArray>()>;
/// False on a failure.
using PpmdSink = std::function<bool(QByteArrayView block)>;

/// Both give nothing for bad parameters, a lack of memory or a failed read or write; decoding also for a stream that
/// is cut short or impossible. The stream has no checksum, so other damage may go unnoticed.
std::optional<PpmdStatistics> PpmdEncode(const PpmdSource& source, const PpmdSink& sink, PpmdParameters parameters);
std::optional<PpmdStatistics> PpmdDecode(const PpmdSource& source, const PpmdSink& sink, PpmdParameters parameters);
