#include "features/scripting/variable_values.h"

#include "common/time/time_value.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"

#include <cmath>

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

} // namespace

VariableValue ToVariable(const vbs::Value& value, int depth)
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
