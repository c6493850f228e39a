#pragma once

#include "drivers/opc_ua/client/encoding.h"

namespace opcua {

inline constexpr StatusCode Good = 0;
inline constexpr StatusCode BadDecodingError = 0x80070000;
inline constexpr StatusCode BadUnknownResponse = 0x80090000;
inline constexpr StatusCode BadTimeout = 0x800A0000;
inline constexpr StatusCode BadSecurityChecksFailed = 0x80130000;
inline constexpr StatusCode BadNoContinuationPoints = 0x804B0000;
inline constexpr StatusCode BadTcpEndpointUrlInvalid = 0x80830000;
inline constexpr StatusCode BadNotConnected = 0x808A0000;
inline constexpr StatusCode BadConnectionClosed = 0x80AE0000;
inline constexpr StatusCode BadRequestTooLarge = 0x80B80000;
inline constexpr StatusCode BadResponseTooLarge = 0x80B90000;

/// Neither bad nor uncertain.
constexpr bool IsGood(StatusCode status)
{
    return status >> 30 == 0;
}

constexpr bool IsBad(StatusCode status)
{
    return status >> 31 != 0;
}

/// "BadUserAccessDenied", or the number of a rare one.
QString StatusText(StatusCode status);

} // namespace opcua
