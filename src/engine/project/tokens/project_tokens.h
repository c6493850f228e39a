#pragma once

#include <QString>

#include <optional>

class CProject;

struct TokenMatch {
    QString replacement;
    qsizetype length = 0; ///< of the token, without its dollar sign
};

/// The token of the project at the start of `token`, the upper-cased text after a dollar sign. For
/// `EvaluateTextTokens`.
std::optional<TokenMatch> MatchProjectToken(const CProject& project, const QString& token, const QString& suffix);

/// What is removed of a token that a project does not know, or whose argument has no end.
inline constexpr qsizetype UnknownTokenLength = 2;
