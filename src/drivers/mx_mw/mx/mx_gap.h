#pragma once

#include "drivers/mx_mw/mx/mx_fifo.h"
#include "engine/project/model/channels/channel_value.h"

#include <array>
#include <optional>
#include <span>
#include <stop_token>

/// The scans that an MX100 has kept while the program could not reach it. In a job.
class MXGap {
public:
    /// Asks where the gap ends in each FIFO: at the same moment, though reading them takes a while.
    MXGap(MXUnit& unit, std::span<MXFifo> fifos);

    /// Reads what the FIFO holds behind the scan delivered last, and counts it as delivered. False when that could not
    /// be done to the end.
    bool Fetch(MXUnit& unit, MXFifo& fifo, const std::stop_token& stop);
    /// Hands all to the running projects, as scans of the fastest FIFO. The others' values stand up to their next.
    bool Deliver(int deviceIndex) const;

private:
    struct Part {
        double interval = 0;
        std::vector<int> channels;
        std::int64_t first = 0;             ///< The number of the first scan.
        std::int64_t newest = 0;            ///< That of the newest when the gap ended.
        std::vector<ScanChannelInfo> cells; ///< Scan by scan.

        std::int64_t ScanCount() const { return std::ssize(cells) / std::max<std::int64_t>(std::ssize(channels), 1); }
        double OldestAge() const { return static_cast<double>(newest - first) * interval; }
        double LatestAge() const { return OldestAge() - static_cast<double>(ScanCount() - 1) * interval; }
        /// Empty when it has none from that many seconds before the end.
        std::span<const ScanChannelInfo> ScanAt(double age) const;
    };

    const std::int64_t m_end; ///< In milliseconds of UTC, as summer time may have ended meanwhile.
    std::array<std::optional<std::int64_t>, ZELK_MX_FIFOS> m_newest; ///< By the FIFO's index.
    std::vector<Part> m_parts;
};
