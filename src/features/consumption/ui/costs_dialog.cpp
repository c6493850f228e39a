#include "features/consumption/ui/costs_dialog.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/events/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "features/consumption/definitions.h"
#include "features/consumption/texts.h"
#include "features/export/export_job.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "workbench/dialogs/settings_controls.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/texts.h"

#include <QScopeGuard>
#include <QScopedValueRollback>

namespace {

bool AskDate(TimeValue& date)
{
    TimeValue end = date;
    return RunTimeDialog(date, end, {.flags = {TimeDialogFlag::SinglePoint, TimeDialogFlag::DateOnly}});
}

bool AskTimeOfDay(int& seconds)
{
    DialogTimePoint dialog(text::MessageTimeColumn);
    dialog.hours = seconds / SecondsPerHour;
    dialog.minutes = seconds % SecondsPerHour / SecondsPerMinute;
    dialog.seconds = seconds % SecondsPerMinute;
    if (dialog.DoModal() != IdOk)
        return false;
    seconds = dialog.hours * SecondsPerHour + dialog.minutes * SecondsPerMinute + dialog.seconds;
    return true;
}

std::vector<ConsumptionCostsTypeInfo> StandardTypes()
{
    const ConsumptionCostsValueInfo value{MakeTimeValue({.year = 2014})};
    std::vector<ConsumptionCostsTypeInfo> types;
    for (const Text name : {text::CostTypeCurrent, text::CostTypeWater, text::CostTypeGas})
        types.push_back({.name = LoadResourceText(name), .values = {value}});
    return types;
}

QString TypeEntry(const ConsumptionCostsTypeInfo& type)
{
    return type.name + "   " + type.comment;
}

void EditServerCosts(CProject& project)
{
    RemoteConsumption& server = Connected<RemoteConsumption>();
    const QString file = MakeTempFileName();
    const auto cleanUp = qScopeGuard([&file] { RemoveFile(file); });
    const RemoteAnswer answer = server.FetchCostFile(project, file, true);
    if (answer == RemoteAnswer::InUse || answer == RemoteAnswer::Failed)
        return ServiceMessage(answer == RemoteAnswer::InUse ? text::EventFileInUse : text::OperationFailed);

    const auto costs = answer == RemoteAnswer::Missing ? ConsumptionCosts() : ReadConsumptionCosts(file);
    const bool edited = costs && DialogConsumptionCosts(*costs, file).DoModal() == IdOk;
    const bool sent = edited && server.SendCostFile(project, file);
    if (!sent)
        server.ReleaseCostFile(project);
    if (!costs || (edited && !sent))
        ServiceMessage(text::OperationFailed);
}

} // namespace

/// The prices of one cost type, which it changes in place.
class CCListCtrl : public XListCtrl {
public:
    explicit CCListCtrl(std::function<ConsumptionCostsTypeInfo*()> type) : m_type(std::move(type))
    {
        gridLines = keyboardNavigation = true;
        headerChecks = false;
        AddColumn("#", 50, Qt::AlignHCenter);
        AddColumn(LoadResourceText(text::CostValidDate), 120);
        AddColumn(LoadResourceText(text::Costs), 90);
        AddColumn(LoadResourceText(text::MessageTimeColumn), 90);
        AddColumn(Format("%s2", text::ProjectActive), 70, Qt::AlignHCenter);
        AddColumn(Format("%s2", text::Costs), 90);
        AddColumn(Format("%s2", text::MessageTimeColumn), 90);
    }

    void FillValueList()
    {
        DeleteAllRowsAndData();
        if (!m_type())
            return;
        for (const ConsumptionCostsValueInfo& value : m_type()->values) {
            const auto& [first, second] = value.tariffs;
            const int row = AddRow({QString::number(GetItemCount() + 1),
                                    FormatDateTime(value.validFrom, TimeLayout::Date),
                                    FloatToString(static_cast<float>(first.costs)),
                                    FormatElapsedTime(first.start),
                                    {},
                                    FloatToString(static_cast<float>(second.costs)),
                                    FormatElapsedTime(second.start)});
            SetCellCheck(row, NumberColumn, 0);
            SetCellCheck(row, Active2Column, second.active);
            for (const int column : {DateColumn, TimeColumn, Time2Column})
                SetCellButton(row, column, ButtonZone::RightEnd);
            for (const int column : {CostsColumn, Costs2Column})
                SetCellEditable(row, column);
        }
    }

