// Measures the share of a core that computing 1,000 channels and keeping their history takes at 100 scans a second.

#include "engine/devices/table/device_types.h"
#include "engine/project/math/formula_evaluator.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"

#include <cstdio>
#include <ctime>

namespace {

constexpr int ChannelCount = 1000;
constexpr int ScansPerSecond = 100;
constexpr int Seconds = 30;
constexpr TimeValue Start = 1.7e9;

std::shared_ptr<CProject> MakePlant(const QString& formula)
{
    std::shared_ptr<CProject> project = MakeProject();
    project->settings.interval.seconds = 1.0 / ScansPerSecond;
    for (int added = 0; added < ChannelCount; ++added) {
        ChannelSettings& settings = project->channels.Append({}).settings;
        settings.deviceType = DeviceType::MODBUS;
        settings.specifier = 1;
        settings.formula = formula;
        settings.options.Set(ChannelOption::MathOn);
    }
    InitScanDevices(*project);
    InitMath(*project);
    CopyMathState(*project);
    InitScanHistory(*project);
    return project;
}

void Scan(CProject& project, int number, std::span<std::uint8_t> row)
{
    const TimeValue time = Start + number * project.settings.interval.seconds;
    for (Channel& channel : project.channels)
        channel.run.scanValue = {0, static_cast<float>((number * 7919 + channel.number) % 1009)};
    FormulaEvaluator evaluator(project, {.scanCount = number, .time = time, .startTime = Start});
    for (Channel& channel : project.channels) {
        channel.run.current = evaluator.Compute(channel).AsSlot();
        StoreValueSlot(&row[static_cast<std::size_t>(channel.number - 1) * ValueSlotSize], channel.run.current);
    }
    StoreScanInHistory(project, time, {}, row);
}

} // namespace

int main()
{
    for (const char* formula : {"", "X*1.8+32", "SM10S(X)", "SD10S(X,0,4)", "PID(X,500,2,10,1)+TR1_1H"}) {
        const std::shared_ptr<CProject> project = MakePlant(formula);
        std::vector<std::uint8_t> row(ChannelCount * ValueSlotSize);
        const std::clock_t before = std::clock();
        for (int number = 1; number <= Seconds * ScansPerSecond; ++number)
            Scan(*project, number, row);
        const double used = static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
        std::printf("%-28s %5.2f %% of a core\n", *formula ? formula : "no formula", 100 * used / Seconds);
    }
}
