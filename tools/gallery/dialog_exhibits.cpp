#include "common/format.h"
#include "gallery/exhibit_list.h"
#include "toolkit/dialogs/busy_dialogs.h"
#include "toolkit/dialogs/dialog_mark.h"
#include "toolkit/dialogs/input_window.h"
#include "toolkit/dialogs/multi_input_dialog.h"
#include "toolkit/dialogs/request_dialog.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/lists/dialogs/rows_dialog.h"

namespace {

TimeRange SampleRange()
{
    const TimeValue start = MakeTimeValue({.day = 1, .month = 3, .year = 2024, .hour = 8, .fraction = 0.25});
    return {start, start + SecondsPerHour};
}

template <class Dialog, class... Arguments>
void Add(Exhibits& exhibits, const QString& name, Arguments... arguments)
{
    exhibits.push_back({"dialog-" + name, [=] { return std::make_unique<Dialog>(arguments...); }});
}

void AddRequests(Exhibits& exhibits)
{
    const RequestOptions note{.style = RequestStyle::NoCancel, .icon = PromptIcon::Warning};
    Add<XReqDialog>(exhibits, "message", RequestPrompt{"ZELK Message", "Disk full!", {"OK"}, note});
    Add<XReqDialog>(
        exhibits, "message-long",
        RequestPrompt{"ZELK Message", QString("The device did not answer in time. ").repeated(9), {"OK"}, note});
    Add<XReqDialog>(exhibits, "message-many-lines",
                    RequestPrompt{"ZELK Message", QString("Channel not found\n").repeated(80), {"OK"}, note});
    Add<XReqDialog>(
        exhibits, "request",
        RequestPrompt{"ZELK Message", "The project has changed.\nSave it?", {"&Save", "Save &as...", "&Discard"}});
    Add<XReqDialog>(exhibits, "request-count-down",
                    RequestPrompt{"ZELK Message", "Start the measurement?", {"&Yes", "&No"}, {.autoCloseSeconds = 30}});
}

std::unique_ptr<QWidget> Busy()
{
    auto dialog = std::make_unique<XBusyDialog>("Exporting", Flags<BusyFlag>());
    dialog->SetPercent(40);
    dialog->SetText("Scan 4000 of 10000");
    return dialog;
}

template <class Dialog>
std::unique_ptr<QWidget> ListDialog()
{
    auto dialog = std::make_unique<Dialog>();
    dialog->entries = {"1\tTemperature\t°C", "2\tPressure\tbar", "10\tR&D flow\tl/min"};
    dialog->tabStops = {20, 110};
    dialog->description = "Choose from the channels of the project.";
    return dialog;
}

std::unique_ptr<QWidget> TreeSelect()
{
    static std::vector<XTreeSelectInfo> entries;
    entries.clear();
    for (const char* text : {"Recorders", "#~EOS", "Model A", "Model B", "#~EOF", "#~EOS", "Manual entry", "#~EOF"})
        entries.push_back({.text = text});
    auto dialog = std::make_unique<XTreeSelect>("Select device");
    dialog->entries = &entries;
    dialog->secondButtonText = "Details...";
    return dialog;
}

std::unique_ptr<QWidget> MultiInput()
{
    auto dialog = std::make_unique<XMultiInputDialog>();
    for (int number = 1; number <= 18; ++number)
        dialog->entries.push_back({Format("Field %d", number), "Value", 20});
    return dialog;
}

} // namespace

void AddDialogExhibits(Exhibits& exhibits)
{
    AddRequests(exhibits);
    exhibits.push_back({"dialog-busy", Busy});
    for (int animation = 0; animation <= 4; ++animation) {
        Add<XMessageDialog>(exhibits, Format("message-window-%d", animation),
                            MessageWindowPrompt{"ZELK Message", "Preparing device...", animation, 4456});
    }

    Add<XCheckDialog>(exhibits, "check");
    Add<RowsDialog>(exhibits, "rows",
                    RowsPrompt{.columns = {"Device", "Comment"},
                               .rows = {{"Recorder", "Furnace hall"}, {"Logger", "Store"}},
                               .preselected = {1}});
    Add<XSWDialog>(exhibits, "choice", ChoicePrompt{.entries = {"Trend", "Bars", "Numbers"}});
    exhibits.push_back({"dialog-multi-selection", ListDialog<XMSDialog>});
    exhibits.push_back({"dialog-selection", ListDialog<XSelectionDialog>});
    exhibits.push_back({"dialog-tree-select", TreeSelect});
    Add<XSelectDialog>(exhibits, "select-lines",
                       SelectLinesOptions{.flags = {SelectLinesFlag::PresetRange, SelectLinesFlag::OfferUnselect},
                                          .firstLine = 1,
                                          .lastLine = 12});

    Add<XSIDialog>(exhibits, "input",
                   InputPrompt{.flags = XSI_BROWSE, .preset = "Furnace", .hint = "Name of the project"});
    Add<XSIDialog>(exhibits, "input-choices",
                   InputPrompt{.flags = XSI_NARROW, .preset = "bar", .choices = {"bar", "mV"}});
    exhibits.push_back({"dialog-multi-input", MultiInput});

    const TimeRange range = SampleRange();
    Add<TimeDialog>(exhibits, "time", range, TimeDialogOptions{.type = TimeDialogType::Milliseconds});
    Add<TimeDialog>(exhibits, "time-relative", TimeRange{RuntimeZoneOffset, RuntimeZoneOffset + 100000},
                    TimeDialogOptions{.relative = true});
    Add<TimeDialog>(exhibits, "time-point", range, TimeDialogOptions{.flags = TimeDialogFlag::SinglePoint});
    Add<TimeDialog2>(exhibits, "time-seconds");
    Add<TimeDialog3>(exhibits, "time-hours");
    Add<DialogMark>(exhibits, "mark", range.first, range.last);
}
