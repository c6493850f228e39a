#pragma once

#include "common/prompts.h"

/// A text parameter of the toolkit: a literal, a QString or a numbered text (which follows the language file).
using UiText = PromptText;
