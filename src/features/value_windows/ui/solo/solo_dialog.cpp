#include "features/value_windows/ui/solo/solo_dialog.h"

#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "engine/project/windows/window_channels.h"
#include "features/value_windows/ui/live/grid_fields.h"
#include "features/value_windows/ui/live/texts.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "workbench/dialogs/font_choice.h"
#include "workbench/dialogs/texts.h"
#include "workbench/groups/group_manager.h"

DialogSoloWindowSettings::DialogSoloWindowSettings(CProject& project, SoloViewSettings initial)
    : XDialog("Settings for SoloWindow"), settings(std::move(initial)), m_edited(project)
{
    SetHelpContext(text::SoloWindowTopic.id);
    Form digital = Body().Group("Digital:");
    digital.Button(IdFont, "Define font...", [this] { ChooseFontAndColor(settings.font, settings.valueColor); });
    digital.Check(IdAutomaticSize, "Adjust font size automatically", settings.automaticFontSize);
    Body().Group("Common:").Check(IdAlarmIndicators, "Show alarm indicators", settings.alarmIndicators);
    const CellGridFields grid(Body().Group("Matrix display:"), settings.grid);
    Body().Group("Options:").Button(IdChannels, "Initialize from list or group...", [this, &project] {
        ChooseChannels(project);
    });
    Form description = Body().Group("Description:").Row();
    description.Check(IdTag, "Tag", FlagBit(settings.titles, TileTitle::Tag));
    description.Check(IdComment, "Comment", FlagBit(settings.titles, TileTitle::Comment));
}

void DialogSoloWindowSettings::FollowChannels()
{
    const auto renumber = m_edited.TakeRenumbering();
    if (!renumber)
        return;
    RenumberChannels(settings, *renumber);
    if (chosenChannels)
        RenumberPositions(*chosenChannels, *renumber);
}

void DialogSoloWindowSettings::ChooseChannels(CProject& project)
{
    FollowChannels();
    SelectLinesOptions options;
    if (HasChannelGroups(project))
        options.extraButtonText = text::Group;
    std::vector<std::uint8_t> marks(project.channels.Count());
    const SelectLinesResult answer = ShowSelectLinesDialog(marks, project.channels.Count(), options);
    if (answer.byExtraButton) {
        marks = SelectChannelsByGroup(project);
        FollowChannels();
    }
    std::vector<int> positions;
    for (int position = 0; position < std::ssize(marks); ++position) {
        if (marks[position])
            positions.push_back(position);
    }
    if (!positions.empty())
        chosenChannels = positions;
}
