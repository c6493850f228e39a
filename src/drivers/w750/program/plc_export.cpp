#include "drivers/w750/program/plc_export.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/strings/stored_text.h"
#include "drivers/w750/program/plc_catalogue.h"

#include <algorithm>
#include <map>

namespace {

/// What a pin is connected to, by the controller's numbers.
struct Operand {
    const char* prefix;
    int type;
};

constexpr int WireType = 1;
constexpr int ConstantType = 3;
constexpr int StepType = 14;
constexpr int DiscardedType = 255;

/// A longer prefix stands before the one that it begins with.
constexpr Operand Sources[] = {{"ERR", 98}, {"AI", 0},  {"DI", 5},  {"M", 2},          {"U", 6},
                               {"I", 7},    {"P", 8},   {"E", 9},   {"RP", 10},        {"AP", 11},
                               {"F", 12},   {"CP", 13}, {"SA", 99}, {"STEP", StepType}};
constexpr Operand Destinations[] = {{"MBO", 6}, {"DO", 5}, {"AO", 4}, {"M", 2}};

/// The inputs of these are 1 while nothing is connected: AND, AND8 and DIV.
constexpr int CodesWithInputsOfOne[] = {3, 21, 26};

/// Writes one program. Markers and instances count through all its modules.
class Exporter {
public:
    std::optional<QByteArray> Write(const PLCProgram& program)
    {
        m_text = FormatBytes("#ZELK-QORN\n\n\n#MODULES:\n%d\n", static_cast<int>(program.modules.size()));
        for (const PLCModule& module : program.modules) {
            if (!WriteModule(module))
                return std::nullopt;
        }
        return m_text;
    }

private:
    bool WriteModule(const PLCModule& module)
    {
        std::vector<int> blocks;
        for (int index = 0; index < std::ssize(module.items); ++index) {
            const PLCItem& item = module.items[index];
            if (item.kind == PLC_ITEM_FUNCTION && !FindPLCFunction(item.functionType))
                return false;
            if (item.kind == PLC_ITEM_FUNCTION)
                blocks.push_back(index);
        }
        std::ranges::stable_sort(blocks, {}, [&](int index) { return module.items[index].step; });
        m_text += FormatBytes("\n#MODULE-ITEMS:\n%d,%d,0\n\n", static_cast<int>(blocks.size()),
                              module.steps.isEmpty() ? 0 : 1);
        if (!module.steps.isEmpty())
            m_text += ToStoredText(module.steps) + '\n';
        m_module = &module;
        m_markers.assign(module.connections.size(), 0);
        for (const int block : blocks)
            WriteBlock(block);
        return true;
    }

    void WriteBlock(int block)
    {
        const PLCFunction& function = *FindPLCFunction(m_module->items[block].functionType);
        m_text += FormatBytes("%d,%d,%d,%d,0,0,0\n", function.code, m_instances[function.code]++, function.inputs,
                              function.outputs);
        for (int pin = 0; pin < function.inputs; ++pin)
            m_text += InputLine(block, pin, function.code);
        for (int pin = 0; pin < function.outputs; ++pin)
            m_text += OutputLine(block, pin);
        m_text += "0\n";
    }

    QByteArray InputLine(int block, int pin, int code)
    {
        const std::vector<PLCItemConnection>& wires = m_module->connections;
        const auto wire = std::ranges::find_if(wires, [&](const PLCItemConnection& connection) {
            return connection.targetItem == block && connection.inputPin == pin;
        });
        if (wire == wires.end())
            return FormatBytes("%d,%d,0\n", ConstantType,
                               static_cast<int>(std::ranges::count(CodesWithInputsOfOne, code)));
        const PLCItem& source = m_module->items[wire->sourceItem];
        if (source.kind == PLC_ITEM_FUNCTION)
            return FormatBytes("%d,%d,0\n", WireType, MarkerOf(wire - wires.begin()));
        const auto known = std::ranges::find_if(
            Sources, [&](const Operand& operand) { return source.operand.startsWith(QLatin1String(operand.prefix)); });
        const bool isConstant = known == std::end(Sources);
        const qsizetype prefix = isConstant ? 0 : static_cast<qsizetype>(qstrlen(known->prefix));
        return FormatBytes("%d,%g,0\n", isConstant ? ConstantType : known->type,
                           ParseFloatValue(source.operand.mid(prefix)));
    }

    QByteArray OutputLine(int block, int pin)
    {
        QByteArrayList targets;
        for (std::size_t index = 0; index < m_module->connections.size(); ++index) {
            const PLCItemConnection& wire = m_module->connections[index];
            if (wire.sourceItem != block || wire.outputPin != pin)
                continue;
            const PLCItem& target = m_module->items[wire.targetItem];
            targets += target.kind == PLC_ITEM_FUNCTION ? FormatBytes("%d,%d,0", WireType, MarkerOf(index))
                                                        : Destination(target.operand);
        }
        return (targets.isEmpty() ? Destination("V0") : targets.join(';')) + '\n';
    }

    static QByteArray Destination(const QString& text)
    {
        if (text == "STEP")
            return FormatBytes("%d,0,0", StepType);
        const auto known = std::ranges::find_if(
            Destinations, [&](const Operand& operand) { return text.startsWith(QLatin1String(operand.prefix)); });
        if (known == std::end(Destinations))
            return FormatBytes("%d,0,0", DiscardedType);
        int number = 0;
        NumberScanner(text.mid(static_cast<qsizetype>(qstrlen(known->prefix))).toLatin1()).Read(number);
        return FormatBytes("%d,%d,0", known->type, number);
    }

    /// A wire between two blocks gets its marker from the end that is written first.
    int MarkerOf(std::size_t connection)
    {
        if (m_markers[connection] == 0)
            m_markers[connection] = m_nextMarker++;
        return m_markers[connection];
    }

    QByteArray m_text;
    const PLCModule* m_module = nullptr;
    std::vector<int> m_markers; ///< by connection of the module; 0: none yet
    int m_nextMarker = 1;
    std::map<int, int> m_instances; ///< by function code
};

} // namespace

std::optional<QByteArray> ExportQornConfiguration(const PLCProgram& program)
{
    return Exporter().Write(program);
}
