#pragma once

#include <QString>

#include <memory>

/// A card that resets the computer unless it is retriggered in time. It runs for as long as this object lives.
class WatchdogCard {
public:
    virtual ~WatchdogCard() = default;
    virtual void Retrigger() = 0;
};

// Each loads its maker's library and starts the card's watchdog; null when there is no library or no card.

std::unique_ptr<WatchdogCard> StartQuancomCard(const QString& library);
/// This maker numbers its entries. The library exports number N as "Ordinal" followed by N.
std::unique_ptr<WatchdogCard> StartAddidataCard(const QString& library);
