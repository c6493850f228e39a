#include "drivers/mx_mw/mx/mx_gap.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "platform/clock.h"

#include <cmath>

namespace {

constexpr double MillisecondsInSecond = 1000;

} // namespace

MXGap::MXGap(MXUnit& unit, std::span<MXFifo> fifos) : m_end(platform::Clock().UtcMilliseconds())
{
    for (MXFifo& fifo : fifos) {
        if (fifo.Update(unit))
            m_newest.at(fifo.index) = fifo.last;
    }
}

bool MXGap::Fetch(MXUnit& unit, MXFifo& fifo, const std::stop_token& stop)
{
    constexpr std::int64_t MostScansPerRequest = 1000;
    const std::optional<std::int64_t> newest = m_newest.at(fifo.index);
    if (!newest || !fifo.Update(unit))
        return false;
    // A unit that was switched off has begun to count anew.
    std::int64_t next = fifo.last < fifo.delivered ? fifo.first : std::max(fifo.first, fifo.delivered + 1);
    Part part{fifo.interval, fifo.channels, next, *newest, {}};
    const qsizetype width = std::ssize(part.channels);
    bool complete = true;
    while (complete && next <= fifo.last && !stop.stop_requested()) {
        const std::int64_t end = std::min(fifo.last, next + MostScansPerRequest - 1);
        part.cells.resize((end - part.first + 1) * width, ScanChannelInfo::WithStatus(ValueStatus::NoData));
        complete = fifo.Read(unit, next, end, [&part, width](const ZelkMxValue& value) {
            const auto channel = std::ranges::find(part.channels, value.channel);
            const DeviceScanValue converted = ConvertMXDataValue(value);
            if (channel != part.channels.end())
                part.cells[(value.number - part.first) * width + (channel - part.channels.begin())] =
                    ScanChannelInfo::WithStatus(converted.status, converted.value);
        });
        if (!complete)
            break;
        fifo.delivered = end;
        next = end + 1;
        // The unit has gone on meanwhile.
        complete = fifo.Update(unit);
    }
    if (!part.cells.empty())
        m_parts.push_back(std::move(part));
    return complete;
}

std::span<const ScanChannelInfo> MXGap::Part::ScanAt(double age) const
{
    constexpr double RoundingError = 1e-6;
    const std::int64_t scan = newest - static_cast<std::int64_t>(std::floor(age / interval + RoundingError)) - first;
    if (scan < 0 || scan >= ScanCount())
        return {};
    return std::span(cells).subspan(scan * channels.size(), channels.size());
}

bool MXGap::Deliver(int deviceIndex) const
{
    const auto fastest = std::ranges::min_element(m_parts, {}, &Part::interval);
    if (fastest == m_parts.end())
        return true;
    QStringList names;
    for (const Part& part : m_parts) {
        for (const int channel : part.channels)
            names += Format("%02d", channel);
    }
    GapScans scans(names);
    std::vector<ScanChannelInfo> cells(names.size());
    double oldest = 0;
    for (const Part& part : m_parts)
        oldest = std::max(oldest, part.OldestAge());
    const std::int64_t first = std::llround(oldest / fastest->interval);
    const std::int64_t last = std::llround(fastest->LatestAge() / fastest->interval);
    // A slow FIFO can reach back for days.
    constexpr std::int64_t MostScans = 300'000;
    const std::int64_t stride = (first - last) / MostScans + 1;
    for (std::int64_t step = first; step >= last; step -= stride) {
        const double age = static_cast<double>(step) * fastest->interval;
        auto cell = cells.begin();
        for (const Part& part : m_parts) {
            const std::span values = part.ScanAt(age);
            for (std::size_t channel = 0; channel < part.channels.size(); ++channel)
                *cell++ = values.empty() ? ScanChannelInfo::WithStatus(ValueStatus::NoData) : values[channel];
        }
        scans.AddScan(UtcMillisecondsToTimeValue(m_end - std::llround(age * MillisecondsInSecond)), cells);
    }
    return scans.Deliver(deviceIndex, fastest->interval * static_cast<double>(stride));
}
