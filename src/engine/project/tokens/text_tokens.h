#pragma once

#include <QString>

class CProject;

/// Replaces the tokens in a title, header or label, such as "$PN", "$M(3)" or "$DATE", and those in their
/// replacements; "$$" is a dollar sign. Without a project only date, time and user are known. `suffix` takes the place
/// of the '#' in "$PV(name#)". True when a token was replaced. GUI thread.
bool EvaluateTextTokens(QString& text, const CProject* project, const QString& suffix = {});
