#pragma once

// The settings of an instrument that measures over plug-in cards, as all its kinds store them.

#include "drivers/kit/local_lines.h"

#include <QStringList>

#include <span>
#include <vector>

struct CardChannel {
    int number = 0; ///< 101 is the first of slot 1.
    bool isCurrentInput = false;
    int used = 1; ///< Only kept.
    // Positions in the lists of `CardFamily`.
    int function = 1; ///< 0: skipped.
    int range = 0;
    int time = 0;
    int averaging = 0; ///< Readings; 0: off.
    bool offsetCompensation = false;
    bool dryCircuit = false;
    float delay = 0; ///< Seconds.

    bool IsMeasured() const { return function != 0; }
    bool operator==(const CardChannel&) const = default;
};

/// A card's totalizer.
struct CardCounter {
    static constexpr int ChannelNumber = 25;

    int enabled = 0;
    int resets = 0; ///< After each reading.
    int fallingEdge = 0;
    int width = 0; ///< 0: 32 bits, 1: 24, 2: 16.

    bool operator==(const CardCounter&) const = default;
};

struct Card {
    int type = 0;
    CardCounter counter;
    int portUse = 0; ///< How its 32 digital lines are split; see `DigitalInputBits`.
    std::vector<CardChannel> channels;

    bool operator==(const Card&) const = default;
};

int DigitalInputBits(int portUse);
int DigitalOutputBits(int portUse);
/// The choices for `Card::portUse`.
QStringList PortUseTexts();

/// One value of the instrument's scan record.
struct CardInput {
    enum class Kind {
        Reading,
        Counter,
        DigitalLine
    };

    Kind kind = Kind::Reading;
    int slot = 0;                         ///< From 0.
    int line = 0;                         ///< Of the card's digital lines, from 0.
    const CardChannel* channel = nullptr; ///< Of a reading.
    QString name;                         ///< "101", "125" for a totalizer, "D101" for a digital line.
};

/// In the order of the scan record.
std::vector<CardInput> ListCardInputs(std::span<const Card> cards);
