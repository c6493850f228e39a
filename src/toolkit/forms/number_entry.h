#pragma once

#include "toolkit/forms/field.h"

#include <optional>

// The text side of a form's number fields.

/// The shortest text that gives the value back, unless the rule fixes the decimals.
QString FormatNumberEntry(double value, const NumberRule& rule);
/// Empty if the text is no finite number of the rule's kind. The range is not looked at.
std::optional<double> ParseNumberEntry(const QString& text, const NumberRule& rule);
/// The message that refuses the value (empty: no number at all), or nothing if it is right.
std::optional<QString> CheckNumberEntry(std::optional<double> value, const NumberRule& rule);
