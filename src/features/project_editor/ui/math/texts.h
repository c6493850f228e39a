#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ChooseFunctionFileTitle{1556, "Select user function file"};
inline constexpr Text ChoosePolynomialFileTitle{1561, "Load polynomial file"};
inline constexpr Text PolynomialsTopic{24140, "Use_of_Polynomials"};
inline constexpr Text UserFunctionsTopic{24141, "Concept_of_User_Functions"};
} // namespace text
