#include "drivers/w750/program/plc_program.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/files/texts.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "common/texts.h"
#include "drivers/w750/program/plc_catalogue.h"
#include "engine/texts.h"

namespace {

constexpr char Identification[] = "#ZELK-PLC";
/// Far beyond any sheet: numbers above it come from a damaged file.
constexpr int LargestNumber = 100'000;

QByteArray StoredLine(QString text)
{
    return ToStoredText(text.replace('\r', ' ').replace('\n', ' ')) + '\n';
}

QByteArray FormatItem(const PLCItem& item)
{
    return FormatBytes("%d,%d,%d,%d,%X,%d,%d,%d,0,0,0\n", static_cast<int>(item.kind), item.functionType,
                       item.rect.left, item.rect.top, item.color, item.step, item.rect.right, item.rect.bottom) +
           StoredLine(item.comment) + StoredLine(item.operand) + '\n';
}

QByteArray FormatModule(const PLCModule& module)
{
    QByteArray text = StoredLine(module.name) + '\n';
    text += FormatBytes("%d,%d,%d,0,0\n", static_cast<int>(module.items.size()),
                        static_cast<int>(module.connections.size()), module.steps.isEmpty() ? 0 : 1);
    if (!module.steps.isEmpty())
        text += StoredLine(module.steps);
    for (const PLCItem& item : module.items)
        text += FormatItem(item);
    for (const PLCItemConnection& wire : module.connections)
        text += FormatBytes("%d,%d,%d,%d,%d,%d,0,0,0,0,0,0,0\n\n\n", wire.outputPin, wire.inputPin,
                            static_cast<int>(wire.outputSide), static_cast<int>(wire.inputSide), wire.sourceItem,
                            wire.targetItem);
    return text;
}

bool IsCredible(const PLCItem& item)
{
    return std::ranges::all_of(
        std::initializer_list<int>{item.rect.left, item.rect.top, item.rect.right, item.rect.bottom, item.step},
        [](int number) { return number >= -LargestNumber && number <= LargestNumber; });
}

bool ReadItem(TextCursor& cursor, PLCItem& item)
{
    const QByteArray line = cursor.TakeLine();
    NumberScanner numbers(line);
    const bool isComplete = numbers.ReadList(',', item.kind, item.functionType, item.rect.left, item.rect.top) == 4 &&
                            numbers.Skip(',') && numbers.ReadHex(item.color) && numbers.Skip(',') &&
                            numbers.ReadList(',', item.step, item.rect.right, item.rect.bottom) == 3;
    item.comment = cursor.TakeText();
    item.operand = cursor.TakeText();
    cursor.SkipLine();
    return isComplete && IsCredible(item);
}

bool ReadConnection(TextCursor& cursor, int itemCount, PLCItemConnection& wire)
{
    const QByteArray line = cursor.TakeLine();
    cursor.SkipLine();
    cursor.SkipLine();
    const auto isItem = [itemCount](int index) { return index >= 0 && index < itemCount; };
    return NumberScanner(line).ReadList(',', wire.outputPin, wire.inputPin, wire.outputSide, wire.inputSide,
                                        wire.sourceItem, wire.targetItem) == 6 &&
           isItem(wire.sourceItem) && isItem(wire.targetItem);
}

bool ReadModule(TextCursor& cursor, PLCModule& module)
{
    module.name = cursor.TakeText();
    cursor.SkipLine();
    int items = 0;
    int connections = 0;
    int hasSteps = 0;
    const QByteArray counts = cursor.TakeLine();
    if (NumberScanner(counts).ReadList(',', items, connections, hasSteps) != 3)
        return false;
    if (hasSteps != 0)
        module.steps = cursor.TakeText();
    for (int index = 0; index < items; ++index) {
        if (!ReadItem(cursor, module.items.emplace_back()))
            return false;
    }
    for (int index = 0; index < connections; ++index) {
        if (!ReadConnection(cursor, items, module.connections.emplace_back()))
            return false;
    }
    return true;
}

bool ReadProgram(const QByteArray& text, PLCProgram& program)
{
    if (!text.contains(Identification))
        return false;
    TextCursor cursor(text);
    cursor.SkipLine();
    int modules = 0;
    int reserved = 0;
    const QByteArray header = cursor.TakeLine();
    NumberScanner(header).ReadList(',', modules, program.editorFlag, reserved, program.gridX, program.gridY);
    for (int* grid : {&program.gridX, &program.gridY}) {
        if (*grid <= 0 || *grid > LargestNumber)
            *grid = PLCProgram::DefaultGrid;
    }
    program.modules.clear();
    for (int index = 0; index < modules; ++index) {
        if (!ReadModule(cursor, program.modules.emplace_back()))
            return false;
    }
    return !program.modules.empty();
}

} // namespace

int PLCItem::InputCount() const
{
    const PLCFunction* function = kind == PLC_ITEM_FUNCTION ? FindPLCFunction(functionType) : nullptr;
    return function ? function->inputs : kind == PLC_ITEM_DESTINATION;
}

int PLCItem::OutputCount() const
{
    const PLCFunction* function = kind == PLC_ITEM_FUNCTION ? FindPLCFunction(functionType) : nullptr;
    return function ? function->outputs : kind == PLC_ITEM_SOURCE;
}

void PLCProgram::Reset()
{
    modules.assign(1, {});
    path.clear();
}

bool PLCProgram::Load(const QString& file, ErrorMode errorMode)
{
    const auto refuse = [&](const Text& reason) {
        if (errorMode != ErrorMode::Silent)
            ServiceMessageText(Format("%s: %s", LoadResourceText(reason), file));
        return false;
    };
    std::optional<QByteArray> text = ReadWholeFile(file);
    if (!text)
        return refuse(text::NotFound);
    if (!VerifyBufferCrc(*text, CrcCheck::Strict))
        return refuse(text->contains(Identification) ? text::FileWasModified : text::InvalidFileFormat);
    StripCrcTrailerFromBuffer(*text);
    PLCProgram program;
    if (!ReadProgram(*text, program))
        return refuse(text::InvalidFileFormat);
    program.path = file;
    *this = std::move(program);
    return true;
}

bool PLCProgram::Save(const QString& file)
{
    if (file.isEmpty())
        return false;
    QByteArray text = Identification;
    text += FormatBytes("\r\n%d,%d,0,%d,%d,0,0,0\r\n", static_cast<int>(modules.size()), editorFlag, gridX, gridY);
    for (const PLCModule& module : modules)
        text += FormatModule(module);
    if (!WriteFileWithCrc(file, text, true))
        return false;
    path = file;
    return true;
}

int PLCProgram::NextStepNumber(PLCItemKind kind, int moduleIndex) const
{
    if (kind != PLC_ITEM_FUNCTION)
        return 0;
    int last = -1;
    for (const PLCItem& item : modules.at(static_cast<std::size_t>(moduleIndex)).items) {
        if (item.kind == PLC_ITEM_FUNCTION)
            last = std::max(last, item.step);
    }
    return last + 1;
}
