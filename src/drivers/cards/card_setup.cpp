#include "drivers/cards/card_setup.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/devices/connection/device_io.h"
#include "platform/code_page.h"

namespace {

constexpr double SlowCycles = 20;
constexpr double SlowChannelPause = 20;
constexpr double WaitStepSeconds = 0.1;

bool IntegratesSlowly(const QByteArray& command)
{
    constexpr QByteArrayView Cycles = "NPLC ";
    const qsizetype at = command.indexOf(Cycles);
    return at >= 0 && LeadingDouble(QByteArrayView(command).sliced(at + Cycles.size())) >= SlowCycles;
}

} // namespace

void CardSetup::Send(const QByteArray& command)
{
    StringToDevice(index, command + "\r\n");
    WriteTrace(FromCodePage(command));
}

std::optional<QByteArray> CardSetup::ReadLine(int longest)
{
    const std::optional<QByteArray> line = StringFromDevice(index, longest);
    return line ? std::optional(line->trimmed()) : std::nullopt;
}

std::optional<QByteArray> CardSetup::Ask(const QByteArray& query, int longest)
{
    Send(query);
    return ReadLine(longest);
}

bool CardSetup::Wait(double seconds)
{
    for (; seconds > 0 && !IsStopped(); seconds -= WaitStepSeconds)
        SleepMilliseconds(static_cast<int>(std::min(seconds, WaitStepSeconds) * 1000));
    return !IsStopped();
}

bool CardSetup::SetUpChannels(const CardFamily& family, std::span<const Card> cards, const QByteArray& unit,
                              const QByteArray& statusQuery)
{
    for (const Card& card : cards) {
        if (!family.ModelOf(card).isScanned)
            continue;
        for (const CardChannel& channel : card.channels) {
            if (!channel.IsMeasured())
                continue;
            for (const QByteArray& command : family.MakeCommands(channel, unit)) {
                Send(command);
                if (IntegratesSlowly(command) && !std::exchange(m_hasSlowChannel, true) && !Wait(SlowChannelPause))
                    return false;
            }
            const std::optional<QByteArray> status = IsStopped() ? std::nullopt : Ask(statusQuery);
            if (!status)
                return false;
            TakeStatus(*status);
        }
    }
    return true;
}
