#include "features/project_editor/ui/grid/column_commands.h"

#include "common/connector.h"
#include "common/texts.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/texts.h"
#include "engine/texts.h"
#include "features/project_editor/grid_cells.h"
#include "features/project_editor/settings_commands.h"
#include "features/project_editor/ui/grid/dialogs/channel_options_dialog.h"
#include "features/project_editor/ui/grid/dialogs/channel_output_dialog.h"
#include "features/project_editor/ui/grid/dialogs/marker_dialog.h"
#include "features/project_editor/ui/grid/texts.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "toolkit/paint/qt_geometry.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/groups/group_manager.h"
#include "workbench/texts.h"

namespace {

using Column = ConfigColumn;

constexpr QSize ChooserSize(550, 506);
constexpr int TabQuartersPerCharacter = 6;

std::optional<Color> AskColor(CProject& project, Color initial)
{
    auto& custom = project.settings.userColors;
    const int count = std::min(UserColorCount, QColorDialog::customCount());
    for (int index = 0; index < count; ++index)
        QColorDialog::setCustomColor(index, ToQColor(custom[index]));
    DialogColor dialog(initial);
    if (dialog.exec() != QDialog::Accepted)
        return std::nullopt;
    for (int index = 0; index < count; ++index)
        custom[index] = ToColor(QColorDialog::customColor(index));
    return dialog.GetColor();
}

/// Each with a tab and its description.
QStringList DeviceLines(const ConfigSession& session)
{
    QStringList lines;
    for (const DeviceId id : session.deviceChoices) {
        const DeviceInterfaceData* device = session.Describe(id);
        lines << GetDeviceName(id) + u'\t' + (device ? device->comment : QString());
    }
    return lines;
}

/// The index of the chosen line, or -1.
int RunChooser(const Text& title, const QStringList& lines)
{
    qsizetype longest = 0;
    for (const QString& line : lines)
        longest = std::max(longest, line.indexOf(u'\t'));
    XSelectionDialog dialog(title);
    dialog.entries = lines;
    dialog.tabStops = {static_cast<int>(longest) * TabQuartersPerCharacter};
    dialog.SetInitialSize(ChooserSize.width(), ChooserSize.height());
    return dialog.DoModal() == IdOk ? dialog.index : -1;
}

int ChooseDevice(const ConfigSession& session)
{
    const QStringList lines = DeviceLines(session);
    QStringList sorted = lines;
    sorted.sort(Qt::CaseInsensitive);
    return static_cast<int>(lines.indexOf(sorted.value(RunChooser(text::SelectDevice, sorted))));
}

int ChooseInput(const DeviceInterfaceData& device)
{
    QStringList lines;
    for (const QString& name : device.channelNames)
        lines << name + u'\t' + device.setupItems.value(lines.size());
    return RunChooser(text::SelectChannel, lines);
}

void ChooseMarks(ConfigSession& session)
{
    CProject& project = *session.editProject;
    SelectLinesOptions options;
    options.flags = {SelectLinesFlag::OfferUnselect};
    if (HasChannelGroups(project))
        options.extraButtonText = text::Group;
    session.channelMarks.resize(project.channels.Count());
    if (ShowSelectLinesDialog(session.channelMarks, project.channels.Count(), options).byExtraButton)
        session.channelMarks = SelectChannelsByGroup(project);
}

void SetInputs(ConfigSession& session)
{
    const std::vector<DeviceId> devices = GetMarkedDevices(session);
    QStringList names;
    for (const DeviceId device : devices)
        names << GetDeviceName(device);
    const int chosen =
        names.size() > 1 ? RunSelectionWindow(names, text::GridBlockDevice) : static_cast<int>(names.size()) - 1;
    if (chosen < 0)
        return;
    const QStringList inputs = session.Describe(devices[chosen])->channelNames;
    if (const int input = RunSelectionWindow(inputs, text::GridBlockInput); input >= 0)
        SetMarkedInputs(session, devices[chosen], inputs[input]);
}

void SetAlarms(ConfigSession& session)
{
    const RequestResult kind =
        ShowRequestDialog(text::ZelkMessage, text::GridAlarmBlockKind, text::Copy, text::GridSetValues);
    if (kind == REQ_YES) {
        if (const Channel* source = SelectChannels(*session.editProject, LoadResourceText(text::GridSourceChannel)))
            CopyAlarmsToMarked(session, *source);
    } else if (kind == REQ_NO) {
        if (const auto changes = Connected<SettingsDialogs>().AskAlarmValues(session.Access()))
            SetMarkedAlarmValues(session, *changes);
    }
}

using ChannelChange = std::function<void(Channel&)>;

/// The change that writes the value which the user gives; empty when cancelled.
ChannelChange AskChange(ConfigSession& session, Column column, CellKind kind)
{
    const auto choice = [&session, column](int index) {
        return [&session, column, index](Channel& channel) { SetCellChoice(session, channel, column, index); };
    };
    if (column == Column::Marker) {
        if (MarkerDialog dialog; dialog.DoModal() == IdOk)
            return choice(dialog.marker);
    } else if (column == Column::Options) {
        if (ChannelOptions options; DialogChannelOptions(options).DoModal() == IdOk)
            return [=, &session](Channel& channel) { SetChannelOptions(session, channel, options); };
    } else if (kind == CellKind::Color) {
        if (const std::optional<Color> color = AskColor(*session.editProject, Color{}))
            return [=, &session](Channel& channel) { SetChannelColor(session, channel, *color); };
    } else if (kind == CellKind::Check) {
        if (const std::optional<bool> checked = RunCheckDialog())
            return [=, &session](Channel& channel) { SetCellCheck(session, channel, column, *checked); };
    } else if (kind == CellKind::List) {
        if (const int index = RunSelectionWindow(GetColumnChoices(session, column)); index >= 0)
            return choice(index);
    } else if (kind == CellKind::Text) {
        if (const auto entered = ShowInputWindow({.maxLength = GetCellTextLimit(*session.editProject, column)}))
            return [=, &session](Channel& channel) { SetCellText(session, channel, column, *entered); };
    } else if (kind == CellKind::EditableList) {
        const RequestResult way =
            ShowRequestDialog(text::ZelkMessage, text::GridModificationKind, text::GridPlainText, text::GridSelection);
        if (way != REQ_CANCEL)
            return AskChange(session, column, way == REQ_YES ? CellKind::Text : CellKind::List);
    }
    return {};
}

} // namespace

