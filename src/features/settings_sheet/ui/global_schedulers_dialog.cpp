#include "features/settings_sheet/ui/global_schedulers_dialog.h"

#include "engine/settings/files/file_selection.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "workbench/dialogs/scheduler_dialog.h"

namespace {

enum : int {
    IdList = 4049,
    IdAdd = 3512,
    IdDelete = 3279
};

enum Column : int {
    Active,
    Type,
    Cycle,
    Options
};

constexpr int VisibleRows = 10;

QString CycleText(const ScheduleInfo& schedule)
{
    return schedule.IsActive() ? schedule.Describe() : "Not set";
}

} // namespace

DialogGlobalSchedulers::DialogGlobalSchedulers(std::vector<GSInfo> current, QWidget* parent)
    : XDialog("Global schedulers", parent), schedulers(std::move(current)), m_list(new SettingsList(VisibleRows))
{
    m_list->AddColumn("Active", 70, Qt::AlignHCenter);
    m_list->AddColumn("Type", 150);
    m_list->AddColumn("Cycle", 200);
    m_list->AddColumn("Options", 335);
    m_list->StretchColumn(Options);
    m_list->onButton = [this](int row, int column) { return OnCellButton(row, column); };
    Body().Add(IdList, m_list);
    AddExchange([this] { FillList(); }, [this] { StoreList(); });
    AddButton(IdAdd, "Add scheduler", [this] { OnAdd(); });
    AddButton(IdDelete, "Delete scheduler", [this] { OnDelete(); });
}

void DialogGlobalSchedulers::FillList()
{
    const QStringList types = {GlobalSchedulerTypeName(GlobalSchedulerType::Script),
                               GlobalSchedulerTypeName(GlobalSchedulerType::PrintMessageWindow)};
    m_list->DeleteAllRowsAndData();
    for (const GSInfo& entry : schedulers) {
        const int row = m_list->AddRow({QString::number(m_list->GetItemCount() + 1)});
        m_list->SetCellCheck(row, Active, entry.active);
        m_list->SetCellCombo(row, Type, true, types, VisibleRows, static_cast<int>(entry.type));
        m_list->SetCellText(row, Cycle, CycleText(entry.schedule));
        m_list->SetCellButton(row, Cycle, ButtonZone::RightEnd);
        m_list->SetEditableCell(row, Options, entry.fileName);
        m_list->SetCellButton(row, Options, ButtonZone::RightEnd);
    }
}

void DialogGlobalSchedulers::StoreList()
{
    m_list->CommitEdit();
    for (int row = 0; GSInfo & entry : schedulers) {
        entry.active = m_list->IsCellChecked(row, Active);
        entry.type = static_cast<GlobalSchedulerType>(std::max(m_list->FindComboEntry(row, Type), 0));
        entry.fileName = m_list->GetCellText(row++, Options);
    }
}

QString DialogGlobalSchedulers::OnCellButton(int row, int column)
{
    StoreList();
    GSInfo& entry = schedulers.at(row);
    if (column == Options)
        return entry.type == GlobalSchedulerType::Script ? SelectScriptFile() : SelectPrinterLayoutFile();
    DialogScheduler(entry.schedule, this).DoModal();
    return CycleText(entry.schedule);
}

void DialogGlobalSchedulers::OnAdd()
{
    StoreList();
    schedulers.emplace_back().active = true;
    FillList();
}

void DialogGlobalSchedulers::OnDelete()
{
    StoreList();
    std::vector<std::uint8_t> selection;
    SelectLinesOptions options;
    options.caption = "Delete lines";
    if (!ShowSelectLinesDialog(selection, m_list->GetItemCount(), options).applied)
        return;
    for (int row = m_list->GetItemCount() - 1; row >= 0; --row) {
        if (selection.at(row))
            schedulers.erase(schedulers.begin() + row);
    }
    FillList();
}
