#pragma once

#include <QString>

// The hardware watchdog of an unattended computer. It is fed only while the measurement thread is alive, so that a
// hang or a crash ends in a reset. Without a card all of this does nothing. GUI thread, unless said otherwise.

struct WatchdogLibraries {
    QString quancom = "libqlib32.so";
    QString addidata = "libaddidata.so";
};

/// Starts the first card found, and has long operations on the GUI thread feed it.
bool WatchdogStart(const WatchdogLibraries& libraries = {});
void WatchdogStop();

enum class WatchdogCardKind {
    None,
    Quancom,
    Addidata
};
/// Any thread.
WatchdogCardKind FoundWatchdogCard();

/// Retriggers the card, at most once for each second of the clock that the measurement thread publishes.
void WatchdogTrigger();

/// Every tick of the main timer: feeds the card unless the measurement thread has been silent for a minute.
void SuperviseWatchdog();

/// The measurement thread has failed: SuperviseWatchdog never feeds the card again. Any thread.
void AbandonWatchdog();
