#include "features/batch/ui/dialog_batch_input.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "features/batch/file/batch_paths.h"
#include "features/batch/texts.h"

#include <algorithm>

namespace {

constexpr int OtherMaskChosen = 131;
constexpr int MaxInputLength = 250;
constexpr int FieldsPerColumn = 17;
constexpr int DialogWidth = 440;

QString LabelOf(QString caption, bool required)
{
    return caption.replace(u'&', "&&") + (required ? " *:" : ":");
}

} // namespace

DialogBatchInput::DialogBatchInput(const BatchSessionInfo& session, BatchInfo& batch)
    : XDialog(Format("Batch input: %s", batch.unitName)), m_batch(batch), m_mask(session.MaskOf(batch)),
      m_chosenMask(batch.mask)
{
    SetHelpContext(text::BatchFilesTopic.id);
    SetInitialSize(DialogWidth);
    AddMaskChoice(session);
    const bool required = m_mask.allFieldsRequired;
    m_inputs.emplace_back(
        m_mask.batchCaption,
        Body().Edit(IdBatch, LabelOf(m_mask.batchCaption, required), batch.batchText).MaxLength(MaxInputLength));
    if (m_mask.numbering.used) {
        m_inputs.emplace_back(
            m_mask.numberCaption,
            Body().Edit(IdNumber, LabelOf(m_mask.numberCaption, required), batch.lotNumber).MaxLength(MaxInputLength));
    }
    AddFields();
    if (session.HasUnit(batch.unit) && !session.units[batch.unit].configurationScript.isEmpty()) {
        AddButton(IdScript, session.units[batch.unit].configurationButtonCaption,
                  [this] { EndDialog(static_cast<int>(BatchInputResult::RunConfigurationScript)); });
    }
}

void DialogBatchInput::AddMaskChoice(const BatchSessionInfo& session)
{
    std::vector<ChoiceItem> items;
    for (const int index : session.MasksOfUnit(m_batch.unit))
        items.emplace_back(session.masks[index].name, index);
    if (items.size() < 2)
        return;
    const auto choice = Body().ChoiceOfValues(IdMask, "Input mask:", m_chosenMask, items);
    choice.SetEnabled(m_batch.state == BatchState::None || m_batch.state == BatchState::Prepared);
    choice.OnChange([this, choice] {
        m_chosenMask = choice->currentData().toInt();
        EndDialog(OtherMaskChosen);
    });
}

void DialogBatchInput::AddFields()
{
    const auto count = std::ranges::count(m_mask.fields, true, &BatchMaskField::used);
    if (count == 0)
        return;
    Body().Separator();
    std::optional<Form> columns;
    if (count > FieldsPerColumn)
        columns = Body().Row();
    Form form = Body();
    for (int index = 0, placed = 0; index < BatchFieldCount; ++index) {
        const BatchMaskField& field = m_mask.fields[index];
        if (!field.used)
            continue;
        if (columns && placed++ % FieldsPerColumn == 0)
            form = columns->Column();
        const QString label = LabelOf(field.caption, field.required || m_mask.allFieldsRequired);
        QString& value = m_batch.fields[index].value;
        if (!field.hasChoices) {
            m_inputs.emplace_back(field.caption,
                                  form.Edit(IdFirstField + index, label, value).MaxLength(MaxInputLength));
            continue;
        }
        QStringList choices = QStringList{QString()} + field.choices;
        if (!choices.contains(value))
            choices += value;
        m_inputs.emplace_back(field.caption, form.ChoiceOfTexts(IdFirstField + index, label, value, choices));
    }
}

bool DialogBatchInput::OnValidate()
{
    // The batch is named for both.
    const auto refuseMark = [this](const auto& input) {
        return Refuse(input.second, Format("The input \"%s\" must not contain \"~\".", input.first));
    };
    if (m_batch.batchText.contains(AutoFileMark))
        return refuseMark(m_inputs[0]);
    if (m_mask.numbering.used && m_batch.lotNumber.contains(AutoFileMark))
        return refuseMark(m_inputs[1]);
    const std::optional<QString> missing = m_mask.FindMissingInput(m_batch);
    if (!missing)
        return true;
    const auto input = std::ranges::find(m_inputs, *missing, &std::pair<QString, QWidget*>::first);
    return Refuse(input->second, Format("The input \"%s\" is missing or not valid.", *missing));
}

BatchInputResult DialogBatchInput::Ask(const BatchSessionInfo& session, BatchInfo& batch)
{
    for (BatchInfo edited = batch;;) {
        DialogBatchInput dialog(session, edited);
        const int code = dialog.DoModal();
        if (code == IdOk)
            batch = edited;
        if (code != OtherMaskChosen)
            return static_cast<BatchInputResult>(code);
        edited.mask = dialog.m_chosenMask;
        session.MaskOf(edited).Preset(edited, GetLocalTimeSeconds());
        edited.offeredNumber = edited.lotNumber;
    }
}
