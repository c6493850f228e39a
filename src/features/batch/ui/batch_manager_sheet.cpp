#include "features/batch/ui/batch_manager_sheet.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/settings/files/file_selection.h"
#include "features/batch/texts.h"
#include "workbench/dialogs/settings_controls.h"

#include <QHeaderView>
#include <QTabWidget>
#include <QTableWidget>

#include <algorithm>

namespace {

constexpr int MaxTextLength = 100;
constexpr int MaxBatchNumber = 999'999'999;
constexpr QSize DialogSize(820, 620);
constexpr int RowHeight = 22;
constexpr QChar ChoiceSeparator = u';';

QTableWidget* MakeTable(const QStringList& headings, const std::vector<int>& widths)
{
    auto* table = new QTableWidget(0, static_cast<int>(headings.size()));
    table->setHorizontalHeaderLabels(headings);
    for (int column = 0; column < std::ssize(widths); ++column)
        table->setColumnWidth(column, widths[column]);
    table->horizontalHeader()->setStretchLastSection(true);
    table->verticalHeader()->setDefaultSectionSize(RowHeight);
    table->setSelectionMode(QAbstractItemView::SingleSelection);
    table->setWordWrap(false);
    table->setTextElideMode(Qt::ElideMiddle);
    return table;
}

void PutText(QTableWidget& table, int row, int column, const QString& text)
{
    table.setItem(row, column, new QTableWidgetItem(text));
}

void PutTick(QTableWidget& table, int row, int column, bool ticked)
{
    auto* item = new QTableWidgetItem;
    item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable);
    item->setCheckState(ticked ? Qt::Checked : Qt::Unchecked);
    table.setItem(row, column, item);
}

QString TextAt(const QTableWidget& table, int row, int column)
{
    return table.item(row, column)->text().trimmed();
}

bool IsTicked(const QTableWidget& table, int row, int column)
{
    return table.item(row, column)->checkState() == Qt::Checked;
}

QStringList SplitTrimmed(const QString& text, QChar separator)
{
    QStringList parts = text.split(separator);
    for (QString& part : parts)
        part = part.trimmed();
    parts.removeAll(QString());
    return parts;
}

} // namespace

BatchManagerSheet::BatchManagerSheet(BatchSessionInfo edited)
    : XDialog("Batch session"), session(std::move(edited)), m_mask(session.masks.front()), m_tabs(new QTabWidget),
      m_units(MakeTable({"Unit", "Scan only when prepared", "Project"}, {170, 180})),
      m_fields(MakeTable({"Input", "Required", "Number", "To devices", "Choices, separated by ;"}, {200, 80, 80, 90}))
{
    SetHelpContext(text::BatchFilesTopic.id);
    SetInitialSize(DialogSize.width(), DialogSize.height());
    m_fields->setRowCount(BatchFieldCount);
    Body().Add(IdTabs, m_tabs);
    Form general = Body().Tab(*m_tabs, "Session");
    AddFiles(general);
    AddUnits(general.Group("Units:"));

    Form masks = Body().Tab(*m_tabs, "Input masks");
    AddMaskChoice(masks.Row());
    // Before the fields that are bound to the mask load.
    AddExchange([this] { LoadMask(); }, {});
    Form settings = masks.Row();
    AddMaskTexts(settings.Group("Batch:"));
    AddMaskActions(settings.Group("Options:"));
    AddMaskFields(masks);
}

void BatchManagerSheet::AddFiles(Form form)
{
    form.Edit(IdName, "Name:", session.name).MaxLength(MaxTextLength);
    AddPathField(form, IdDatabase, IdBrowseDatabase, "Database:", session.database,
                 [] { return SelectBatchDatabaseFile(FileUse::Save); });
    AddPathField(form, IdFolder, IdBrowseFolder, "Batch directory:", session.folder, [] { return SelectFolder(); });
    AddPathField(form, IdStartScript, IdBrowseStartScript, "Script at batch start:", session.startScript,
                 SelectScriptFile);
    AddPathField(form, IdStopScript, IdBrowseStopScript, "Script at batch stop:", session.stopScript, SelectScriptFile);
    const auto side =
        form.Choice(IdBarSide, "Position of the units:", session.barSide, {"Top", "Bottom", "Left", "Right"});
    form.Beside(side).Check(IdBarFixed, "Fixed size", session.barFixed);
}

