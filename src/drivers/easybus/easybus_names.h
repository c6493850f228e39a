#pragma once

#include <QString>

/// What a module measures; an unknown code as a number.
QString EasybusTypeName(int code);
/// Empty for an unknown code.
QString EasybusUnitName(int code);
