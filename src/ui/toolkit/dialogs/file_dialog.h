#pragma once

#include "common/prompts.h"

class QWidget;

/// The window behind ChooseFiles. Native paths; empty when cancelled. User-interface thread only.
QStringList RunFileDialog(const FilePrompt& prompt, QWidget* parent = nullptr);
