#include "drivers/modbus/modbus_settings.h"

#include "common/numbers/stored_number.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

#include <algorithm>

namespace {

constexpr int TextVersion = 2;
constexpr int DefaultSignedness = -1;
constexpr float LowestSigned = -32768;
constexpr float ShortestSamplePeriod = 0.01f;
constexpr float LongestSamplePeriod = 100;

/// An entry as the text has it. What a line leaves out keeps the value of the entry before.
struct StoredEntry {
    ModbusChannelInfo info;
    int format = 0;
    int signedness = 0;
    int outputKind = 0;

    ModbusChannelInfo Resolved(bool signedByDefault) const
    {
        ModbusChannelInfo entry = info;
        entry.format = static_cast<ModbusFormat>(format);
        entry.isSigned = signedness < 0 ? signedByDefault : signedness != 0;
        entry.outputKind = static_cast<ModbusOutputKind>(outputKind);
        return entry;
    }
};

void ReadInput(LocalLinesReader& reader, int version, StoredEntry& entry)
{
    const QByteArray range = reader.TakeLine();
    NumberScanner(range).ReadList(',', entry.info.minimum, entry.info.maximum);
    entry.info.unit = FromStoredText(range).section(u',', 2).left(ModbusChannelInfo::MaxUnitLength);
    if (reader.Peek() == '#') {
        entry.signedness = DefaultSignedness;
        reader.TakeNumbers(entry.info.address, entry.format, entry.signedness, entry.info.divisor);
        if (entry.info.divisor == 0)
            entry.info.divisor = 1;
    }
    if (version > 1) {
        reader.SkipLines(1);
        entry.info.tag = FromStoredText(reader.TakeLine());
        reader.SkipLines(3);
    }
}

void ReadOutput(LocalLinesReader& reader, int version, StoredEntry& entry)
{
    reader.TakeNumbers(entry.info.address, entry.format, entry.signedness, entry.outputKind);
    if (version > 1) {
        reader.SkipLines(1);
        entry.info.tag = FromStoredText(reader.TakeLine());
        entry.info.preset = FromStoredText(reader.TakeLine());
        reader.SkipLines(2);
    }
}

void ReadOptions(LocalLinesReader& reader, ModbusSettings& settings)
{
    if (reader.Peek() != '#')
        return;
    int swapWords = 1;
    reader.TakeNumbers(settings.waitMilliseconds);
    reader.TakeNumbers(swapWords);
    settings.swapWords = swapWords != 0;
    if (reader.Peek() == '#') {
        int signedByDefault = 0;
        int rtu = 0;
        int useFifo = 0;
        reader.TakeNumbers(signedByDefault, rtu, settings.reserved, useFifo, settings.samplePeriod);
        settings.signedByDefault = signedByDefault != 0;
        settings.rtu = rtu != 0;
        settings.useFifo = useFifo != 0;
        settings.samplePeriod = std::clamp(settings.samplePeriod, ShortestSamplePeriod, LongestSamplePeriod);
    }
    if (reader.StartsWith("#1")) {
        reader.SkipLines(1);
        settings.coilsAtStart = FromStoredText(reader.TakeLine());
        settings.coilsAtStop = FromStoredText(reader.TakeLine());
    }
}

} // namespace

int ModbusChannelInfo::RegisterCount() const
{
    switch (format) {
    case ModbusFormat::FLOAT:
    case ModbusFormat::INT32:
    case ModbusFormat::INT32S24:
        return 2;
    case ModbusFormat::MOD10_3:
        return 3;
    case ModbusFormat::MOD10_4:
        return 4;
    default:
        return 1;
    }
}

bool ModbusChannelInfo::HasRawRange() const
{
    return minimum == (isSigned ? LowestSigned : 0) && maximum - minimum == RawSpan;
}

void ModbusChannelInfo::SetRawRange()
{
    minimum = isSigned ? LowestSigned : 0;
    maximum = minimum + static_cast<float>(RawSpan);
}

void ModbusSettings::TakeTestOptions(const ModbusSettings& other)
{
    rtu = other.rtu;
    swapWords = other.swapWords;
    serialFormat = other.serialFormat;
    serialRegister = other.serialRegister;
    editedReadList = other.editedReadList;
}

void ModbusSettings::TakeWhileMeasured(const ModbusSettings& other)
{
    TakeTestOptions(other);
    if (coilsAtStart != other.coilsAtStart)
        coilsAtStart = other.coilsAtStart;
    if (coilsAtStop != other.coilsAtStop)
        coilsAtStop = other.coilsAtStop;
}

void ModbusSettings::Read(LocalLinesReader& reader)
{
    int inputCount = 0;
    int outputCount = 0;
    int version = 0;
    int serial = 0;
    reader.TakeNumbers(inputCount, outputCount, version, serial, serialRegister);
    serialFormat = static_cast<ModbusSerialFormat>(serial);

    StoredEntry entry;
    std::vector<StoredEntry> inputs;
    std::vector<StoredEntry> outputs;
    for (; std::ssize(inputs) < inputCount && !reader.AtEnd(); inputs.push_back(entry))
        ReadInput(reader, version, entry);
    for (; std::ssize(outputs) < outputCount && !reader.AtEnd(); outputs.push_back(entry))
        ReadOutput(reader, version, entry);
    ReadOptions(reader, *this);

    const auto resolve = [this](const std::vector<StoredEntry>& stored) {
        std::vector<ModbusChannelInfo> list;
        for (const StoredEntry& each : stored)
            list.push_back(each.Resolved(signedByDefault));
        return list;
    };
    readList = resolve(inputs);
    writeList = resolve(outputs);
}

void ModbusSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("#%d,%d,%d,%d,%d,0,0,0", readList.size(), writeList.size(), TextVersion, serialFormat, serialRegister);
    for (const ModbusChannelInfo& entry : readList) {
        writer.Line("%s,%s,%s", StoredNumber(entry.minimum, "%g"), StoredNumber(entry.maximum, "%g"), entry.unit);
        writer.Line("#%d,%d,%d,%s,0", entry.address, entry.format, entry.isSigned, StoredNumber(entry.divisor));
        writer.TextLine("0,0,0,0,0");
        writer.TextLine(entry.tag);
        writer.EmptyLines(3);
    }
    for (const ModbusChannelInfo& entry : writeList) {
        writer.Line("#%d,%d,%d,%d,0", entry.address, entry.format, entry.isSigned, entry.outputKind);
        writer.TextLine("0,0,0,0,0");
        writer.TextLine(entry.tag);
        writer.TextLine(entry.preset);
        writer.EmptyLines(2);
    }
    writer.Line("#%d", waitMilliseconds);
    writer.Line("#%d", swapWords);
    writer.Line("#%d,%d,%d,%d,%f,0", signedByDefault, rtu, reserved, useFifo, samplePeriod);
    writer.TextLine("#1,0,0,0,0,0,0");
    writer.TextLine(coilsAtStart);
    writer.TextLine(coilsAtStop);
    writer.EmptyLines(3);
}
