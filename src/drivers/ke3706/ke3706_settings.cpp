#include "drivers/ke3706/ke3706_settings.h"

#include <cmath>

namespace {

constexpr int FirstCardType = 1;
constexpr int StandardRtdTypes = 5;
constexpr float LongestExtraTime = 3600;

} // namespace

KE3700SetupInfo::KE3700SetupInfo(DeviceType)
{
    cards[0] = KE3706Family().MakeCard(0, FirstCardType);
}

QStringList KE3700SetupInfo::ChannelNames() const
{
    QStringList names;
    for (const CardInput& input : ListCardInputs(cards))
        names += input.name;
    return names;
}

const KE3700UserRtdInfo* KE3700SetupInfo::UserRtdOf(const CardChannel& channel) const
{
    const bool isRtd = KE3706Family().FunctionOf(channel).ranges.size() == StandardRtdTypes + UserRtdCount;
    const int set = channel.range - StandardRtdTypes;
    return isRtd && set >= 0 && set < UserRtdCount ? &userRtds[set] : nullptr;
}

void KE3700SetupInfo::Read(LocalLinesReader& reader)
{
    int cardCount = 0;
    int rtdCount = 0;
    reader.TakeNumbers(cardCount, temperatureUnit, extraTime, spare, rtdCount);
    extraTime = std::isfinite(extraTime) ? std::clamp(extraTime, 0.0f, LongestExtraTime) : 0;
    for (int slot = 0; slot < std::min(cardCount, SlotCount); ++slot)
        KE3706Family().ReadCard(reader, slot, cards[slot]);
    for (int set = 0; set < std::min(rtdCount, UserRtdCount); ++set)
        reader.TakeNumbers(userRtds[set].alpha, userRtds[set].beta, userRtds[set].delta, userRtds[set].zero);
}

void KE3700SetupInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%f,%d,%d,0,0,0", SlotCount, temperatureUnit, extraTime, spare, UserRtdCount);
    for (const Card& card : cards)
        KE3706Family().WriteCard(writer, card);
    for (const KE3700UserRtdInfo& set : userRtds)
        writer.Line("%1.10f,%f,%f,%f", set.alpha, set.beta, set.delta, set.zero);
}
