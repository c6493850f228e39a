#include "engine/project/model/screen_items.h"

#include "common/numbers/number_text.h"
#include "common/strings/number_lists.h"
#include "engine/project/model/channels/token_references.h"

#include <algorithm>
#include <optional>

namespace {

using enum SWButtonAction;

QStringList NamesOfActions(const ScreenDesign& design, std::initializer_list<SWButtonAction> ofButtons,
                           std::optional<SWSliderAction> ofSliders)
{
    QStringList names;
    for (const SWItemInfo& item : design.items) {
        for (const SWActionInfo& action : item.actions) {
            if (item.type == SWItemType::Slider ? action.SliderKind() == ofSliders
                                                : std::ranges::count(ofButtons, action.ButtonKind()) > 0)
                names += action.names;
        }
    }
    return names;
}

std::vector<int> Renumbered(std::vector<int> channels, const ChannelRenumbering& renumber)
{
    for (int& channel : channels)
        channel = renumber(channel);
    std::erase(channels, 0);
    return channels;
}

void RenumberLists(SWItemInfo& item, const ChannelRenumbering& renumber)
{
    item.channels = Renumbered(item.channels, renumber);
    for (QString& list : item.trend.screenChannels) {
        if (list.startsWith(u'\\'))
            continue;
        const std::vector<int> numbers = ParseIntList(list);
        if (const std::vector<int> renumbered = Renumbered(numbers, renumber); renumbered != numbers)
            list = JoinIntRanges(renumbered);
    }
    for (SWActionInfo& action : item.actions) {
        if (item.type == SWItemType::Button && action.ButtonKind() == Statistic)
            action.names = JoinIntList(Renumbered(ParseIntList(action.names.join(u',')), renumber))
                               .split(u',', Qt::SkipEmptyParts);
    }
}

/// The fixed text, and those that follow a value.
void RenumberTexts(SWItemInfo& item, const ChannelRenumbering& renumber)
{
    if (item.type != SWItemType::Text)
        return;
    item.text = RewriteTokenReferences(item.text, renumber);
    for (QString& text : item.strings)
        text = RewriteTokenReferences(text, renumber);
}

} // namespace

bool ShowsChannel(const SWItemInfo& item)
{
    using enum SWItemType;
    if (item.type == Text)
        return item.TextSource() == SWTextSource::Channel ||
               (item.TextSource() == SWTextSource::Dynamic && !ShowsRegister(item));
    if (item.type == Led)
        return item.LedKind() == SWLedKind::Channel;
    return item.type == BarGraph || item.type == AnalogMeter || item.type == MultiBitmap || item.type == Video;
}

bool ShowsRegister(const SWItemInfo& item)
{
    return item.type == SWItemType::Text &&
           (item.TextSource() == SWTextSource::Register ||
            (item.TextSource() == SWTextSource::Dynamic && item.values[SWItemInfo::FollowsRegister] == 1));
}

int RegisterNumberOf(const QString& name)
{
    const double number = ParseFloatValue(name);
    return number >= 1 && number <= MaxScreenRegister ? static_cast<int>(number) : 0;
}

QStringList DigitalOutputNames(const ScreenDesign& design)
{
    return NamesOfActions(design, {SetOutputs, ClearOutputs, ToggleOutputs, PulseOutputs}, std::nullopt);
}

QStringList PulsedOutputNames(const ScreenDesign& design)
{
    return NamesOfActions(design, {PulseOutputs}, std::nullopt);
}

QStringList AnalogOutputNames(const ScreenDesign& design)
{
    return NamesOfActions(design, {SetAnalog, InputAnalog}, SWSliderAction::SetAnalog);
}

std::vector<int> UsedRegisters(const ScreenDesign& design)
{
    std::vector<int> numbers;
    for (const QString& name : NamesOfActions(design, {SetRegister, InputRegister}, SWSliderAction::SetRegister))
        numbers.push_back(RegisterNumberOf(name));
    for (const SWItemInfo& item : design.items) {
        if (ShowsRegister(item))
            numbers.push_back(RegisterNumberOf(item.text));
    }
    std::erase(numbers, 0);
    return numbers;
}

void ShiftScreenItemChannels(ScreenDesign& design, const ChannelRenumbering& renumber)
{
    std::erase_if(design.items, [&](const SWItemInfo& item) {
        return ShowsChannel(item) && item.channel > 0 && renumber(item.channel) == 0;
    });
    for (SWItemInfo& item : design.items) {
        item.channel = renumber(item.channel);
        RenumberLists(item, renumber);
        RenumberTexts(item, renumber);
    }
}

void RemoveItemsWithoutChannel(ScreenDesign& design, int channelCount)
{
    std::erase_if(design.items,
                  [channelCount](const SWItemInfo& item) { return item.channel > channelCount && ShowsChannel(item); });
    for (SWItemInfo& item : design.items) {
        if (item.channel > channelCount)
            item.channel = 0;
    }
}
