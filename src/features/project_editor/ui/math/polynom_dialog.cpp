#include "features/project_editor/ui/math/polynom_dialog.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/system/texts.h"
#include "common/texts.h"
#include "engine/project/model/texts.h"
#include "features/project_editor/ui/math/poly_view.h"
#include "features/project_editor/ui/math/polynom_import_dialog.h"
#include "features/project_editor/ui/math/texts.h"
#include "toolkit/forms/form_table.h"

namespace {

enum Mode : int {
    ByPairs,
    ByCoefficients
};

/// Of pairs and of coefficients: what the first entry of the two lists stands for.
constexpr int SmallestCount = 2;
constexpr int RowsPerSide = 10;
constexpr float MaxWeight = 999;

/// So that the other controls stay where they are when it is hidden.
void KeepRoom(QWidget& widget)
{
    QSizePolicy policy = widget.sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    widget.setSizePolicy(policy);
}

} // namespace

PolynomDialog::PolynomDialog()
    : TableFileDialog({"Polynomials", "Polynom no:", "Save polynomial file", text::PolynomialsFilter, ".pol",
                       AuditAction::PolynomialFileModified})
{
    SetHelpContext(text::PolynomialsTopic.id);
    m_comment = Body().Edit(IdComment, "Comment:").MaxLength(PolynomialRecord::MaxCommentLength).OnChange([this] {
        MarkModified();
    });
    m_mode =
        Body()
            .Radios({}, {}, {{IdPairs, "Based on xy-pairs"}, {IdCoefficients, "Based on coefficients"}}, Qt::Horizontal)
            .OnChange([this] { OnModeChosen(); });
    AddRows();

    Form counts = Body().Row();
    const auto power = counts.Choice(IdPower, "Power:", {}, {}).Width(5);
    FillComboWithNumbers(*power, SmallestCount - 1, PolynomialRecord::MaxCoefficients - 1);
    m_power = power.OnChange([this] { OnPowerChosen(); });
    m_pairCount = counts.Choice(IdPairCount, "Number of xy pairs:", {}, {}).Width(5);
    FillComboWithNumbers(*m_pairCount, SmallestCount, PolynomialRecord::MaxPairs);
    m_pairCount.OnChange([this] { OnPairCountChosen(); });

    AddButton(IdDisplay, "Display", [this] { ShowCurveWindow(); });
    AddButton(IdImport, "Import file", [this] { OnImportFile(); });
}

void PolynomDialog::AddRows()
{
    constexpr int ColumnsPerSide = 1 + ValuesPerRow;
    constexpr std::array Headings{"X value", "Y value", "Weight"};
    constexpr std::array Widths{12, 12, 6};

    FormTable table(*this, Body());
    for (int index = 0; index < PolynomialRecord::MaxPairs; ++index) {
        const int line = 1 + index % RowsPerSide;
        const int firstColumn = index / RowsPerSide * ColumnsPerSide;
        Row& row = m_rows[index];
        row.label = table.Cell(line, firstColumn).Label({}, IdFirstLabel + index);
        row.label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        row.label->setMinimumWidth(fontMetrics().horizontalAdvance("XMax: "));
        for (int value = 0; value < ValuesPerRow; ++value) {
            const int column = firstColumn + 1 + value;
            if (line == 1)
                KeepRoom(*m_headings.emplace_back(table.Cell(0, column).Label(Headings[value])));
            row.edits[value] = table.Cell(line, column)
                                   .Edit(IdFirstValue + ValuesPerRow * index + value, {})
                                   .Width(Widths[value])
                                   .OnChange([this] { MarkModified(); });
            KeepRoom(*row.edits[value]);
        }
    }
}

bool PolynomDialog::ReadTable(const QString& path)
{
    m_table = m_tableAsRead = ReadPolynomialFile(path).value_or(std::vector<PolynomialRecord>());
    return !m_table.empty();
}

bool PolynomDialog::WriteTable(const QString& path) const
{
    return WritePolynomialFile(path, m_table);
}

QString PolynomDialog::CommentOf(int index) const
{
    return m_table.at(index).comment;
}

PolynomDialog::RowContent PolynomDialog::ContentOf(PolynomialRecord& record, int row)
{
    if (record.pairCount > 0) {
        PolynomialPair& pair = record.pairs[row];
        return row < record.pairCount ? RowContent{Format("%d:", row + 1), {&pair.x, &pair.y, &pair.weight}}
                                      : RowContent{};
    }
    if (row < record.coefficientCount)
        return {Format("a%d:", row), {&record.coefficients[row]}};
    const std::array<RowContent, 4> ranges{{{"XMin:", {&record.pairs[0].x}},
                                            {"XMax:", {&record.pairs[0].y}},
                                            {"YMin:", {&record.pairs[1].x}},
                                            {"YMax:", {&record.pairs[1].y}}}};
    const int range = row - RowsPerSide;
    return range >= 0 && range < std::ssize(ranges) ? ranges[range] : RowContent{};
}

