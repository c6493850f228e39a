#include "engine/devices/table/device_id.h"

#include "engine/devices/table/device_type_table.h"

#include <QRegularExpression>

#include <array>

namespace {

constexpr std::array InterfaceTypeNames = {"COMPORT", "GPIB",     "INTERN", "NOPORT", "RS422A",
                                           "RS232A",  "ETHERNET", "REMOTE", "USB"};

} // namespace

QString GetDeviceTypeName(DeviceType type)
{
    return QString::fromLatin1(GetDeviceTypeInfo(type).name);
}

DeviceType FindDeviceTypeByName(const QString& name)
{
    for (const DeviceTypeInfo& info : DeviceTypeTable()) {
        if (name.compare(QLatin1String(info.name), Qt::CaseInsensitive) == 0)
            return info.type;
    }
    return NoDeviceType;
}

DeviceType GetDeviceFamily(DeviceType type)
{
    const DeviceType family = GetDeviceTypeInfo(type).family;
    return family == NoDeviceType ? type : family;
}

bool IsThermalCameraType(DeviceType type)
{
    return HasDeviceTrait(type, DeviceTrait::ThermalCamera);
}

QString GetDeviceName(DeviceType type, int specifier)
{
    if (IsMathDeviceType(type))
        return GetDeviceTypeName(type).toUpper();
    return GetDeviceTypeName(type) + " - " + QString::number(specifier);
}

DeviceId ParseDeviceName(const QString& name)
{
    // A hyphen before a letter belongs to the type name, as in "GS-CTRL - 2".
    static const QRegularExpression pattern(R"(^((?:[^- \n]|-(?=[A-Za-z]))+)(?:[^0-9\n]+(\d+))?)");
    const QRegularExpressionMatch match = pattern.match(name);
    return {FindDeviceTypeByName(match.captured(1)), match.captured(2).toInt()};
}

QString GetInterfaceTypeName(InterfaceType type)
{
    const auto code = static_cast<std::size_t>(type);
    return code < InterfaceTypeNames.size() ? InterfaceTypeNames[code] : "";
}

std::optional<InterfaceType> FindInterfaceTypeByName(const QString& text)
{
    for (std::size_t code = 0; code < InterfaceTypeNames.size(); ++code) {
        if (text.startsWith(QLatin1String(InterfaceTypeNames[code]), Qt::CaseInsensitive))
            return static_cast<InterfaceType>(code);
    }
    return std::nullopt;
}
