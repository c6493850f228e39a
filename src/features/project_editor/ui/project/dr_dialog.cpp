#include "features/project_editor/ui/project/dr_dialog.h"

#include "features/project_editor/ui/project/texts.h"
#include "workbench/dialogs/settings_controls.h"

DRDialog::DRDialog(const DataReduction& settings, bool mayEdit)
    : XDialog("Data reduction", nullptr, DialogButtons::OkCancelHelp), reduction(settings)
{
    constexpr int MaxAlarmChannels = 9999;
    SetHelpContext(text::DataReductionTopic.id);
    Form form = Body().Column().EnabledIf([mayEdit] { return mayEdit; });
    const auto mode = form.Group("Mode:").Radios(
        {}, reduction.type,
        {{IdOff, "Data reduction off"}, {IdNoSaving, "No saving"}, {IdControlled, "Controlled data reduction"}});

    Form controlled = form.Group({}).EnabledIf(mode->Button(static_cast<int>(ReductionType::Controlled)));
    AddIntervalSaving(controlled);
    controlled.Separator();
    Form alarms = controlled.Row();
    alarms.Check(IdAlarmSaving, "Saving on alarm, if at least", reduction.alarmSaving);
    alarms.Number(IdAlarmChannels, {}, reduction.minimumAlarmChannels)
        .Range(0, MaxAlarmChannels)
        .Width(6)
        .Unit("channel(s) with active alarm");
    controlled.Check(IdFirstScan, "Save always first scan", reduction.alwaysSaveFirstScan);
    AddPartialSaving(controlled.Row());

    Form images = form.Group({});
    Form imageRow = images.Row();
    imageRow.Check(IdImages, "Save images in case of channel alarms:", reduction.imagesOnAlarm);
    imageRow.Choice(IdImageMode, {}, reduction.imageMode, {"Continuous", "One shot"});
    images.Label("Channel list: (1. channel, level; 2. channel, level; ...):");
    images.Edit(IdImageChannels, {}, reduction.imageChannels);
}

void DRDialog::AddIntervalSaving(Form form)
{
    constexpr int MaxInterval = 999999;
    Form row = form.Row();
    const auto on = row.Check(IdIntervalSaving, "Time interval saving every:", reduction.intervalSaving);
    row.Number(IdInterval, {}, reduction.interval).Range(0, MaxInterval).EnabledIf(on);
    row.Choice(IdIntervalUnit, {}, reduction.intervalUnit, TimeUnitChoices()).Width(4).EnabledIf(on);
    row.Check(IdMeans, "Save mean values", reduction.saveMeans).EnabledIf(on);
    form.Label("The save time interval should be a multiple of the project´s sample rate");
}

void DRDialog::AddPartialSaving(Form row)
{
    const auto on = row.Check(IdPartial, "Partial saving:", reduction.partialSaving);
    row.Choice(IdPartialMode, {}, reduction.partialMode, {"Save only first", "Do not save first"}).EnabledIf(on);
    row.Number(IdPartialAmount, {}, reduction.partialAmount).Width(7).EnabledIf(on);
    row.Choice(IdPartialUnit, {}, reduction.partialUnit, TimeUnitChoices())
        .Width(4)
        .Unit("of file or AutoFile")
        .EnabledIf(on);
}

bool DRDialog::OnValidate()
{
    const bool savesNothing = reduction.type == ReductionType::Controlled && !reduction.intervalSaving &&
                              !reduction.alarmSaving && !reduction.partialSaving;
    return !savesNothing || AskQuestion(text::NoDataSaved) == REQ_CONFIRMED;
}
