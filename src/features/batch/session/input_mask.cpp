#include "features/batch/session/input_mask.h"

#include "common/time/calendar.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace {

bool BeginsNewDay(const BatchNumbering& numbering, TimeValue now)
{
    return numbering.resetAtMidnight && TruncateToDay(numbering.lastTime) != TruncateToDay(now);
}

bool IsNumber(QString text)
{
    bool isNumber = false;
    text.replace(u',', u'.').toDouble(&isNumber);
    return isNumber;
}

void FillDeviceTexts(BatchInfo& batch, bool sendIdentification)
{
    const BatchDeviceTexts before = std::exchange(batch.deviceTexts, {});
    BatchDeviceTexts& texts = batch.deviceTexts;
    texts.sendIdentification = sendIdentification;
    texts.identification = {BatchTextInfo{{}, batch.batchText, true}, BatchTextInfo{{}, batch.lotNumber, true}};
    std::size_t line = 0;
    for (BatchField& field : batch.fields) {
        field.toDevices = field.toDevices && line < texts.comments.size();
        if (!field.toDevices)
            continue;
        const bool sent = before.comments[line].sent && before.comments[line].text == field.value;
        texts.comments[line++] = {field.caption, field.value, true, sent};
    }
}

} // namespace

bool BatchInputMask::IsAvailableFor(int unit) const
{
    return forAllUnits || std::ranges::count(units, unit) > 0;
}

QString BatchInputMask::GetNextBatchNumber(TimeValue now) const
{
    if (!numbering.used || !numbering.autoIncrement)
        return numbering.lastText;
    if (BeginsNewDay(numbering, now))
        return QStringLiteral("1");
    if (!numbering.reserved.empty())
        return QString::number(numbering.reserved.front());
    return QString::number(numbering.lastNumber % std::numeric_limits<int>::max() + 1);
}

void BatchInputMask::ApplyTo(BatchInfo& batch) const
{
    batch.maskName = name;
    batch.printout = printout;
    for (int index = 0; index < BatchFieldCount; ++index) {
        const BatchMaskField& input = fields[index];
        if (input.used)
            batch.fields[index] = {input.caption, batch.fields[index].value, true, input.required || allFieldsRequired,
                                   input.toDevices};
    }
    FillDeviceTexts(batch, sendIdentification);
}

void BatchInputMask::Preset(BatchInfo& batch, TimeValue now) const
{
    batch.batchText = presetText.isEmpty() ? lastBatchText : presetText;
    batch.lotNumber = numbering.used ? GetNextBatchNumber(now) : QString();
    batch.fields = {};
    for (int index = 0; index < BatchFieldCount; ++index) {
        if (fields[index].used && !forgetLastValues)
            batch.fields[index].value = fields[index].lastValue;
    }
    ApplyTo(batch);
}

std::optional<QString> BatchInputMask::FindMissingInput(const BatchInfo& batch) const
{
    if (allFieldsRequired && batch.batchText.trimmed().isEmpty())
        return batchCaption;
    if (allFieldsRequired && numbering.used && batch.lotNumber.trimmed().isEmpty())
        return numberCaption;
    for (int index = 0; index < BatchFieldCount; ++index) {
        const BatchMaskField& input = fields[index];
        const QString value = batch.fields[index].value.trimmed();
        if (input.used && (value.isEmpty() ? input.required || allFieldsRequired : input.numeric && !IsNumber(value)))
            return input.caption;
    }
    return std::nullopt;
}

void BatchInputMask::Remember(const BatchInfo& batch, TimeValue now)
{
    lastBatchText = batch.batchText;
    for (int index = 0; index < BatchFieldCount; ++index)
        fields[index].lastValue = batch.fields[index].value;
    if (!numbering.used)
        return;
    if (BeginsNewDay(numbering, now))
        numbering.reserved.clear();
    bool isNumber = false;
    const int number = batch.lotNumber.toInt(&isNumber);
    if (isNumber && std::erase(numbering.reserved, number) == 0)
        numbering.lastNumber = number;
    numbering.lastText = batch.lotNumber;
    numbering.lastTime = now;
}

void BatchInputMask::TakeNumberBack(const QString& text)
{
    const int number = text.toInt();
    std::vector<int>& reserved = numbering.reserved;
    if (numbering.used && numbering.autoIncrement && number > 0 && number <= numbering.lastNumber &&
        std::ranges::count(reserved, number) == 0)
        reserved.insert(std::ranges::upper_bound(reserved, number), number);
}