    void RemoveCheckedValues()
    {
        CommitEdit();
        for (int row = GetItemCount() - 1; row >= 0; --row) {
            if (IsCellChecked(row, NumberColumn))
                m_type()->values.erase(m_type()->values.begin() + row);
        }
        FillValueList();
    }

protected:
    bool OnCellButton(int row, int column, QString& text) override
    {
        if (column == DateColumn) {
            EditDate(row);
            return false;
        }
        int& start = TariffOf(row, column).start;
        const bool changed = AskTimeOfDay(start);
        text = FormatElapsedTime(start);
        return changed;
    }

    bool OnCellEditEnd(int row, int column, QString& text) override
    {
        bool isNumber = true;
        const double costs = ParseFloatValue(text, &isNumber);
        if (isNumber)
            TariffOf(row, column).costs = static_cast<float>(costs);
        else
            text.clear();
        return true;
    }

    void OnCellCheckChanged(int row, int column, bool checked) override
    {
        if (column == Active2Column)
            TariffOf(row, column).active = checked;
    }

    bool OnColumnClick(int column) override { return column == NumberColumn; }

private:
    enum Column {
        NumberColumn,
        DateColumn,
        CostsColumn,
        TimeColumn,
        Active2Column,
        Costs2Column,
        Time2Column
    };

    Tariff& TariffOf(int row, int column) { return m_type()->values.at(row).tariffs[column >= Active2Column ? 1 : 0]; }

    void EditDate(int row)
    {
        ConsumptionCostsTypeInfo& type = *m_type();
        ConsumptionCostsValueInfo value = type.values.at(row);
        if (!AskDate(value.validFrom))
            return;
        type.values.erase(type.values.begin() + row);
        type.Insert(value);
        FillValueList();
    }

    std::function<ConsumptionCostsTypeInfo*()> m_type;
};

DialogConsumptionCosts::DialogConsumptionCosts(ConsumptionCosts preset, QString fixedFile)
    : XDialog("Cost definition for energy and resource consumption"), m_costs(std::move(preset)),
      m_fixedFile(std::move(fixedFile)), m_folder(Settings()->folders.costs)
{
    SetInitialSize(660, 540);
    if (m_costs.types.empty())
        m_costs.types = StandardTypes();
    AddTypeControls();
    AddValueControls();
    m_folderEdit =
        AddPathField(Body().Group("Directory for cost definition file:"), IdFolder, IdBrowse, {}, m_folder, [] {
            return SelectFolder();
        }).EnabledIf([this] { return m_fixedFile.isEmpty(); });
    Body().Edit(IdCurrency, "Currency:", m_costs.currency).Width(10);
    FillTypeList(0);
}

ConsumptionCostsTypeInfo* DialogConsumptionCosts::CurrentType()
{
    return m_current >= 0 && m_current < std::ssize(m_costs.types) ? &m_costs.types[m_current] : nullptr;
}

void DialogConsumptionCosts::AddTypeControls()
{
    const Condition hasType([this] { return CurrentType() != nullptr; });
    Form form = Body();
    m_types = form.Add(IdTypes, new XComboBox, "Current cost type:").Width(40).EnabledIf(hasType);
    connect(m_types, &QComboBox::currentIndexChanged, SignalContext(), [this] { SelectType(); });
    Form buttons = form.Row();
    buttons.Button(IdAddType, "Add cost type", [this] {
        m_list->CommitEdit();
        m_costs.types.push_back({.name = LoadResourceText(text::GridType), .values = {{GetLocalTimeSeconds()}}});
        FillTypeList(static_cast<int>(m_costs.types.size()) - 1);
    });
    const auto deleteType = [this] {
        m_list->CommitEdit();
        m_costs.types.erase(m_costs.types.begin() + m_current);
        FillTypeList(0);
    };
    buttons.Button(IdDeleteType, "Delete cost type", deleteType).EnabledIf(hasType);
    buttons.Stretch();
    m_name = form.Edit(IdName, "Name:").EnabledIf(hasType).OnChange([this] { StoreTypeEdits(); });
    m_comment = form.Edit(IdComment, "Comment:").EnabledIf(hasType).OnChange([this] { StoreTypeEdits(); });
}

