#include "drivers/dx/dx_models.h"

#include "engine/devices/table/device_types.h"

using enum DeviceType;

const std::vector<DeviceType>& DXTypes()
{
    static const std::vector<DeviceType> types = {DX100,  DX200, MV100,  MV200,  CX1000, CX2000, DX100P,
                                                  DX200P, FX100, DX1000, DX2000, MV1000, MV2000};
    return types;
}

int DXCommInputCount(DeviceType type)
{
    switch (GetDeviceFamily(type)) {
    case DX1000:
        return 24;
    case DX2000:
        return 60;
    case DX100:
        return 12;
    default:
        return 30;
    }
}

int DXMathCount(DeviceType type, int analogCount)
{
    const bool overFour = analogCount > 4;
    const bool overEight = analogCount > 8;
    if (IsAnyTypeOf(type, {CX1000, FX100}))
        return 12;
    if (type == DX100P)
        return overFour ? 12 : 8;
    if (GetDeviceFamily(type) == DX1000)
        return overFour ? 24 : 12;
    if (GetDeviceFamily(type) == DX2000)
        return overEight ? 60 : 12;
    if (type == CX2000 || GetDeviceFamily(type) == DX200)
        return overEight ? 30 : 8;
    return overEight ? 12 : overFour ? 8 : 4;
}
