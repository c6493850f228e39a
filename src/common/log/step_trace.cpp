#include "common/log/step_trace.h"

#include "common/time/clock.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>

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
    std::uint64_t position = writePosition.fetch_add(bytes.size());
    for (const char byte : bytes)
        ring[position++ % RingSize].store(byte, std::memory_order_relaxed);
}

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
    std::array<char, MaxLineSize> line;
    std::snprintf(line.data(), line.size() - LineEnd.size(), "%s(%u) : %s.%03ld %s", FileNameOf(where.file_name()),
                  where.line(), TextOfSecond(second), std::lround((now - second) * 1000), step);
    std::size_t size = std::strlen(line.data());
    if (!std::string_view(line.data(), size).ends_with(LineEnd))
        size += LineEnd.copy(line.data() + size, LineEnd.size());
    line[size] = '\0';
    AppendToRing({line.data(), size + 1});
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
