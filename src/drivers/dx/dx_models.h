#pragma once

// What the models of the family differ in. Any thread.

#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_types.h"

#include <vector>

/// All that the driver serves.
const std::vector<DeviceType>& DXTypes();

/// DX1000, DX2000, MV1000 and MV2000, whose memory is a file system.
inline bool IsLargeDX(DeviceType type)
{
    return IsInFamilies(type, {DeviceType::DX1000, DeviceType::DX2000});
}

/// The recorders with control loops.
inline bool IsCX(DeviceType type)
{
    return IsInFamilies(type, {DeviceType::CX1000, DeviceType::CX2000});
}

/// The recorders with an audit trail of their own, which take new settings only in an engineering mode.
inline bool IsDXP(DeviceType type)
{
    return IsAnyTypeOf(type, {DeviceType::DX100P, DeviceType::DX200P});
}

/// How many of the recorder's channels take values from outside.
int DXCommInputCount(DeviceType type);
/// How many math channels a recorder with so many measuring channels has.
int DXMathCount(DeviceType type, int analogCount);
