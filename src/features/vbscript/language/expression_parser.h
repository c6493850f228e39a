#pragma once

#include "features/vbscript/language/expressions.h"
#include "features/vbscript/language/lexer.h"

namespace vbs {

/// Walks the tokens and reads expressions; the parser of statements builds on it.
class ExpressionParser {
protected:
    ExpressionParser(const QString& text, Program& program) : m_program(program), m_tokens(Tokenize(text)) {}

    /// Counts one level of nesting while it lives, so that no text can exhaust the stack.
    class Nesting {
    public:
        explicit Nesting(ExpressionParser& parser);
        ~Nesting() { --m_depth; }

    private:
        int& m_depth;
    };

    const Token& Peek(std::size_t ahead = 0) const { return m_tokens[std::min(m_next + ahead, m_tokens.size() - 1)]; }
    const Token& Take();
    bool Accept(const char* word);
    void Expect(const char* word, Fault missing);
    const Token& ExpectIdentifier();
    bool AtLineEnd(std::size_t ahead = 0) const;
    bool AtStatementEnd(std::size_t ahead = 0) const;
    [[noreturn]] void Fail(Fault fault) const { RaiseInText(fault, Peek().position); }

    Expression* ParseExpression() { return ParseLevel(0); }
    /// The start of an assignment or of a call without Call, where parentheses may belong to the first argument.
    Expression* ParseStatementHead() { return ParsePostfix(true); }
    /// Separated by commas; any may be left out.
    Expressions ParseArguments();
    Expressions ParseParenthesizedArguments();
    /// The node that takes arguments behind `callee`.
    Callable* Called(Expression* callee);
    NameUse* MakeName(const Token& token, bool declares = false);
    Procedure::Slot& SlotOf(const QString& key);

    Program& m_program;
    Procedure* m_procedure = nullptr; ///< being read
    bool m_explicit = false;
    int m_operators = 0; ///< in the present statement

private:
    Expression* ParseLevel(int lowest);
    Expression* ParseOperand();
    Expression* ParsePostfix(bool statementHead);
    Expression* ParsePrimary();
    bool ParenthesesStartArgument() const;

    std::vector<Token> m_tokens;
    std::size_t m_next = 0;
    int m_depth = 0;
};

} // namespace vbs
