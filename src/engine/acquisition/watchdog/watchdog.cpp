#include "engine/acquisition/watchdog/watchdog.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/acquisition/watchdog/watchdog_card.h"
#include "engine/project/model/interfaces/measurement_control.h"

#include <atomic>
#include <cmath>

namespace {

constexpr double TriggerSeconds = 1;
constexpr double StallSeconds = 60;

struct WatchdogState {
    std::unique_ptr<WatchdogCard> card;
    std::atomic<WatchdogCardKind> kind = WatchdogCardKind::None;
    TimeValue lastTrigger = 0;
    std::atomic<bool> abandoned = false;
};

/// Outlives the end of the program: only WatchdogStop may switch the card off.
WatchdogState& State()
{
    static auto& state = *new WatchdogState;
    return state;
}

} // namespace

bool WatchdogStart(const WatchdogLibraries& libraries)
{
    std::unique_ptr<WatchdogCard>& card = State().card;
    if (!card && (card = StartQuancomCard(libraries.quancom)))
        State().kind = WatchdogCardKind::Quancom;
    if (!card && (card = StartAddidataCard(libraries.addidata)))
        State().kind = WatchdogCardKind::Addidata;
    if (card)
        SetIdleCallback(WatchdogTrigger);
    return card != nullptr;
}

void WatchdogStop()
{
    SetIdleCallback({});
    State().card.reset();
    State().kind = WatchdogCardKind::None;
}

WatchdogCardKind FoundWatchdogCard()
{
    return State().kind;
}

void WatchdogTrigger()
{
    WatchdogState& state = State();
    const TimeValue now = Connected<MeasurementControl>().PublishedClock();
    // By distance, or a clock set back would starve the card for as long as it takes to catch up.
    if (!state.card || std::abs(now - state.lastTrigger) < TriggerSeconds)
        return;
    state.lastTrigger = now;
    state.card->Retrigger();
}

void SuperviseWatchdog()
{
    const double silence = std::abs(GetLocalTimeSeconds() - Connected<MeasurementControl>().PublishedClock());
    if (!State().abandoned && silence < StallSeconds)
        WatchdogTrigger();
}

void AbandonWatchdog()
{
    State().abandoned = true;
}
