#pragma once

#include "common/text.h"

#include <QString>

/// A text parameter of the toolkit: a literal, a QString or a numbered text (which follows the language file).
class UiText : public QString {
public:
    UiText() = default;
    UiText(const char* literal) : QString(QString::fromUtf8(literal)) {}
    UiText(const QString& string) : QString(string) {}
    UiText(const Text& numbered) : QString(LoadResourceText(numbered)) {}
};
