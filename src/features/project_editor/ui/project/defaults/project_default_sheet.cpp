#include "features/project_editor/ui/project/defaults/project_default_sheet.h"

#include "common/format.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "features/project_editor/ui/project/defaults/trend_page.h"
#include "features/project_editor/ui/project/defaults/user_curves_page.h"
#include "features/project_editor/ui/project/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"

#include <QHeaderView>

namespace {

constexpr std::array<const char*, PrintLayoutSlotCount> LayoutSlotNames{
    "Offline graphic",   "Export",      "Statistic",    "Project configuration", "Offline numeric", "Alarm history",
    "Project event log", "Online text", "Online trend", "Resource analysis",     "Resource report"};

constexpr int PathColumn = 1;

class PDLayoutListCtrl : public DialogListCtrl {
protected:
    bool OnCellButton(int, int, QString& text) override
    {
        text = SelectPrinterLayoutFile();
        return !text.isEmpty();
    }
};

} // namespace

PDLayoutDialog::PDLayoutDialog(std::array<QString, PrintLayoutSlotCount>& layouts)
    : XPropertyPage("Default print layouts")
{
    SetHelpContext(text::ProjectDefaultsTopic.id);
    const auto list = Body().Add(IdList, new PDLayoutListCtrl);
    list->AddColumn("File type", 140);
    list->AddColumn("Directory", 415);
    list->horizontalHeader()->setStretchLastSection(true);
    for (int slot = 0; slot < PrintLayoutSlotCount; ++slot) {
        list->AddRow({LayoutSlotNames[slot], layouts[slot]});
        list->SetCellEditable(slot, PathColumn);
        list->SetCellButton(slot, PathColumn, ButtonZone::RightEnd);
    }
    AddExchange({}, [list, &layouts] {
        list->CommitEdit();
        for (int slot = 0; slot < PrintLayoutSlotCount; ++slot)
            layouts[slot] = list->GetCellText(slot, PathColumn);
    });
}

DialogPDZM::DialogPDZM(ZeroMeasurementSettings& settings, bool editable) : XPropertyPage("Reference measurements")
{
    QStringList lines{"No offset computation"};
    QString active = lines.front();
    for (int index = 0; index < std::ssize(settings.records); ++index) {
        const ZMInfo& record = settings.records[index];
        lines += Format("%s %s", FormatDateTime(record.time), record.name);
        if (index == settings.selected)
            active = Format("%s - %s", FormatDateTime(record.time), record.name);
    }
    const Bound<int> row{[&settings] { return settings.selected + 1; },
                         [&settings](int chosen) { settings.selected = std::max(chosen, 0) - 1; }};
    Body().List(IdList, {}, row, lines).SetEnabled(editable);
    Body().Label(Format("%s: %s", "Active offset values", active), IdActive);
}

ProjectDefaultSheet::ProjectDefaultSheet(const SettingsAccess& access)
    : XPropertySheet(text::DefaultSheetCaption), settings(access.edited.settings)
{
    MakePage<PDLayoutDialog>(settings.defaultPrintLayouts);
    MakePage<DialogPDTrend>(access, settings);
    if (!access.edited.IsRemoteView() && !settings.zeroMeasurement.records.empty())
        MakePage<DialogPDZM>(settings.zeroMeasurement, access.mayEditBase);
    curvesPage =
        &MakePage<DialogUserCurves>(access.edited, settings, access.mayEditBase && !access.document.IsMeasuring());
}
