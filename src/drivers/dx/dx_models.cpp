#include "drivers/dx/dx_models.h"

using enum DeviceType;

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
