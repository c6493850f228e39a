#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ReferenceMeasurementsTitle{2511, "Reference measurements"};
inline constexpr Text DeleteItemsQuestion{3334, "Delete item(s)?"};
inline constexpr Text NumericWindowTopic{3462, "Numerical_Offline_Display"};
} // namespace text
