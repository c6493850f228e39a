#include "features/scripting/methods/methods.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/project/tokens/variables.h"
#include "features/scripting/script_state.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"

namespace script {

namespace {

constexpr int DeepestArray = 64;
constexpr double MillisecondsPerSecond = 1000;

// Types that the project file has no form for.
constexpr VariableType NullVariable{1};
constexpr VariableType CurrencyVariable{6};
constexpr VariableType ArrayVariable{8204};

struct VariableArray {
    std::vector<int> sizes;
    std::vector<VariableValue> items;

    bool operator==(const VariableArray&) const = default;
};

/// Other threads read project variables, so they hold no script's values, and no objects.
VariableValue ToVariable(const vbs::Value& value, int depth = 0)
{
    const auto type = static_cast<VariableType>(VarTypeOf(value));
    if (type == NullVariable)
        return {type, {}};
    if (type == CurrencyVariable)
        return {type, ToDouble(value)};
    if (type == ArrayVariable) {
        VariableArray array{value.AsArray().sizes, {}};
        for (const vbs::Value& item : value.AsArray().items)
            array.items.push_back(depth < DeepestArray ? ToVariable(item, depth + 1) : VariableValue());
        return {type, QVariant::fromValue(array)};
    }
    switch (type) {
    case VariableType::Byte:
    case VariableType::Int16:
    case VariableType::Int32:
        return {type, ToLong(value)};
    case VariableType::Float:
        return {type, ToSingle(value)};
    case VariableType::Double:
        return {type, ToDouble(value)};
    case VariableType::Date:
        return {type,
                vbs::SplitDate(value.Real(), true).toMSecsSinceEpoch() / MillisecondsPerSecond + RuntimeZoneOffset};
    case VariableType::Text:
        return {type, value.Text()};
    case VariableType::Boolean:
        return {type, ToBoolean(value)};
    default:
        return {};
    }
}

vbs::Value FromVariable(const VariableValue& value)
{
    if (value.type == NullVariable)
        return vbs::Value::Null();
    if (value.type == CurrencyVariable)
        return vbs::Value::Currency(vbs::ToCurrency(value.data.toDouble()));
    if (value.type == ArrayVariable) {
        const auto stored = value.data.value<VariableArray>();
        vbs::Value array = vbs::MakeArray(stored.sizes);
        std::ranges::transform(stored.items, array.ArrayToChange().items.begin(), FromVariable);
        return array;
    }
    switch (value.type) {
    case VariableType::Byte:
        return static_cast<std::uint8_t>(value.data.toInt());
    case VariableType::Int16:
        return static_cast<std::int16_t>(value.data.toInt());
    case VariableType::Int32:
        return value.data.toInt();
    case VariableType::Float:
        return value.data.toFloat();
    case VariableType::Double:
        return value.data.toDouble();
    case VariableType::Date:
        return vbs::Value::Date(vbs::JoinDate(QDateTime::fromMSecsSinceEpoch(
            std::llround((value.data.toDouble() - RuntimeZoneOffset) * MillisecondsPerSecond), Qt::UTC)));
    case VariableType::Text:
        return value.data.toString();
    case VariableType::Boolean:
        return value.data.toBool();
    default:
        return {};
    }
}

void SetProjectVariableEx(CProject& project, const QString& name, const vbs::Value& value, int type)
{
    SetVariable(project, name, ToVariable(value), Flags<VariableFlag>::FromRaw(type));
}

void SetProjectVariable(CProject& project, const QString& name, const vbs::Value& value)
{
    SetProjectVariableEx(project, name, value, 0);
}

vbs::Value GetProjectVariable(CProject& project, const QString& name)
{
    return FromVariable(GetVariable(project, name).value_or(VariableValue()));
}

void RemoveAllProjectVariables(CProject& project)
{
    const std::scoped_lock lock(project.variables.lock);
    project.variables.list.clear();
}

void SetGlobalVariable(const QString& name, const vbs::Value& value)
{
    TheScriptState().SetGlobalVariable(name, QVariant::fromValue(value));
}

vbs::Value GetGlobalVariable(const QString& name)
{
    return TheScriptState().GetGlobalVariable(name).value_or(QVariant()).value<vbs::Value>();
}

QString DumpOf(const VariableValue& value)
{
    switch (value.type) {
    case VariableType::Float:
    case VariableType::Double:
    case VariableType::Date:
        return Format("%f", value.data.toDouble());
    case VariableType::Text:
        return value.data.toString().replace('\r', '\001').replace('\n', '\002');
    default:
        return VariableToString(value);
    }
}

void LogProjectVariables(CProject& project, const QString& file, const QString& customText, const QString&, int)
{
    QString dump = file.isEmpty() ? FormatDateTime(GetLocalTimeSeconds()) + '\n' : QString();
    dump += Format("ProjectVars:\r\n%s\r\nCustomText:\r\n%s\r\n", project.files.path.Get(), customText);
    {
        const std::scoped_lock lock(project.variables.lock);
        for (const ProjectVariableInfo& variable : project.variables.list)
            dump += Format("%-60s: %02d,%02d  :%s\r\n", variable.name, variable.value.type, variable.flags.Raw(),
                           DumpOf(variable.value));
    }
    if (file.isEmpty())
        TraceCategory(ScriptTraceCategory, dump);
    else
        AppendTextToFile(file, ToCodePage(dump));
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(SetProjectVariable),        SCRIPT_METHOD(SetProjectVariableEx), SCRIPT_METHOD(GetProjectVariable),
    SCRIPT_METHOD(RemoveAllProjectVariables), SCRIPT_METHOD(SetGlobalVariable),    SCRIPT_METHOD(GetGlobalVariable),
    SCRIPT_METHOD(LogProjectVariables),
};

} // namespace

ScriptMethods VariableMethods()
{
    return Table;
}

} // namespace script