void BatchManagerSheet::AddUnits(Form form)
{
    form.Add(IdUnits, m_units);
    const auto hasUnit = [this] { return m_units->currentRow() >= 0; };
    const auto chooseProject = [this] {
        if (const QString path = SelectProjectFileToOpen(); !path.isEmpty())
            PutText(*m_units, m_units->currentRow(), UnitProject, path);
    };
    Form buttons = form.Row();
    buttons
        .Button(
            IdAddUnit, "Add unit...", [this] { AddUnit(); }, Icon::Add)
        .EnabledIf([this] { return m_units->rowCount() < MaxBatchUnits; });
    buttons.Button(IdChooseProject, "Project...", chooseProject, Icon::Open).EnabledIf(hasUnit);
    buttons
        .Button(
            IdRemoveUnit, "Remove", [this] { RemoveUnit(); }, Icon::Remove)
        .EnabledIf(hasUnit);
    buttons.Stretch();
    connect(m_units, &QTableWidget::currentCellChanged, SignalContext(), [this] { UpdateRules(); });
    AddExchange([this] { LoadUnits(); }, [this] { StoreUnits(); });
}

void BatchManagerSheet::AddMaskChoice(Form form)
{
    m_maskChoice = form.Add(IdMasks, new XComboBox, "Input mask:").Width(30);
    connect(m_maskChoice, &QComboBox::activated, SignalContext(),
            [this](int index) { SwitchMask([index] { return index; }); });
    const auto add = [this] {
        session.masks.emplace_back().name = Format("Mask %d", session.masks.size() + 1);
        return static_cast<int>(session.masks.size()) - 1;
    };
    const auto remove = [this] {
        session.masks.erase(session.masks.begin() + m_maskIndex);
        return std::max(m_maskIndex - 1, 0);
    };
    form.Button(
        IdAddMask, "Add", [this, add] { SwitchMask(add); }, Icon::Add);
    form.Button(
            IdRemoveMask, "Remove", [this, remove] { SwitchMask(remove); }, Icon::Remove)
        .EnabledIf([this] { return session.masks.size() > 1; });
    form.Stretch();
}

void BatchManagerSheet::AddMaskTexts(Form form)
{
    BatchNumbering& numbering = m_mask.numbering;
    form.Edit(IdMaskName, "Mask name:", m_mask.name).MaxLength(MaxTextLength);
    form.Edit(IdMaskUnits, "For units:", m_maskUnits)->setPlaceholderText("all, or for example 1, 3");
    form.Edit(IdBatchCaption, "Caption:", m_mask.batchCaption).MaxLength(MaxTextLength);
    form.Edit(IdPreset, "Preset:", m_mask.presetText).MaxLength(MaxTextLength);
    const auto numbers = form.Check(IdUseNumbers, "Use batch numbers", numbering.used);
    form.Edit(IdNumberCaption, "Caption:", m_mask.numberCaption).MaxLength(MaxTextLength).EnabledIf(numbers);
    Form counting = form.Row().EnabledIf(numbers);
    const auto increment = counting.Check(IdAutoIncrement, "Auto increment", numbering.autoIncrement);
    counting.Check(IdMidnightReset, "Reset at midnight", numbering.resetAtMidnight).EnabledIf(increment);
    form.Number(IdLastNumber, "Last number:", numbering.lastNumber).Range(0, MaxBatchNumber).EnabledIf(increment);
}

void BatchManagerSheet::AddMaskActions(Form form)
{
    BatchPrintout& printout = m_mask.printout;
    form.Check(IdAllRequired, "All input fields must be filled", m_mask.allFieldsRequired);
    form.Check(IdForgetValues, "Do not use input values of last batch", m_mask.forgetLastValues);
    form.Check(IdSendIdentification, "Send batch and number to the devices", m_mask.sendIdentification);
    form.Check(IdDeviceRecording, "Start and stop the devices' own recording", m_mask.switchDeviceRecording);
    form.Edit(IdDirectory, "Directory in database tree:", m_mask.directory)->setPlaceholderText("the unit's name");
    Form window = form.Row();
    const auto useWindow = window.Check(IdUseWindowLayout, "Window layout:", printout.useWindowLayout);
    window.Combo(IdWindowLayout, {}, printout.windowLayoutName, Connected<WindowLayouts>().LayoutNames(nullptr))
        .EnabledIf(useWindow);
    Form print = form.Row();
    const auto usePrint = print.Check(IdUsePrintLayout, "Print layout:", printout.usePrintLayout);
    AddPathField(print, IdPrintLayout, IdBrowsePrintLayout, {}, printout.printLayoutPath, SelectPrinterLayoutFile)
        .EnabledIf(usePrint);
}

void BatchManagerSheet::AddMaskFields(Form form)
{
    form.Add(IdFields, m_fields);
    AddExchange({}, [this] { StoreMask(); });
}

void BatchManagerSheet::LoadUnits()
{
    m_units->setRowCount(static_cast<int>(session.units.size()));
    for (int row = 0; row < m_units->rowCount(); ++row) {
        PutText(*m_units, row, UnitName, session.units[row].name);
        PutTick(*m_units, row, UnitWaits, session.units[row].waitsForPreparedBatch);
        PutText(*m_units, row, UnitProject, session.units[row].projectName);
    }
}

