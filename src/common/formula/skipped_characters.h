#pragma once

#include "common/formula/upn.h"

/// Whether the formula has characters that mean nothing. `PrepareUpnFormula` skips them, so "X1>2" becomes X12.
bool HasSkippedCharacters(const QString& formula, std::span<const IdentifierInfo> aliases = {});
