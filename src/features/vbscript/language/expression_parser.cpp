#include "features/vbscript/language/expression_parser.h"

#include <algorithm>

namespace vbs {

namespace {

constexpr int DeepestNesting = 400;
constexpr int MostOperators = 5000;

/// From the weakest binding to the strongest.
enum Level {
    Implication,
    Equivalence,
    ExclusiveOr,
    Disjunction,
    Conjunction,
    Comparing,
    Joining,
    Sum,
    Remainder,
    WholeQuotient,
    Product,
    Exponent,
};

struct OperatorEntry {
    const char* word;
    Level level;
    Binary::Operator apply; ///< null for a comparison
    Comparison::Relation relation = {};
};

constexpr OperatorEntry Operators[] = {
    {"imp", Implication, Imp},
    {"eqv", Equivalence, Eqv},
    {"xor", ExclusiveOr, Xor},
    {"or", Disjunction, Or},
    {"and", Conjunction, And},
    {"=", Comparing, nullptr, {.equal = true}},
    {"<>", Comparing, nullptr, {.less = true, .greater = true}},
    {"<", Comparing, nullptr, {.less = true}},
    {">", Comparing, nullptr, {.greater = true}},
    {"<=", Comparing, nullptr, {.less = true, .equal = true}},
    {">=", Comparing, nullptr, {.equal = true, .greater = true}},
    {"is", Comparing, IsSameObject},
    {"&", Joining, Concatenate},
    {"+", Sum, Add},
    {"-", Sum, Subtract},
    {"mod", Remainder, Modulo},
    {"\\", WholeQuotient, DivideWhole},
    {"*", Product, Multiply},
    {"/", Product, Divide},
    {"^", Exponent, Power},
};

std::optional<Value> KeywordValue(const Token& token)
{
    if (token.Is("true") || token.Is("false"))
        return Value(token.Is("true"));
    if (token.Is("null"))
        return Value::Null();
    if (token.Is("nothing"))
        return Value::Nothing();
    return token.Is("empty") ? std::optional(Value()) : std::nullopt;
}

} // namespace

ExpressionParser::Nesting::Nesting(ExpressionParser& parser) : m_depth(parser.m_depth)
{
    if (++m_depth > DeepestNesting)
        parser.Fail(Fault::TooComplex);
}

const Token& ExpressionParser::Take()
{
    const Token& token = Peek();
    ++m_next;
    return token;
}

bool ExpressionParser::Accept(const char* word)
{
    const bool found = Peek().Is(word);
    m_next += found;
    return found;
}

void ExpressionParser::Expect(const char* word, Fault missing)
{
    if (!Accept(word))
        Fail(missing);
}

const Token& ExpressionParser::ExpectIdentifier()
{
    if (!Peek().IsIdentifier())
        Fail(Fault::ExpectedIdentifier);
    return Take();
}

bool ExpressionParser::AtLineEnd(std::size_t ahead) const
{
    return Peek(ahead).kind == Token::Kind::LineEnd || Peek(ahead).kind == Token::Kind::TextEnd;
}

bool ExpressionParser::AtStatementEnd(std::size_t ahead) const
{
    const Token& token = Peek(ahead);
    return AtLineEnd(ahead) || token.Is(":") || token.Is("else") || token.Is("elseif") || token.Is("end");
}

Expression* ExpressionParser::ParseLevel(int lowest)
{
    Expression* left = ParseOperand();
    for (;;) {
        const auto* entry = std::ranges::find_if(Operators, [&](const auto& known) { return Peek().Is(known.word); });
        if (entry == std::end(Operators) || entry->level < lowest)
            return left;
        if (++m_operators > MostOperators)
            Fail(Fault::TooComplex);
        Take();
        Expression* right = ParseLevel(entry->level + 1);
        if (entry->apply)
            left = m_program.Make<Binary>(entry->apply, left, right);
        else
            left = m_program.Make<Comparison>(entry->relation, left, right);
    }
}

// A sign binds more strongly than any operator: -2 ^ 2 is 4.
Expression* ExpressionParser::ParseOperand()
{
    const Nesting nesting(*this);
    if (Accept("not"))
        return m_program.Make<Unary>(Not, ParseLevel(Comparing));
    if (Accept("-"))
        return m_program.Make<Unary>(Negate, ParseOperand());
    if (Accept("+"))
        return m_program.Make<Unary>(nullptr, ParseOperand());
    if (Peek().kind == Token::Kind::Literal)
        return m_program.Make<Literal>(Take().value);
    if (const std::optional<Value> value = KeywordValue(Peek())) {
        Take();
        return m_program.Make<Literal>(*value);
    }
    return ParsePostfix(false);
}

Expression* ExpressionParser::ParsePrimary()
{
    if (Peek().IsIdentifier())
        return MakeName(Take());
    if (Peek().Is("."))
        return m_program.Make<WithObject>();
    if (Accept("me"))
        return m_program.Make<Me>();
    if (Accept("new"))
        return m_program.Make<NewObject>(ExpectIdentifier().text);
    Expect("(", AtStatementEnd() ? Fault::ExpectedExpression : Fault::Syntax);
    Expression* inner = ParseExpression();
    Expect(")", Fault::ExpectedClosing);
    return m_program.Make<Unary>(nullptr, inner);
}

Expression* ExpressionParser::ParsePostfix(bool statementHead)
{
    const std::size_t start = m_next;
    Expression* expression = ParsePrimary();
    for (;;) {
        // In "Show .Name" the dot begins an argument.
        if (Peek().Is(".") && (m_next == start || !statementHead || !Peek().afterBlank ||
                               Peek().position.line != m_tokens[m_next - 1].position.line)) {
            Take();
            if (!Peek().IsWordOrName())
                Fail(Fault::ExpectedIdentifier);
            expression = m_program.Make<MemberUse>(expression, Take().text);
        } else if (Peek().Is("(") && !(statementHead && ParenthesesStartArgument())) {
            Callable* call = Called(expression);
            call->arguments = ParseParenthesizedArguments();
            expression = call;
        } else {
            return expression;
        }
    }
}

bool ExpressionParser::ParenthesesStartArgument() const
{
    std::size_t ahead = 1;
    bool hasComma = false;
    for (int depth = 1; depth > 0 && !AtLineEnd(ahead); ++ahead) {
        depth += Peek(ahead).Is("(") - Peek(ahead).Is(")");
        hasComma |= depth == 1 && Peek(ahead).Is(",");
    }
    const Token& next = Peek(ahead);
    if (next.Is("=") || next.Is("(") || next.Is(".") || Peek(1).Is(")"))
        return false;
    if (hasComma)
        RaiseInText(Fault::ParenthesesInCall, next.position);
    return AtStatementEnd(ahead) || next.Is(",") ||
           std::ranges::any_of(Operators, [&](const OperatorEntry& known) { return next.Is(known.word); });
}

Callable* ExpressionParser::Called(Expression* callee)
{
    auto* call = dynamic_cast<Callable*>(callee);
    if (!call || call->isCalled)
        call = m_program.Make<IndexUse>(callee);
    call->isCalled = true;
    return call;
}

Expressions ExpressionParser::ParseArguments()
{
    Expressions arguments;
    do
        arguments.push_back(Peek().Is(",") ? m_program.Make<Literal>(Value::Missing()) : ParseExpression());
    while (Accept(","));
    return arguments;
}

Expressions ExpressionParser::ParseParenthesizedArguments()
{
    Expect("(", Fault::ExpectedOpening);
    Expressions arguments = Peek().Is(")") ? Expressions() : ParseArguments();
    Expect(")", Fault::ExpectedClosing);
    return arguments;
}

Procedure::Slot& ExpressionParser::SlotOf(const QString& key)
{
    if (!m_procedure->names.contains(key))
        m_procedure->names.insert(key, {m_procedure->slotCount++});
    return m_procedure->names[key];
}

NameUse* ExpressionParser::MakeName(const Token& token, bool declares)
{
    if (m_procedure)
        SlotOf(token.key);
    return m_program.Make<NameUse>(token.text, m_explicit && !declares);
}

} // namespace vbs
