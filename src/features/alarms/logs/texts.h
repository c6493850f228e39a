#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ActionSent{1951, "Sent"};
inline constexpr Text ActionNoMailServer{1958, "Error: Server connection failed"};
inline constexpr Text ActionInvalidAddress{1959, "Error: Invalid address"};
inline constexpr Text ActionNoServiceCentre{2065, "Connection to service center failed"};
inline constexpr Text ActionModemError{2066, "Modem/system error"};
inline constexpr Text ActionSenderRefused{3006, "Sender address was not accepted by email server"};
inline constexpr Text ActionAuthenticationFailed{3013, "Authentication failed"};
inline constexpr Text ActionReceived{3599, "Received"};
} // namespace text
