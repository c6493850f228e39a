#include "common/strings/variant_variables.h"

#include "common/format.h"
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

} // namespace

QString VariantToString(const QVariant& value)
{
    constexpr double FirstThatLosesDigits = 1'000'000;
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
        return Format(std::abs(value.toDouble()) < FirstThatLosesDigits ? "%g" : "%.15g", value.toDouble());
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