void DialogConsumptionCosts::AddValueControls()
{
    const Condition hasType([this] { return CurrentType() != nullptr; });
    m_list = Body().Add(IdValues, new CCListCtrl([this] { return CurrentType(); })).EnabledIf(hasType);
    Form buttons = Body().Row();
    buttons.Button(IdInsertValue, "Insert value...", [this] { InsertValue(); }).EnabledIf(hasType);
    const auto removeValues = [this] {
        m_list->RemoveCheckedValues();
        UpdateRules();
    };
    buttons.Button(IdRemoveValues, "Remove value(s)", removeValues).EnabledIf([this] {
        return CurrentType() && !CurrentType()->values.empty();
    });
    buttons.Stretch();
}

void DialogConsumptionCosts::FillTypeList(int selection)
{
    const QSignalBlocker blocker(m_types);
    m_types->clear();
    for (const ConsumptionCostsTypeInfo& type : m_costs.types)
        m_types->addItem(TypeEntry(type));
    m_types->setCurrentIndex(selection);
    SelectType();
}

void DialogConsumptionCosts::SelectType()
{
    m_list->CommitEdit();
    m_current = m_types->currentIndex();
    const ConsumptionCostsTypeInfo shown = CurrentType() ? *CurrentType() : ConsumptionCostsTypeInfo();
    const QSignalBlocker nameBlocker(m_name), commentBlocker(m_comment);
    m_name->setText(shown.name);
    m_comment->setText(shown.comment);
    m_list->FillValueList();
    UpdateRules();
}

void DialogConsumptionCosts::StoreTypeEdits()
{
    if (ConsumptionCostsTypeInfo* type = CurrentType()) {
        type->name = m_name->text();
        type->comment = m_comment->text();
        m_types->setItemText(m_current, TypeEntry(*type));
    }
}

void DialogConsumptionCosts::InsertValue()
{
    m_list->CommitEdit();
    if (ConsumptionCostsValueInfo value{GetLocalTimeSeconds()}; AskDate(value.validFrom)) {
        CurrentType()->Insert(value);
        m_list->FillValueList();
        UpdateRules();
    }
}

/// Several computers may share a directory, and the others' prices must not be lost when one more joins them.
bool DialogConsumptionCosts::SettleWithFileThere(const QString& file)
{
    const std::optional<ConsumptionCosts> present = ReadConsumptionCosts(file);
    if (!present || *present == m_costs)
        return true;
    const RequestResult answer =
        ShowRequestDialog(text::ZelkMessage, "This directory already has a cost definition.", "Use it", "Replace it");
    if (answer == REQ_YES)
        m_costs = *present;
    return answer == REQ_YES || answer == REQ_NO;
}

bool DialogConsumptionCosts::OnValidate()
{
    m_list->CommitEdit();
    if (m_fixedFile.isEmpty() && m_folder.trimmed().isEmpty())
        return Refuse(m_folderEdit, "Please enter a directory for the cost definition file.");
    const QString formerFile = GetProgramPath(ProgramPath::ResourceCosts);
    const QString ownFile = JoinPath(m_folder, GetFileNameOfPath(formerFile));
    if (m_fixedFile.isEmpty() && !IsSamePath(ownFile, formerFile) && !SettleWithFileThere(ownFile))
        return false;
    const QString file = m_fixedFile.isEmpty() ? ownFile : m_fixedFile;
    if (ReadConsumptionCosts(file) != m_costs && !SaveConsumptionCosts(m_costs, file))
        return Refuse(m_folderEdit, DescribeWriteError(file));
    if (m_fixedFile.isEmpty()) {
        SetConsumptionCosts(m_costs);
        ChangeSettings([this](BaseConfigInfo& settings) { settings.folders.costs = m_folder; });
        SaveBaseConfig();
    }
    return true;
}

void EditConsumptionCosts(CProject& project)
{
    static bool isOpen = false;
    if (isOpen)
        return ServiceMessage(text::EventFileInUse);
    const QScopedValueRollback open(isOpen, true);
    if (project.IsRemoteView())
        return EditServerCosts(project);
    LoadConsumptionCosts(); // Another computer may have changed them since.
    DialogConsumptionCosts(GetConsumptionCosts()).DoModal();
}
