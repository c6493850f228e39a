#include "drivers/universal/ui/ad_command_rows.h"

#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "drivers/universal/ad_editing.h"
#include "drivers/universal/ui/ad_option_dialogs.h"
#include "drivers/universal/ui/texts.h"
#include "workbench/dialogs/texts.h"

#include <QGridLayout>
#include <QScrollBar>
#include <QWheelEvent>

namespace {

constexpr int LongestPosition = 50;
constexpr int LongestLength = 5;
constexpr int RowSpacing = 2;

enum Column {
    NumberColumn,
    TypeColumn,
    NameLabelColumn,
    NameColumn,
    StartLabelColumn,
    StartColumn,
    LengthLabelColumn,
    LengthColumn,
    UnitLabelColumn,
    UnitColumn,
    OptionsColumn
};

QString Caption(const Text& text)
{
    return Format("%s:", text);
}

/// A hidden control keeps its room, so that the columns stand still while the list scrolls.
template <class Control>
Control* Place(QGridLayout& grid, Control* control, int id, int row, int column, int columnSpan = 1)
{
    SetControlId(*control, id);
    QSizePolicy policy = control->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    control->setSizePolicy(policy);
    grid.addWidget(control, row, column, 1, columnSpan);
    return control;
}

XStatic* MakeLabel(const QStringList& possibleTexts)
{
    auto* label = new XStatic;
    label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    for (const QString& text : possibleTexts)
        label->setMinimumWidth(std::max(label->minimumWidth(), label->fontMetrics().horizontalAdvance(text + ' ')));
    return label;
}

XEdit* MakeEdit(int limit)
{
    auto* edit = new XEdit;
    edit->LimitText(limit);
    edit->SetWidthInCharacters(std::min(limit, ADCommandRows::LongestName));
    return edit;
}

bool OffersLibraryCall(ADLineType type, const ADLibrary& library)
{
    if (type == ADLineType::Send)
        return library.Has(ADEntry::DLLSendCmd);
    return library.Has(ADEntry::DLLReceive) || (type == ADLineType::ReadField && library.Has(ADEntry::DLLEvaluate));
}

} // namespace

ADCommandRows::RowIds ADCommandRows::IdsOfRow(int row)
{
    constexpr std::array Types = {3384, 3389, 3391, 3392, 3393, 3394, 3395, 3396, 3397, 3398};
    constexpr std::array Texts = {3399, 3400, 3402, 3403, 3404, 3405, 3406, 3407, 3408, 3409};
    constexpr std::array Options = {3387, 3410, 3411, 3412, 3413, 3414, 3415, 3416, 3417, 3418};
    return {.number = 3374 + row,
            .type = Types.at(row),
            .text = Texts.at(row),
            .nameLabel = 3459 + row,
            .name = 3469 + row,
            .startLabel = 3439 + row,
            .start = 3419 + row,
            .lengthLabel = 3449 + row,
            .length = 3429 + row,
            .unitLabel = 3124 + row,
            .unit = 3479 + row,
            .options = Options.at(row)};
}

void ADCommandRows::Entry::Show(bool visible, const QString& caption, const QString& text) const
{
    label->setText(caption);
    label->setVisible(visible);
    edit->setText(text);
    edit->setCursorPosition(0);
    edit->setVisible(visible);
}

ADCommandRows::ADCommandRows(std::vector<ADCmdInfo>& lines, const ADLibrary& library)
    : m_lines(lines), m_library(library), m_rowArea(new QWidget), m_scrollBar(new QScrollBar(Qt::Vertical))
{
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_rowArea, 1);
    layout->addWidget(m_scrollBar);

    auto* grid = new QGridLayout(m_rowArea);
    grid->setContentsMargins({});
    grid->setVerticalSpacing(RowSpacing);
    grid->setColumnStretch(StartColumn, 1);
    for (int row = 0; row < RowCount; ++row)
        AddRow(*grid, row);

    SetControlId(*m_scrollBar, IdScrollBar);
    m_scrollBar->setRange(0, ADDeviceSettings::LineCount - RowCount);
    m_scrollBar->setPageStep(RowCount);
    m_scrollBar->setFocusPolicy(Qt::TabFocus);
    connect(m_scrollBar, &QScrollBar::valueChanged, this, [this](int firstLine) { ScrollTo(firstLine); });
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    ShowRows();
}

