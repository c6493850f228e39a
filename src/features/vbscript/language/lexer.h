#pragma once

#include "features/vbscript/values/value.h"

namespace vbs {

struct Token {
    enum class Kind {
        Word,
        BracketedName,
        Literal,
        Symbol,
        LineEnd,
        TextEnd,
    };

    Kind kind = Kind::TextEnd;
    QString text = {};
    QString key = {}; ///< in lower case
    Value value = {};
    Position position = {};
    bool afterBlank = false;

    /// That keyword or symbol.
    bool Is(QLatin1String word) const { return (kind == Kind::Word || kind == Kind::Symbol) && key == word; }
    bool Is(const char* word) const { return Is(QLatin1String(word)); }
    bool IsWordOrName() const { return kind == Kind::Word || kind == Kind::BracketedName; }
    /// A word that is not reserved, or anything in brackets.
    bool IsIdentifier() const;
};

/// Without comments and line continuations. The last token is the end of the text.
std::vector<Token> Tokenize(const QString& text);

} // namespace vbs
