#include "drivers/mx_mw/setup/mx_equipment.h"

#include "common/format.h"
#include "drivers/kit/local_lines.h"

#include <algorithm>

namespace {

constexpr int FallbackSecondRate = 10; // 50 ms
constexpr int LastRate = static_cast<int>(MXSampleMilliseconds.size()) - 1;

void ReadOutputs(LocalLinesReader& reader, int announced, std::vector<unsigned>& outputs)
{
    outputs.clear();
    for (int count = reader.LimitCount(announced, 1); count > 0; --count) {
        int channel = 0;
        reader.TakeNumbers(channel);
        if (MXIsChannelNumber(channel))
            outputs.push_back(channel);
    }
}

} // namespace

QString MXSampleRateName(int rate)
{
    constexpr int Second = 1000;
    const int milliseconds = MXSampleMilliseconds.at(rate);
    return milliseconds < Second ? Format("%dms", milliseconds) : Format("%ds", milliseconds / Second);
}

int MXEquipment::InputChannelCount() const
{
    int count = 0;
    for (const Module& module : modules)
        count += MXModuleChannelCount(module.kind);
    return count;
}

std::vector<int> MXEquipment::InputChannels() const
{
    std::vector<int> channels;
    for (int slot = 0; slot < MXSlotCount; ++slot) {
        for (int position = 0; position < MXModuleChannelCount(modules[slot].kind); ++position)
            channels.push_back(MXFirstChannelOfSlot(slot) + position);
    }
    return channels;
}

bool MXEquipment::HasModule(MXModuleKind kind) const
{
    return std::ranges::find(modules, kind, &Module::kind) != modules.end();
}

bool MXEquipment::HasSameModules(const MXEquipment& other) const
{
    return std::ranges::equal(modules, other.modules, {}, &Module::kind, &Module::kind);
}

bool MXEquipment::HasSameOutputs(const MXEquipment& other) const
{
    return digitalOutputs == other.digitalOutputs && analogOutputs == other.analogOutputs;
}

void MXEquipment::Write(LocalLinesWriter& writer) const
{
    for (const Module& module : modules)
        writer.Raw(FormatBytes("%d,%d,0,0,0,0\n", module.kind, module.usesSecondRate));
    for (const int rate : {firstRate, secondRate, thirdRate})
        writer.Raw(FormatBytes("%d,0,0,0,0\n", rate));
    for (const std::vector<unsigned>* outputs : {&digitalOutputs, &analogOutputs}) {
        for (const unsigned channel : *outputs)
            writer.Raw(FormatBytes("%u\n", channel));
    }
}

void MXEquipment::Read(LocalLinesReader& reader, const LineCounts& counts, int leastSecondRate)
{
    const int slotCount = std::min(reader.LimitCount(counts.modules, 1), MXSlotCount);
    for (int slot = 0; slot < slotCount; ++slot) {
        int module = 0;
        int rate = 0;
        reader.TakeNumbers(module, rate);
        const bool exists = module >= 0 && module < MXModuleKindCount;
        modules[slot] = {exists ? static_cast<MXModuleKind>(module) : MXModuleKind::None, rate == 1};
    }
    const std::array rates{&firstRate, &secondRate, &thirdRate};
    const int rateCount = std::min<int>(reader.LimitCount(counts.rates, 1), std::ssize(rates));
    for (int rate = 0; rate < rateCount; ++rate)
        reader.TakeNumbers(*rates[rate]);
    firstRate = std::clamp(firstRate, 0, LastRate);
    if (secondRate < leastSecondRate || secondRate > LastRate)
        secondRate = FallbackSecondRate;
    ReadOutputs(reader, counts.digitalOutputs, digitalOutputs);
    ReadOutputs(reader, counts.analogOutputs, analogOutputs);
}