void ADCommandRows::AddRow(QGridLayout& grid, int row)
{
    const RowIds ids = IdsOfRow(row);
    const auto addEntry = [&](int labelId, int editId, int column, const QStringList& captions, int limit) {
        return Entry{Place(grid, MakeLabel(captions), labelId, row, column),
                     Place(grid, MakeEdit(limit), editId, row, column + 1)};
    };
    Row& controls = m_rows[row];
    controls.number = Place(grid, MakeLabel({QString::number(m_lines.size())}), ids.number, row, NumberColumn);
    controls.type = Place(grid, new XComboBox, ids.type, row, TypeColumn);
    controls.type->addItems(UiTexts{text::ADNoOperation, text::ADSendData, text::ADReceiveData,
                                    text::ADEvaluateChannelValue, text::ADWait, text::ADReadField});
    controls.type->forwardWheel = true;
    controls.text =
        Place(grid, MakeEdit(LongestCommand), ids.text, row, NameLabelColumn, OptionsColumn - NameLabelColumn);
    controls.name = addEntry(ids.nameLabel, ids.name, NameLabelColumn,
                             {Caption(text::ScalingNameColumn), Caption(text::ADStartChannel)}, LongestName);
    controls.start = addEntry(ids.startLabel, ids.start, StartLabelColumn, {Caption(text::Start)}, LongestPosition);
    controls.length = addEntry(ids.lengthLabel, ids.length, LengthLabelColumn, {Caption(text::Length)}, LongestLength);
    controls.unit = addEntry(ids.unitLabel, ids.unit, UnitLabelColumn,
                             {Caption(text::Unit), Caption(text::ADEndChannel)}, LongestName);
    controls.options = Place(grid, new XButton("Options..."), ids.options, row, OptionsColumn);
    controls.options->setAutoDefault(false);

    connect(controls.type, &QComboBox::currentIndexChanged, this,
            [this, row](int type) { ChangeType(row, static_cast<ADLineType>(type)); });
    connect(controls.options, &QAbstractButton::clicked, this, [this, row] { EditOptions(row); });
}

void ADCommandRows::ShowRow(int row)
{
    const Row& controls = m_rows[row];
    const ADCmdInfo& line = LineOf(row);
    const ADRowTexts texts = ADFormatRow(line);
    const bool isSeries = line.type == ADLineType::ReadField;
    const bool evaluates = isSeries || line.type == ADLineType::Evaluate;
    const bool libraryEvaluates = m_library.Has(ADEntry::DLLEvaluate);
    const bool hasParameters = libraryEvaluates && line.CallsLibrary();

    const QSignalBlocker blocker(controls.type);
    controls.number->setText(QString::number(m_firstLine + row + 1));
    controls.type->setCurrentIndex(static_cast<int>(line.type));
    controls.text->setText(texts.text);
    controls.text->setCursorPosition(0);
    controls.text->setVisible(line.type == ADLineType::Send);
    const QString nameCaption = evaluates ? Caption(isSeries ? text::ADStartChannel : text::ScalingNameColumn) : "";
    controls.name.Show(evaluates || line.type == ADLineType::Wait, nameCaption, texts.name);
    controls.start.Show(evaluates, hasParameters ? "P1:" : Caption(text::Start), texts.start);
    controls.length.Show(evaluates, hasParameters ? "P2:" : Caption(text::Length), texts.length);
    controls.unit.Show(evaluates, Caption(isSeries ? text::ADEndChannel : text::Unit), texts.unit);
    controls.options->setVisible(line.type == ADLineType::Send || line.type == ADLineType::Receive || isSeries ||
                                 (evaluates && libraryEvaluates));
}

void ADCommandRows::ShowRows()
{
    for (int row = 0; row < RowCount; ++row)
        ShowRow(row);
}

void ADCommandRows::ShowFromFirstLine()
{
    m_firstLine = 0;
    m_scrollBar->setValue(0);
    ShowRows();
}

void ADCommandRows::AllowEditing(bool allowed)
{
    m_rowArea->setEnabled(allowed);
}

void ADCommandRows::wheelEvent(QWheelEvent* event)
{
    m_scrollBar->event(event);
}

bool ADCommandRows::ReadRow(int row)
{
    const Row& controls = m_rows[row];
    return ADParseRow({controls.text->text(), controls.name.edit->text(), controls.start.edit->text(),
                       controls.length.edit->text(), controls.unit.edit->text()},
                      LineOf(row));
}

bool ADCommandRows::ADReadEditorRows()
{
    for (int row = 0; row < RowCount; ++row) {
        // What the user cannot mend must not stand in the way.
        if (!ReadRow(row) && m_rowArea->isEnabled()) {
            ShowMessage(Format(text::InputErrorInLine, row + 1));
            return false;
        }
    }
    return true;
}

void ADCommandRows::ScrollTo(int firstLine)
{
    if (firstLine == m_firstLine)
        return;
    if (ADReadEditorRows()) {
        m_firstLine = firstLine;
        ShowRows();
    } else {
        m_scrollBar->setSliderDown(false);
        m_scrollBar->setValue(m_firstLine);
    }
}

void ADCommandRows::ChangeType(int row, ADLineType type)
{
    ReadRow(row);
    ADCmdInfo& line = LineOf(row);
    line.type = type;
    if (type == ADLineType::Send && line.endMode > ADEndMode::Character)
        line.endMode = ADEndMode::None;
    ShowRow(row);
}

void ADCommandRows::EditOptions(int row)
{
    using LibraryOption = ADSendOptionDialog::LibraryOption;
    ADCmdInfo& line = LineOf(row);
    if (line.type == ADLineType::Evaluate) {
        DialogADEvaluateOptions(line).DoModal();
    } else {
        const bool offered = OffersLibraryCall(line.type, m_library);
        ADSendOptionDialog(line, offered ? LibraryOption::Offered : LibraryOption::Hidden).DoModal();
    }
    // Only now, since the options decide what is a right entry. A wrong one stays as typed.
    if (ReadRow(row))
        ShowRow(row);
}
