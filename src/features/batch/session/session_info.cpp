// A session's units and batches: questions about them, and their status texts.

#include "features/batch/session/session_info.h"

#include "common/strings/identifiers.h"
#include "features/batch/tagged_text.h"

#include <algorithm>

namespace {

BatchInfo ReadBatch(const TaggedLine& line)
{
    BatchInfo batch;
    int field = 0;
    batch.guid = ParseGuid(line.TextAt(field++));
    batch.unit = line.IntAt(field++);
    batch.state = static_cast<BatchState>(line.IntAt(field++));
    batch.mask = line.IntAt(field++);
    batch.startTime = line.NumberAt(field++);
    batch.endTime = line.NumberAt(field++);
    for (QString* text : {&batch.name, &batch.batchText, &batch.lotNumber, &batch.unitName, &batch.path,
                          &batch.projectPath, &batch.dataName})
        *text = line.TextAt(field++);
    return batch;
}

void ReadUnitState(const TaggedLine& line, BatchUnitInfo& unit)
{
    int field = 1;
    unit.projectGuid = ParseGuid(line.TextAt(field++));
    unit.action = line.IntAt(field++);
    unit.colour = line.IntAt(field++);
    for (QString* text :
         {&unit.projectName, &unit.text, &unit.configurationButtonCaption, &unit.configurationScript, &unit.scriptText})
        *text = line.TextAt(field++);
}

} // namespace

bool BatchSessionInfo::IsUnitReady(int unit) const
{
    return active && HasUnit(unit) && (!units[unit].waitsForPreparedBatch || GetWaitingBatchOfUnit(unit) != NoBatch);
}

int BatchSessionInfo::FindBatch(int unit, BatchState state) const
{
    const auto found = std::ranges::find_if(
        batches, [&](const BatchInfo& batch) { return batch.unit == unit && batch.state == state; });
    return found == batches.end() ? NoBatch : static_cast<int>(found - batches.begin());
}

int BatchSessionInfo::GetRecordingBatchOfUnit(int unit) const
{
    return std::max(GetRunningBatchOfUnit(unit), GetStateThreeBatchOfUnit(unit));
}

std::vector<int> BatchSessionInfo::GetUnitBatches(int unit) const
{
    std::vector<int> indexes{GetRecordingBatchOfUnit(unit), GetWaitingBatchOfUnit(unit)};
    std::erase(indexes, NoBatch);
    return indexes;
}

const BatchInfo* BatchSessionInfo::Batch(int index) const
{
    return index >= 0 && index < std::ssize(batches) ? &batches[index] : nullptr;
}

std::vector<int> BatchSessionInfo::MasksOfUnit(int unit) const
{
    std::vector<int> indexes;
    for (int index = 0; index < std::ssize(masks); ++index) {
        if (masks[index].IsAvailableFor(unit))
            indexes.push_back(index);
    }
    return indexes;
}

const BatchInputMask* BatchSessionInfo::GetUnitDefinition(int unit, int position) const
{
    if (const BatchInfo* waiting = Batch(GetWaitingBatchOfUnit(unit)))
        return &MaskOf(*waiting);
    const std::vector<int> available = MasksOfUnit(unit);
    if (available.empty())
        return nullptr;
    return &masks[available[position >= 0 && position < std::ssize(available) ? position : 0]];
}

const BatchInputMask& BatchSessionInfo::MaskOf(const BatchInfo& batch) const
{
    return masks.at(batch.mask >= 0 && batch.mask < std::ssize(masks) ? batch.mask : 0);
}

QByteArray BatchSessionInfo::GetUnitStatusText(int index) const
{
    if (!HasUnit(index)) {
        QByteArray all;
        for (int unit = 0; index == AllUnits && HasUnit(unit); ++unit)
            all += GetUnitStatusText(unit);
        return all;
    }
    const BatchUnitInfo& unit = units[index];
    QByteArray text = FormatTaggedLine("UNIT", {index, FormatGuid(unit.projectGuid), unit.action, unit.colour,
                                                unit.projectName, unit.text, unit.configurationButtonCaption,
                                                unit.configurationScript, unit.scriptText});
    for (const int batch : GetUnitBatches(index))
        text += FormatBatchLines(batches[batch]);
    return text;
}

bool BatchSessionInfo::HandleCommandText(const QByteArray& text)
{
    std::vector<int> named;
    bool allKnown = true;
    for (const TaggedLine& line : ParseTaggedLines(text)) {
        if (line.tag != "UNIT")
            continue;
        const int unit = line.IntAt(0);
        allKnown = allKnown && HasUnit(unit);
        if (!HasUnit(unit))
            continue;
        ReadUnitState(line, units[unit]);
        std::erase_if(batches, [unit](const BatchInfo& batch) { return batch.unit == unit; });
        named.push_back(unit);
    }
    for (const BatchInfo& batch : ParseBatchLines(text, *this)) {
        if (batch.state != BatchState::None && std::ranges::count(named, batch.unit) > 0)
            batches.push_back(batch);
    }
    return allKnown && !named.empty();
}

QByteArray FormatBatchLines(const BatchInfo& batch)
{
    QByteArray text =
        FormatTaggedLine("BATCH", {FormatGuid(batch.guid), batch.unit, batch.state, batch.mask, batch.startTime,
                                   batch.endTime, batch.name, batch.batchText, batch.lotNumber, batch.unitName,
                                   batch.path, batch.projectPath, batch.dataName});
    for (int index = 0; index < BatchFieldCount; ++index) {
        if (const BatchField& field = batch.fields[index]; !field.caption.isEmpty() || !field.value.isEmpty())
            text += FormatTaggedLine("INPUT", {index, field.caption, field.value});
    }
    for (const BatchTextInfo& note : batch.texts)
        text += FormatTaggedLine("TEXT", {note.text, note.marked});
    return text;
}

std::vector<BatchInfo> ParseBatchLines(const QByteArray& text, const BatchSessionInfo& session)
{
    std::vector<BatchInfo> batches;
    for (const TaggedLine& line : ParseTaggedLines(text)) {
        if (line.tag == "BATCH")
            batches.push_back(ReadBatch(line));
        if (batches.empty())
            continue;
        if (const int index = line.IntAt(0); line.tag == "INPUT" && index >= 0 && index < BatchFieldCount)
            batches.back().fields[index] = {line.TextAt(1), line.TextAt(2), true};
        else if (line.tag == "TEXT")
            batches.back().texts.push_back({.caption = {}, .text = line.TextAt(0), .marked = line.FlagAt(1)});
    }
    if (session.masks.empty())
        return {};
    for (BatchInfo& batch : batches)
        session.MaskOf(batch).ApplyTo(batch);
    return batches;
}
