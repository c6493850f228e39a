#include "common/log/step_trace.h"

#include "common/time/clock.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <limits>

namespace {

constexpr std::uint64_t RingSize = 11'024;
constexpr std::size_t MaxLineSize = 1024;
constexpr std::string_view LineEnd = "\r\n";

// Zero-terminated lines, one after another. The positions only grow; a writer reserves its bytes with one atomic add.
std::array<std::atomic<char>, RingSize> ring;
std::atomic<std::uint64_t> writePosition = 0;
std::atomic<std::uint64_t> flushedPosition = 0;

void AppendToRing(std::string_view bytes)
{
    std::uint64_t place = writePosition.fetch_add(bytes.size()) % RingSize;
    for (const char byte : bytes) {
        ring[place].store(byte, std::memory_order_relaxed);
        if (++place == RingSize)
            place = 0;
    }
}

/// One line, which is cut when it grows too long.
class StepLine {
public:
    StepLine& Add(std::string_view text)
    {
        m_size += text.copy(m_bytes.data() + m_size, LongestText - m_size);
        return *this;
    }
    StepLine& Add(unsigned number, std::size_t digits = 1)
    {
        std::array<char, std::numeric_limits<unsigned>::digits10 + 1> text;
        const char* const end = std::to_chars(text.data(), text.data() + text.size(), number).ptr;
        for (std::size_t length = end - text.data(); length < digits; ++length)
            Add("0");
        return Add({text.data(), end});
    }
    /// With the zero that ends it.
    std::string_view Finish()
    {
        if (!std::string_view(m_bytes.data(), m_size).ends_with(LineEnd))
            m_size += LineEnd.copy(m_bytes.data() + m_size, LineEnd.size());
        m_bytes[m_size] = '\0';
        return {m_bytes.data(), m_size + 1};
    }

private:
    static constexpr std::size_t LongestText = MaxLineSize - LineEnd.size() - 1;

    std::array<char, MaxLineSize> m_bytes;
    std::size_t m_size = 0;
};

const char* FileNameOf(const char* path)
{
    const char* slash = std::strrchr(path, '/');
    return slash ? slash + 1 : path;
}

/// Kept by each thread: a fast measurement records thousands of steps in a second.
const char* TextOfSecond(TimeValue second)
{
    thread_local TimeValue last = -1;
    thread_local std::array<char, 64> text;
    if (last != second) {
        const TimeFields fields = SplitTimeValue(second);
        std::snprintf(text.data(), text.size(), "%02d.%02d.%02d %02d:%02d:%02d", fields.day, fields.month, fields.year,
                      fields.hour, fields.minute, fields.second);
        last = second;
    }
    return text.data();
}

} // namespace

void TraceStep(const char* step, std::source_location where)
{
    const TimeValue now = GetLocalTimeSeconds();
    const TimeValue second = std::floor(now);
    const auto milliseconds = static_cast<unsigned>(std::lround((now - second) * 1000));
    // Not by a format: this is called twice for each device of a scan.
    StepLine line;
    line.Add(FileNameOf(where.file_name())).Add("(").Add(where.line()).Add(") : ");
    line.Add(TextOfSecond(second)).Add(".").Add(milliseconds, 3).Add(" ").Add(step);
    AppendToRing(line.Finish());
}

void TraceStep(const QString& step, std::source_location where)
{
    TraceStep(step.toUtf8().constData(), where);
}

std::atomic<int>& StepMarker()
{
    static std::atomic<int> marker = 0;
    return marker;
}

void FlushStepRing(void (*write)(std::string_view line, void* context), void* context)
{
    const std::uint64_t end = writePosition.load();
    const std::uint64_t begin = std::min(flushedPosition.exchange(end), end);
    // After a wrap the oldest line has lost its start.
    bool skipLine = end - begin > RingSize;
    std::array<char, MaxLineSize> line;
    std::size_t size = 0;
    for (std::uint64_t position = skipLine ? end - RingSize : begin; position < end; ++position) {
        const char byte = ring[position % RingSize].load(std::memory_order_relaxed);
        if (byte == '\0') {
            if (!skipLine && size > 0)
                write({line.data(), size}, context);
            skipLine = false;
            size = 0;
        } else if (size < line.size()) {
            line[size++] = byte;
        }
    }
}
