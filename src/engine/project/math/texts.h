#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text InvalidConstant{1268, "Invalid constant"};
inline constexpr Text InvalidConsecutiveNumber{1269, "Invalid consecutive number"};
inline constexpr Text InvalidPolynomialNumber{1270, "Invalid polynomial number"};
inline constexpr Text InvalidFunctionNumber{1271, "Invalid function number (1-500)"};
inline constexpr Text CannotReadPolynomialFile{1272, "Cannot read polynom file"};
inline constexpr Text CannotReadFunctionFile{1273, "Cannot read function file"};
inline constexpr Text OwnValueInMathChannel{1274, "X or Y character not allowed for pure math channels!"};
inline constexpr Text StoredValueOfMathChannel{1275, "Xn or Yn not allowed to reference math channels!"};
inline constexpr Text FunctionFileNotFound{1278, "Unable to find function file."};
inline constexpr Text PolynomialFileNotFound{1279, "Unable to find polynom file"};
inline constexpr Text InvalidIdentifier{1280, "Invalid identifier. Syntax error!"};
inline constexpr Text InvalidStringDefinition{1281, "Invalid string definition"};
inline constexpr Text IncorrectParameterCount{1285, "Incorrect number of parameters"};
inline constexpr Text FormulaLine{1286, "Line"};
inline constexpr Text InvalidChannelNumber{1499, "Invalid channel number"};
inline constexpr Text InvalidRegister{2539, "Invalid register"};
inline constexpr Text InvalidUserCurve{2734, "Invalid user curve"};
inline constexpr Text MathFormulaError{3119, "Math formula error-->  "};
inline constexpr Text ZeroMeasurementUnreadable{
    3496,
    "Error reading <Zero Measurement file>. Offset adjustment was turned off!!! Please check data and related settings!"};
} // namespace text