void PolynomDialog::ShowRecord()
{
    PolynomialRecord& record = Current();
    m_comment->setText(record.comment);
    for (int index = 0; index < PolynomialRecord::MaxPairs; ++index) {
        const RowContent content = ContentOf(record, index);
        m_rows[index].label->setText(content.label);
        for (int value = 0; value < ValuesPerRow; ++value) {
            XEdit* edit = m_rows[index].edits[value];
            edit->setVisible(content.values[value] != nullptr);
            edit->setText(content.values[value] ? FloatToString(*content.values[value]) : QString());
        }
    }
    for (XStatic* heading : m_headings)
        heading->setVisible(record.pairCount > 0);
    m_pairCount.SetVisible(record.pairCount > 0);
    ShowCounts();
    if (m_curveWindow)
        m_curveWindow->update();
}

void PolynomDialog::ShowCounts()
{
    const QSignalBlocker quiet[] = {QSignalBlocker(m_mode), QSignalBlocker(m_power), QSignalBlocker(m_pairCount)};
    m_mode->SetIndex(Current().pairCount > 0 ? ByPairs : ByCoefficients);
    m_power->setCurrentIndex(Current().coefficientCount - SmallestCount);
    m_pairCount->setCurrentIndex(Current().pairCount - SmallestCount);
}

bool PolynomDialog::StoreRecord()
{
    PolynomialRecord& record = Current();
    if (!CheckRoom(m_comment, m_comment->text(), PolynomialRecord::MaxCommentLength))
        return false;
    record.comment = m_comment->text();
    XEdit* wrong = nullptr;
    for (int index = 0; index < PolynomialRecord::MaxPairs; ++index) {
        const RowContent content = ContentOf(record, index);
        for (int column = 0; column < ValuesPerRow; ++column) {
            XEdit* edit = m_rows[index].edits[column];
            float* value = content.values[column];
            // The shown text has fewer digits than the stored number.
            if (!value || edit->text() == FloatToString(*value))
                continue;
            bool clean = true;
            *value = static_cast<float>(ParseFloatValue(edit->text(), &clean));
            if (!clean && !wrong)
                wrong = edit;
        }
    }
    for (PolynomialPair& pair : std::span(record.pairs).first(record.pairCount))
        pair.weight = std::clamp(pair.weight, 0.0f, MaxWeight);
    if (record.pairCount > 0)
        FitPolynomialRecord(record);
    return !wrong || Refuse(wrong, text::SyntaxError);
}

bool PolynomDialog::MayWrite()
{
    for (int index = 0; index < FormulaTableSize; ++index) {
        PolynomialRecord& record = m_table[index];
        if (record.pairCount == 0 || record == m_tableAsRead[index] || FitPolynomialRecord(record))
            continue;
        GoToRecord(index);
        return Refuse(m_rows[0].edits[0],
                      Format("Polynomial %d: No polynomial of this power can be fitted to these xy pairs.", index + 1));
    }
    return true;
}

void PolynomDialog::OnModeChosen()
{
    PolynomialRecord& record = Current();
    record.comment = m_comment->text();
    if (m_mode->Index() == ByCoefficients) {
        ResetToCoefficients(record, SmallestCount);
        record.coefficients[1] = 1;
    } else {
        record.pairCount = record.coefficientCount = SmallestCount;
        for (int index = 0; index < RowsPerSide; ++index)
            record.pairs[index].x = record.pairs[index].y = static_cast<float>(index);
    }
    MarkForAudit();
    Refresh();
}

void PolynomDialog::OnPowerChosen()
{
    if (!StoreRecord())
        return ShowCounts();
    PolynomialRecord& record = Current();
    record.coefficientCount = m_power->currentIndex() + SmallestCount;
    if (record.pairCount > 0) {
        record.pairCount = std::max(record.pairCount, record.coefficientCount);
        FitPolynomialRecord(record);
    }
    MarkModified();
    Refresh();
}

void PolynomDialog::OnPairCountChosen()
{
    if (!StoreRecord())
        return ShowCounts();
    PolynomialRecord& record = Current();
    record.pairCount = m_pairCount->currentIndex() + SmallestCount;
    record.coefficientCount = std::min(record.coefficientCount, record.pairCount);
    FitPolynomialRecord(record);
    MarkForAudit();
    Refresh();
}

void PolynomDialog::ShowCurveWindow()
{
    if (!StoreRecord())
        return;
    if (!m_curveWindow) {
        m_curveWindow = new PolyView(Format("%03d: %s", CurrentIndex() + 1, Current().comment), *this);
        connect(this, &QDialog::finished, m_curveWindow, &QWidget::close);
    }
    m_curveWindow->ShowPolynomial(Current());
}

void PolynomDialog::OnImportFile()
{
    // What was typed would be lost when the record is shown anew.
    if (!StoreRecord())
        return;
    const QString path =
        ChooseFile({.title = "Import polynomial file", .description = text::AllFilesFilter, .pattern = "*.*"});
    if (path.isEmpty())
        return;
    PolynomialImportSettings settings = LoadPolynomialImportSettings();
    if (DialogPolynomImport(settings).DoModal() != IdOk)
        return;
    SavePolynomialImportSettings(settings);

    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content) {
        WriteLogLine("ImportPolynomial");
        return ServiceMessageText("Import error!");
    }
    const WaitCursor wait;
    if (ImportPolynomials(*content, settings, m_table) > 0)
        MarkForAudit();
    FillRecordList();
    Refresh();
}