void EditCellInDialog(ConfigSession& session, Channel& channel, ConfigColumn column)
{
    if (column == Column::Alarm) {
        EditChannelAlarms(session, channel);
    } else if (column == Column::Output) {
        if (DialogChannelOutput(*session.editProject, channel, session.document->IsMeasuring()).DoModal() == IdOk)
            session.SetModified();
    } else if (column == Column::Options) {
        if (ChannelOptions options = GetChannelOptions(channel); DialogChannelOptions(options).DoModal() == IdOk)
            SetChannelOptions(session, channel, options);
    } else if (const std::optional<Color> color = AskColor(*session.editProject, channel.settings.color)) {
        SetChannelColor(session, channel, *color);
    }
}

void RunCellChooser(ConfigSession& session, Channel& channel, ConfigColumn column)
{
    if (column == Column::Device)
        SetCellChoice(session, channel, column, ChooseDevice(session));
    else if (const DeviceInterfaceData* device = session.Describe(DeviceOf(channel)))
        SetCellChoice(session, channel, column, ChooseInput(*device));
}

void RunBlockOperation(ConfigSession& session, ConfigColumn column)
{
    if (!MayRunBlockOperation(session, column))
        return;
    if (column == Column::Number) {
        ChooseMarks(session);
    } else if (column == Column::Device) {
        if (const int index = RunSelectionWindow(DeviceLines(session).replaceInStrings("\t", "  ")); index >= 0)
            SetMarkedDevices(session, session.deviceChoices[index]);
    } else if (column == Column::Input) {
        SetInputs(session);
    } else if (column == Column::Alarm) {
        SetAlarms(session);
    } else if (column == Column::Output) {
        if (const Channel* source = SelectChannels(*session.editProject, LoadResourceText(text::GridSourceChannel)))
            CopyOutputsToMarked(session, *source);
    } else if (const ChannelChange change = AskChange(session, column, GetCellKind(session, column))) {
        for (Channel* channel : session.MarkedChannels())
            change(*channel);
    }
}
