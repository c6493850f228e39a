#include "features/batch/database/batch_file_info.h"

#include "common/numbers/crc16.h"
#include "common/strings/identifiers.h"
#include "engine/hooks/batch_info.h"
#include "features/batch/tagged_text.h"

namespace {

constexpr char BatchHead[] = "#BATCH\r\n";
constexpr char DirectoryHead[] = "#DIRECTORY\r\n";
constexpr char CrcTag[] = "#CRC:";

struct TextTag {
    const char* tag;
    QString BatchFileInfo::*member;
};

constexpr TextTag TextTags[] = {
    {"F", &BatchFileInfo::path},        {"D", &BatchFileInfo::directory},  {"AFR", &BatchFileInfo::name},
    {"B", &BatchFileInfo::batchText},   {"LN", &BatchFileInfo::lotNumber}, {"U", &BatchFileInfo::unit},
    {"P", &BatchFileInfo::projectPath},
};

QByteArray Sealed(const QByteArray& lines)
{
    return lines + FormatBytes("%s%04X\r\n", CrcTag, ComputeCrc16(lines));
}

bool IsSound(const QByteArray& entry, const char* head)
{
    const qsizetype seal = entry.lastIndexOf(CrcTag);
    return entry.startsWith(head) && seal > 0 && Sealed(entry.first(seal)) == entry;
}

void ReadLine(const TaggedLine& line, BatchFileInfo& record)
{
    for (const TextTag& text : TextTags) {
        if (line.tag == text.tag)
            record.*text.member = line.TextAt(0);
    }
    if (line.tag == "G") {
        record.guid = ParseGuid(line.TextAt(0));
    } else if (line.tag == "T") {
        record.startTime = line.NumberAt(0);
        record.endTime = line.NumberAt(1);
    } else if (line.tag == "S") {
        record.signatures = line.FlagAt(0);
        record.mustBeSigned = line.FlagAt(1);
    } else if (line.tag == "I") {
        record.identifiers.push_back({line.TextAt(0), line.TextAt(1), line.IntAt(2)});
    }
}

} // namespace

BatchFileInfo MakeBatchFileInfo(const BatchInfo& batch)
{
    BatchFileInfo record;
    record.guid = batch.guid;
    record.path = batch.path;
    record.name = batch.name;
    record.batchText = batch.batchText;
    record.lotNumber = batch.lotNumber;
    record.unit = batch.unitName;
    record.projectPath = batch.projectPath;
    record.startTime = batch.startTime;
    record.endTime = batch.endTime;
    record.signatures = record.mustBeSigned = batch.signatures.enabled;
    for (const BatchField& field : batch.fields) {
        if (!field.caption.isEmpty())
            record.identifiers.push_back(
                {field.caption, field.value, field.toDevices ? BatchFileIDInfo::DeviceLineFlag : 0});
    }
    return record;
}

QByteArray FormatBatchEntry(const BatchFileInfo& record)
{
    QByteArray lines = BatchHead + FormatTaggedLine("G", {FormatGuid(record.guid)});
    for (const TextTag& text : TextTags)
        lines += FormatTaggedLine(text.tag, {record.*text.member});
    lines += FormatTaggedLine("T", {record.startTime, record.endTime});
    lines += FormatTaggedLine("S", {record.signatures, record.mustBeSigned});
    for (const BatchFileIDInfo& identifier : record.identifiers)
        lines += FormatTaggedLine("I", {identifier.name, identifier.value, identifier.flag});
    return Sealed(lines);
}

QByteArray FormatDirectoryEntry(const BatchDirectoryInfo& directory)
{
    return Sealed(DirectoryHead + FormatTaggedLine("D", {directory.path, directory.text}));
}

QByteArrayList SplitBatchEntries(const QByteArray& text)
{
    QByteArrayList entries;
    qsizetype start = 0;
    const auto endEntryAt = [&](qsizetype end) {
        if (end > start)
            entries += text.sliced(start, end - start);
        start = end;
    };
    for (qsizetype at = 0; at < text.size();) {
        const qsizetype lineFeed = text.indexOf('\n', at);
        const qsizetype next = lineFeed < 0 ? text.size() : lineFeed + 1;
        const QByteArrayView line = QByteArrayView(text).sliced(at, next - at);
        // A head also counts where the line end before it was lost, so that one fault spoils one entry.
        for (const QByteArrayView head : {QByteArrayView(BatchHead), QByteArrayView(DirectoryHead)}) {
            if (line.endsWith(head) && (line.size() == head.size() || line.startsWith(CrcTag)))
                endEntryAt(next - head.size());
        }
        if (line.startsWith(CrcTag) && start <= at)
            endEntryAt(next);
        at = next;
    }
    endEntryAt(text.size());
    return entries;
}

BatchFileInfo ParseBatchEntry(const QByteArray& entry)
{
    BatchFileInfo record;
    for (const TaggedLine& line : ParseTaggedLines(entry))
        ReadLine(line, record);
    record.damaged = !IsSound(entry, BatchHead);
    return record;
}

std::optional<BatchDirectoryInfo> ParseDirectoryEntry(const QByteArray& entry)
{
    if (!IsSound(entry, DirectoryHead))
        return std::nullopt;
    const TaggedLine line = ParseTaggedLines(entry).at(1);
    return BatchDirectoryInfo{line.TextAt(0), line.TextAt(1)};
}
