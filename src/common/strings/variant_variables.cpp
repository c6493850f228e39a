#include "common/strings/variant_variables.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/time/time_text.h"

#include <QDateTime>

#include <algorithm>
#include <cmath>

namespace {

auto FindVariable(auto& variables, QStringView name)
{
    return std::ranges::find_if(variables, [name](const VariantVariableInfo& variable) {
        return name.compare(variable.name, Qt::CaseInsensitive) == 0;
    });
}

QString RealToString(const QVariant& value)
{
    constexpr double FirstMeterReading = 1'000'000;
    constexpr double SumError = 1e-13;
    const bool isSingle = value.typeId() == QMetaType::Float;
    const double number = isSingle ? FloatToString(value.toFloat()).toDouble() : value.toDouble();
    if (std::abs(number) >= FirstMeterReading)
        return Format("%.15g", number);
    // "%g" has six digits, which are too few for a price or a total. Measured values have more decimals than those.
    const QString rounded = FormatTrimmedDouble(number, isSingle ? 2 : 3);
    const bool isRounded = std::abs(rounded.toDouble() - number) <= SumError * std::abs(number);
    return isRounded ? rounded : Format("%g", value.toDouble());
}

} // namespace

QString VariantToString(const QVariant& value)
{
    switch (value.typeId()) {
    case QMetaType::UChar:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
        return QString::number(value.toLongLong());
    case QMetaType::Float:
    case QMetaType::Double:
        return RealToString(value);
    case QMetaType::QDateTime:
        return FormatDateTime(SystemTimeToTimeValue(value.toDateTime()));
    case QMetaType::QString:
        return value.toString();
    case QMetaType::Bool:
        return value.toBool() ? "-1" : "0";
    default:
        return {};
    }
}

std::optional<QVariant> GetVariable(const std::vector<VariantVariableInfo>& variables, QStringView name)
{
    const auto found = FindVariable(variables, name);
    if (found == variables.end())
        return std::nullopt;
    return found->value;
}

bool SetVariable(std::vector<VariantVariableInfo>& variables, const QString& name, const QVariant& value, int tag)
{
    if (name.isEmpty())
        return false;
    if (const auto found = FindVariable(variables, name); found != variables.end()) {
        found->value = value;
        found->tag = tag;
        return false;
    }
    variables.push_back({tag, name, value});
    return true;
}