void BatchManagerSheet::StoreUnits()
{
    for (int row = 0; row < m_units->rowCount(); ++row) {
        session.units[row].name = TextAt(*m_units, row, UnitName);
        session.units[row].waitsForPreparedBatch = IsTicked(*m_units, row, UnitWaits);
        session.units[row].projectName = TextAt(*m_units, row, UnitProject);
    }
}

void BatchManagerSheet::AddUnit()
{
    const QString path = SelectProjectFileToOpen();
    StoreUnits();
    BatchUnitInfo& unit = session.units.emplace_back();
    unit.projectName = path;
    unit.name = path.isEmpty() ? Format("Unit %d", session.units.size()) : GetFileBaseName(path);
    LoadUnits();
    m_units->setCurrentCell(m_units->rowCount() - 1, UnitName);
}

void BatchManagerSheet::RemoveUnit()
{
    const int removed = m_units->currentRow();
    SwitchMask([&] {
        session.units.erase(session.units.begin() + removed);
        for (BatchInputMask& mask : session.masks) {
            std::erase(mask.units, removed);
            for (int& unit : mask.units)
                unit -= unit > removed ? 1 : 0;
        }
        return m_maskIndex;
    });
}

void BatchManagerSheet::LoadMask()
{
    m_mask = session.masks[m_maskIndex];
    m_maskChoice->clear();
    for (const BatchInputMask& mask : session.masks)
        m_maskChoice->addItem(mask.name);
    m_maskChoice->setCurrentIndex(m_maskIndex);
    QStringList numbers;
    for (const int unit : m_mask.units)
        numbers += QString::number(unit + 1);
    m_maskUnits = m_mask.forAllUnits ? QString() : numbers.isEmpty() ? QStringLiteral("0") : numbers.join(", ");
    for (int row = 0; row < BatchFieldCount; ++row) {
        const BatchMaskField& field = m_mask.fields[row];
        PutText(*m_fields, row, FieldCaption, field.caption);
        PutTick(*m_fields, row, FieldRequired, field.required);
        PutTick(*m_fields, row, FieldNumeric, field.numeric);
        PutTick(*m_fields, row, FieldToDevices, field.toDevices);
        PutText(*m_fields, row, FieldChoices, field.choices.join(QString(ChoiceSeparator) + u' '));
    }
}

void BatchManagerSheet::StoreMask()
{
    m_mask.forAllUnits = m_maskUnits.trimmed().isEmpty();
    m_mask.units.clear();
    for (const QString& number : SplitTrimmed(m_maskUnits, u',')) {
        if (number.toInt() > 0)
            m_mask.units.push_back(number.toInt() - 1);
    }
    for (int row = 0; row < BatchFieldCount; ++row) {
        BatchMaskField& field = m_mask.fields[row];
        field.caption = TextAt(*m_fields, row, FieldCaption);
        field.used = !field.caption.isEmpty();
        field.required = IsTicked(*m_fields, row, FieldRequired);
        field.numeric = IsTicked(*m_fields, row, FieldNumeric);
        field.toDevices = IsTicked(*m_fields, row, FieldToDevices);
        field.choices = SplitTrimmed(TextAt(*m_fields, row, FieldChoices), ChoiceSeparator);
        field.hasChoices = !field.choices.isEmpty();
    }
    if (m_mask.numbering.lastNumber != session.masks[m_maskIndex].numbering.lastNumber)
        m_mask.numbering.reserved.clear();
    session.masks[m_maskIndex] = m_mask;
}

void BatchManagerSheet::SwitchMask(const std::function<int()>& change)
{
    if (!SaveFields())
        return m_maskChoice->setCurrentIndex(m_maskIndex);
    m_maskIndex = change();
    LoadFields();
}

bool BatchManagerSheet::OnValidate()
{
    for (const auto& [text, id] :
         {std::pair(session.name, IdName), {session.database, IdDatabase}, {session.folder, IdFolder}}) {
        if (text.trimmed().isEmpty())
            return Refuse(FindControl(*this, id), "Input must not be empty!");
    }
    session.database = WithFileExtension(session.database.trimmed(), ".bdb");
    for (int index = 0; session.HasUnit(index); ++index) {
        const BatchUnitInfo& unit = session.units[index];
        const auto sharesProject = [&](const BatchUnitInfo& other) {
            return &other != &unit && !unit.projectName.isEmpty() && IsSamePath(other.projectName, unit.projectName);
        };
        if (unit.name.isEmpty() || std::ranges::any_of(session.units, sharesProject))
            return Refuse(FindControl(*this, IdUnits), "Each unit needs a name, and a project of its own.");
        if (session.MasksOfUnit(index).empty())
            return Refuse(FindControl(*this, IdMaskUnits),
                          Format("No input mask is available for the unit %s.", unit.name));
    }
    return true;
}
