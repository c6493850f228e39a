#include "features/value_windows/ui/bar/bar_dialogs.h"

#include "common/texts.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/windows/window_channels.h"
#include "features/value_windows/ui/live/grid_fields.h"
#include "features/value_windows/ui/live/texts.h"
#include "workbench/groups/group_manager.h"
#include "workbench/texts.h"

namespace {

std::vector<ChoiceItem> FontSizeChoices()
{
    constexpr int Smallest = 10;
    constexpr int Largest = 40;
    std::vector<ChoiceItem> items = NumberItems(Smallest, Largest);
    items.emplace(items.begin(), "Auto", 0);
    return items;
}

} // namespace

CellGrid ProposeBarGrid(int channels)
{
    constexpr int NarrowColumns = 10;
    constexpr int NarrowLines = 3;
    constexpr int WideColumns = 15;
    constexpr int WideLines = 5;
    if (channels > NarrowColumns * NarrowLines)
        return {WideColumns, std::min((channels - 1) / WideColumns + 1, WideLines)};
    return {std::min(channels, NarrowColumns), (channels - 1) / NarrowColumns + 1};
}

BarGraphItemDialog::BarGraphItemDialog(const CProject& project, BarViewItemInfo& item, bool channelFixed)
    : XDialog("Bargraph item configuration")
{
    SetHelpContext(text::BarWindowTopic.id);
    const QStringList channels = QStringList{LoadResourceText(text::None)} + ChannelChoiceLines(project);
    Body().Choice(IdChannel, "Channel:", item.channel, channels).SetEnabled(!channelFixed);
    Body().Choice(IdHeader, "Header:", item.header, {text::Number, text::GridChannelName, text::Tag, text::Comment});
    Body().Check(IdNoUnit, "No unit", FlagBit(item.flags, BarItemFlag::NoUnit));
    Body().Check(IdNoAlarmLevels, "No alarm levels", FlagBit(item.flags, BarItemFlag::NoAlarmLevels));
    Body().Check(IdFromZero, "Draw bar from 0", FlagBit(item.flags, BarItemFlag::FromZero)).SetEnabled(!channelFixed);
}

BarGraphConfigDialog::BarGraphConfigDialog(CProject& project, BarViewSettings& settings)
    : XDialog("Bargraph window configuration"), m_settings(settings), m_edited(project)
{
    SetHelpContext(text::BarWindowTopic.id);
    Form form = Body();
    const CellGridFields grid(form, settings.grid);
    form.ChoiceOfValues(IdHeaderFont, "Font size of header text:", settings.headerFontSize, FontSizeChoices());
    form.ChoiceOfValues(IdValueFont, "Font size of data value:", settings.valueFontSize, FontSizeChoices());
    Form colors = form.Row();
    const auto mode =
        colors.Radios({}, settings.useChannelColor,
                      {{IdOneColor, "All bars with one color:"}, {IdChannelColors, "Use channel color for each bar"}});
    Form swatch = colors.Column();
    swatch.Colour(IdColor, {}, settings.barColor).EnabledIf([mode] { return mode->Index() == 0; });
    swatch.Stretch();
    const auto chooseGroup = [this, &project, grid] {
        const std::vector<std::uint8_t> chosen = SelectChannelsByGroup(project);
        FollowChannels();
        if (std::ranges::count(chosen, 1) == 0)
            return;
        groupChannels.clear();
        for (int position = 0; position < std::ssize(chosen); ++position) {
            if (chosen[position])
                groupChannels.push_back(position);
        }
        const CellGrid proposal = ProposeBarGrid(static_cast<int>(groupChannels.size()));
        grid.columns->setCurrentIndex(proposal.columns - 1);
        grid.lines->setCurrentIndex(proposal.lines - 1);
    };
    form.Button(IdFromGroup, "Initialize from group...", chooseGroup).SetEnabled(HasChannelGroups(project));
}

void BarGraphConfigDialog::FollowChannels()
{
    if (const auto renumber = m_edited.TakeRenumbering()) {
        RenumberChannels(m_settings, *renumber);
        RenumberPositions(groupChannels, *renumber);
    }
}
