#pragma once

#include "common/text.h"

namespace text {

inline constexpr Text SavingToCentralServer{2873, "Saving data to KRS audit trail. This can take some minutes..."};
inline constexpr Text CentralServerWrongVersion{3069, "The KRS has the wrong version."};
inline constexpr Text CentralServerNotInstalled{3607, "KRS not installed on this computer"};

} // namespace text
