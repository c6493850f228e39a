// Measures the CRC, the formula evaluator and the value formatter, and counts their heap allocations.

#include "common/formula/upn.h"
#include "common/numbers/crc16.h"
#include "common/numbers/value_format.h"
#include "common/time/time_value.h"

#include <chrono>
#include <cstdio>

// Qt allocates with malloc, not with new, so the count is taken below both.
extern "C" void* __libc_malloc(std::size_t size);
extern "C" void* __libc_realloc(void* block, std::size_t size);

namespace {
long allocations = 0;
}

extern "C" void* malloc(std::size_t size) noexcept
{
    ++allocations;
    return __libc_malloc(size);
}

extern "C" void* realloc(void* block, std::size_t size) noexcept
{
    ++allocations;
    return __libc_realloc(block, size);
}

namespace {

constexpr double RequiredCrcRate = 1e9;
constexpr int Calls = 500'000;

struct Measurement {
    double callsPerSecond = 0;
    long allocations = 0;
};

/// The best of a few rounds, since other work on the machine only ever slows one down.
template <class Work>
Measurement Measure(int calls, Work work)
{
    using Clock = std::chrono::steady_clock;
    const long allocationsBefore = allocations;
    double best = 0;
    for (int round = 0; round < 5; ++round) {
        const auto start = Clock::now();
        for (int call = 0; call < calls; ++call) {
            [[maybe_unused]] const volatile double result = work(call);
        }
        best = std::max(best, calls / std::chrono::duration<double>(Clock::now() - start).count());
    }
    return {best, allocations - allocationsBefore};
}

bool Report(const char* name, Measurement measurement)
{
    std::printf("%-32s %7.2f million/s, %ld allocations\n", name, measurement.callsPerSecond / 1e6,
                measurement.allocations);
    return measurement.allocations == 0;
}

bool ReportCrc(int blockSize, int calls)
{
    QByteArray block(blockSize, Qt::Uninitialized);
    for (int index = 0; index < blockSize; ++index)
        block[index] = static_cast<char>(index * 131 >> 3);
    const double rate = Measure(calls, [&](int) { return ComputeCrc16(block); }).callsPerSecond * blockSize;
    std::printf("CRC-16 over %7d bytes        %7.2f GB/s (at least %.0f)\n", blockSize, rate / 1e9,
                RequiredCrcRate / 1e9);
    return rate >= RequiredCrcRate;
}

struct Channels : UpnResolver {
    UpnValue Variable(std::string_view name, int) override { return {name.back() * 0.25, UpnStatus::Valid}; }
};

} // namespace

int main()
{
    bool passed = ReportCrc(1 << 20, 100);
    passed &= ReportCrc(512, 200'000);

    const long allocationsBefore = allocations;
    const QByteArray prepared = PrepareUpnFormula("SIN(X1)*2.5+MAX(X2,X3,X4)/(1+X5)-GT(X6,10,1,0)").value();
    if (allocations == allocationsBefore) {
        std::puts("Allocations are not being counted.");
        return 1;
    }
    const UpnProgram program(prepared);
    Channels channels;
    passed &=
        Report("Formula as a program", Measure(Calls, [&](int) { return EvaluateUPN(program, &channels).value; }));
    passed &= Report("Formula as text", Measure(Calls, [&](int) { return EvaluateUPN(prepared, &channels).value; }));
    passed &= Report("FormatMeasurementValue",
                     Measure(Calls, [](int call) { return FormatMeasurementValue(call * 0.137, 10, 3).size; }));
    passed &= Report("Splitting and making a time",
                     Measure(Calls, [](int call) { return MakeTimeValue(SplitTimeValue(1.7e9 + call * 61.5)); }));
    return passed ? 0 : 1;
}
