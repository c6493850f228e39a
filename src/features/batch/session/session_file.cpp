// BatchSessionInfo: the ".bms" file.

#include "common/files/file_content.h"
#include "features/batch/session/session_info.h"
#include "features/batch/tagged_text.h"

namespace {

constexpr char FirstLine[] = "ZELK Batch session file";
constexpr char LastTag[] = "END";

QByteArray FormatField(int index, const BatchMaskField& field)
{
    QByteArray text = FormatTaggedLine("FIELD", {index, field.caption, field.used, field.numeric, field.required,
                                                 field.toDevices, field.hasChoices, field.lastValue});
    for (const QString& choice : field.choices)
        text += FormatTaggedLine("CHOICE", {index, choice});
    return text;
}

QByteArray FormatMask(const BatchInputMask& mask)
{
    const BatchNumbering& numbers = mask.numbering;
    const BatchPrintout& printout = mask.printout;
    QByteArray text = FormatTaggedLine("MASK", {mask.name, mask.batchCaption, mask.numberCaption, mask.presetText,
                                                mask.lastBatchText, mask.directory});
    text += FormatTaggedLine("OPTIONS", {mask.forAllUnits, mask.forgetLastValues, mask.allFieldsRequired,
                                         mask.sendIdentification, mask.switchDeviceRecording});
    text += FormatTaggedLine("NUMBERS", {numbers.used, numbers.autoIncrement, numbers.resetAtMidnight,
                                         numbers.lastNumber, numbers.lastText, numbers.lastTime});
    text += FormatTaggedLine("LAYOUTS", {printout.useWindowLayout, printout.windowLayoutName, printout.usePrintLayout,
                                         printout.printLayoutPath});
    for (const int number : numbers.reserved)
        text += FormatTaggedLine("RESERVED", {number});
    for (const int unit : mask.units)
        text += FormatTaggedLine("FORUNIT", {unit});
    for (int index = 0; index < BatchFieldCount; ++index) {
        if (mask.fields[index].used || !mask.fields[index].caption.isEmpty())
            text += FormatField(index, mask.fields[index]);
    }
    return text;
}

/// Fills the variables from the line's fields, in order.
template <class... Variables>
void Take(const TaggedLine& line, Variables&&... variables)
{
    int index = 0;
    const auto take = [&]<class Type>(Type& variable) {
        if constexpr (std::is_same_v<Type, QString>)
            variable = line.TextAt(index++);
        else if constexpr (std::is_same_v<Type, double>)
            variable = line.NumberAt(index++);
        else
            variable = static_cast<Type>(line.IntAt(index++));
    };
    (take(variables), ...);
}

void ReadFieldLine(const TaggedLine& line, BatchInputMask& mask)
{
    int index = line.IntAt(0);
    if (index < 0 || index >= BatchFieldCount)
        return;
    BatchMaskField& field = mask.fields[index];
    if (line.tag == "CHOICE")
        field.choices += line.TextAt(1);
    else
        Take(line, index, field.caption, field.used, field.numeric, field.required, field.toDevices, field.hasChoices,
             field.lastValue);
}

void ReadMaskLine(const TaggedLine& line, BatchInputMask& mask)
{
    BatchNumbering& numbers = mask.numbering;
    BatchPrintout& printout = mask.printout;
    if (line.tag == "MASK")
        Take(line, mask.name, mask.batchCaption, mask.numberCaption, mask.presetText, mask.lastBatchText,
             mask.directory);
    else if (line.tag == "OPTIONS")
        Take(line, mask.forAllUnits, mask.forgetLastValues, mask.allFieldsRequired, mask.sendIdentification,
             mask.switchDeviceRecording);
    else if (line.tag == "NUMBERS")
        Take(line, numbers.used, numbers.autoIncrement, numbers.resetAtMidnight, numbers.lastNumber, numbers.lastText,
             numbers.lastTime);
    else if (line.tag == "LAYOUTS")
        Take(line, printout.useWindowLayout, printout.windowLayoutName, printout.usePrintLayout,
             printout.printLayoutPath);
    else if (line.tag == "RESERVED")
        numbers.reserved.push_back(line.IntAt(0));
    else if (line.tag == "FORUNIT")
        mask.units.push_back(line.IntAt(0));
    else if (line.tag == "FIELD" || line.tag == "CHOICE")
        ReadFieldLine(line, mask);
}

void ReadLine(const TaggedLine& line, BatchSessionInfo& session)
{
    if (line.tag == "SESSION") {
        Take(line, session.name, session.database, session.folder, session.startScript, session.stopScript,
             session.barSide, session.barFixed);
    } else if (line.tag == "UNIT") {
        BatchUnitInfo& unit = session.units.emplace_back();
        Take(line, unit.name, unit.projectName, unit.waitsForPreparedBatch);
    } else if (line.tag == "MASK") {
        ReadMaskLine(line, session.masks.emplace_back());
    } else if (!session.masks.empty()) {
        ReadMaskLine(line, session.masks.back());
    }
}

} // namespace

bool BatchSessionInfo::Load(const QString& path)
{
    const std::vector<TaggedLine> lines = ParseTaggedLines(ReadFileToBuffer(path));
    if (lines.empty() || lines.front().tag != FirstLine || lines.back().tag != LastTag)
        return false;
    BatchSessionInfo session;
    for (const TaggedLine& line : lines)
        ReadLine(line, session);
    if (session.masks.empty() || session.units.size() > MaxBatchUnits)
        return false;
    session.file = path;
    *this = std::move(session);
    return true;
}

bool BatchSessionInfo::Save() const
{
    QByteArray text = QByteArray(FirstLine) + "\r\n";
    text += FormatTaggedLine("SESSION", {name, database, folder, startScript, stopScript, barSide, barFixed});
    for (const BatchUnitInfo& unit : units)
        text += FormatTaggedLine("UNIT", {unit.name, unit.projectName, unit.waitsForPreparedBatch});
    for (const BatchInputMask& mask : masks)
        text += FormatMask(mask);
    return WriteWholeFile(file, text + FormatTaggedLine(LastTag));
}
