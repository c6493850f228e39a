#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text UserFunctionsFilter{1554, "User functions (*.mat)"};
inline constexpr Text PolynomialsFilter{1560, "Polynomials (*.pol)"};
inline constexpr Text SelectChannel{1833, "Select channel"};
inline constexpr Text Script{1929, "Script"};
inline constexpr Text DataFileCorrupt{1939, "Data file corrupt!"};
inline constexpr Text Message{1948, "Message"};
} // namespace text
