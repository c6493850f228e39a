#pragma once

#include "common/prompts.h"

#include <optional>

// The editors of the polynomial and user function files. GUI thread.

/// Without a path they ask for one.
void OpenPolynomialEditor(const std::optional<QString>& path = {});
void OpenFunctionEditor(const std::optional<QString>& path = {});

/// Ask for a file in the math folder; empty when cancelled.
QString SelectPolynomialFile(const PromptText& okLabel = {});
QString SelectFunctionFile(const PromptText& okLabel = {});

/// Gives the two commands of the "Mathematic" menu their handlers.
void RegisterMathEditors();
