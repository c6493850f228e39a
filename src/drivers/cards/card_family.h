#pragma once

// What a driver tells about the plug-in cards of its instruments and about how their channels can measure. Its lists
// serve the commands, the settings and the channel dialog alike. They never change, and any thread may read them.

#include "common/flags.h"
#include "drivers/cards/card_settings.h"

#include <QByteArrayList>
#include <QStringList>

/// An entry of a list, and what stands for it in a command.
struct MeasuringChoice {
    const char* label;
    const char* sent;
};
using MeasuringChoices = std::vector<MeasuringChoice>;

using ChannelRule = bool (*)(const CardChannel&);

struct MeasuringCommand {
    /// {n} is the channel's number, {range} and {time} are its choices, {average} is its averaging count, {unit} is the
    /// temperature unit, and {oc} and {dry} are "ON" or "OFF".
    const char* pattern;
    ChannelRule applies = nullptr; ///< Null: always.
};

struct MeasuringFunction {
    const char* name;
    MeasuringChoices ranges = {}; ///< Or the types of its sensor.
    MeasuringChoices times = {};  ///< Cycles, apertures or bandwidths.
    std::vector<MeasuringCommand> commands = {};
    bool isFourWire = false; ///< Its sense wires take a channel of the second half of the card.
    bool hasAveraging = false;
    bool hasOffsetCompensation = false;
    ChannelRule hasDryCircuit = nullptr; ///< Null: never.
    int firstRange = 0;                  ///< When the function is chosen.
    std::optional<int> firstTime = {};   ///< Without it, the channel keeps its choice as far as it fits.
};

struct CardModel {
    const char* name;
    int channels = 0;
    int currentInputs = 0; ///< The last of the channels.
    bool isScanned = true; ///< False: its channels are no part of the scan list.
};

enum class CardOption : unsigned {
    Averaging = 0x1,
    Delay = 0x2, ///< Takes the place of the averaging count in the settings lines.
    DryCircuit = 0x4,
    DryCircuitsTogether = 0x8, ///< Setting it for some channels ends it for the card's others.
};

struct CardFamily {
    std::vector<CardModel> models; ///< By `Card::type`. The first stands for an empty slot.
    /// By `CardChannel::function`. The first stands for a channel that is skipped.
    std::vector<MeasuringFunction> voltageFunctions;
    std::vector<MeasuringFunction> currentFunctions;
    Flags<CardOption> options = {};
    std::vector<int> listOrder = {}; ///< The types as a slot offers them; empty: ascending.
    int numbersPerSlot = 100;        ///< Channel 1 of slot 1 is 101, or 1001.
    int firstTime = 0;               ///< Of a new channel.

    const CardModel& ModelOf(const Card& card) const;
    /// The type of the card with that name; 0 for any other text.
    int TypeOfModel(QByteArrayView name) const;
    const std::vector<MeasuringFunction>& FunctionsOf(const CardChannel& channel) const;
    const MeasuringFunction& FunctionOf(const CardChannel& channel) const;

    /// With the channels that it has when it is new. `slot` counts from 0.
    Card MakeCard(int slot, int type) const;
    /// Brings indexes from a file or a script within their lists.
    void LimitIndexes(CardChannel& channel) const;

    void ReadCard(LocalLinesReader& reader, int slot, Card& card) const;
    void WriteCard(LocalLinesWriter& writer, const Card& card) const;

    /// "101:105,107": the channels that are measured.
    QByteArray MakeScanRuns(std::span<const Card> cards) const;
    int CountScannedChannels(std::span<const Card> cards) const;
    /// What sets the channel up, without line ends; nothing for one that is skipped.
    QByteArrayList MakeCommands(const CardChannel& channel, const QByteArray& unit = {}) const;
};

// Editing

/// Gives the channel in that row the function, and what goes with it. False for a four-wire function in the second half
/// of the card.
bool ChooseFunction(const CardFamily& family, Card& card, int row, int function);
/// Skips the channels that serve others as sense wires.
void SkipSenseChannels(const CardFamily& family, Card& card);
