#include "common/formula/skipped_characters.h"
#include "common/formula/upn.h"
#include "common/formula/upn_tokens.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"

namespace {

/// Where a longer name ends that the one at `place` is a part of, as "T1" is of "T10"; else -1.
qsizetype EndOfLongerName(const QString& formula, qsizetype place, const QString& name, const QStringList& names)
{
    for (const QString& longer : names) {
        const qsizetype offset = longer.size() > name.size() ? longer.indexOf(name) : -1;
        if (offset >= 0 && offset <= place && QStringView(formula).sliced(place - offset).startsWith(longer))
            return place - offset + longer.size();
    }
    return -1;
}

QString ApplyAliases(QString formula, std::span<const IdentifierInfo> aliases)
{
    QStringList names;
    for (const IdentifierInfo& alias : aliases)
        names.append(UpperCaseWithUmlauts(alias.identifier));
    for (qsizetype index = 0; const QString& name : names) {
        const QString& replacement = aliases[index++].replacement;
        for (qsizetype place = 0; !name.isEmpty() && (place = formula.indexOf(name, place)) >= 0;) {
            if (const qsizetype end = EndOfLongerName(formula, place, name, names); end >= 0) {
                place = end;
            } else {
                formula.replace(place, name.size(), replacement);
                place += replacement.size();
            }
        }
    }
    return formula;
}

/// Nothing for a formula that holds the negation mark or an operator followed by one that cannot be a sign.
std::optional<QByteArray> RemoveBlanks(const QByteArray& formula)
{
    QByteArray compact;
    bool quoted = false;
    for (const char character : formula) {
        if (character == UpnChar::Negation)
            return std::nullopt;
        const bool afterOperator = !quoted && !compact.isEmpty() && IsUpnOperator(compact.back());
        if (afterOperator && (character == '*' || character == '/' || character == '^'))
            return std::nullopt;
        if (character == UpnChar::Quote)
            quoted = !quoted;
        if (quoted || character != ' ')
            compact += character;
    }
    return compact;
}

/// Operator-precedence conversion. Each step returns false to reject the formula.
class PostfixWriter {
public:
    explicit PostfixWriter(const QByteArray& formula) : m_formula(formula) {}

    std::optional<QByteArray> Convert()
    {
        while (m_position < m_formula.size()) {
            if (!Take(m_formula.at(m_position++)))
                return std::nullopt;
        }
        EndOperand();
        WriteOperatorsFrom(0);
        if (m_groups.size() > 1 || m_stackOverflows || m_output.contains(UpnChar::Comma))
            return std::nullopt;
        return m_output;
    }

private:
    enum class State {
        ExpectingOperand,
        InName,
        InNumber,
        AfterGroup,
    };

    /// The formula itself, or a pair of parentheses, with the operators that wait in it.
    struct Group {
        bool isCall = false;
        int arguments = 1;
        QByteArray operators = {};
    };

    char Peek() const { return m_position < m_formula.size() ? m_formula.at(m_position) : '\0'; }

    bool Take(char character)
    {
        if (character == '(')
            return OpenGroup();
        if (m_state == State::ExpectingOperand)
            BeginOperand(character);
        else if (ContinuesOperand(character))
            m_output += character;
        else if (IsUpnOperator(character))
            return TakeOperator(character);
        else if (character == ')')
            return CloseGroup();
        return true;
    }

    void BeginOperand(char character)
    {
        const bool isSign = character == '-' || character == '+';
        if (character != '+')
            m_output += character == '-' ? UpnChar::Negation : character;
        if (character == UpnChar::Quote)
            CopyQuotedText();
        const bool isName = character == UpnChar::Quote || IsAsciiLetter(isSign ? Peek() : character);
        m_state = isName ? State::InName : State::InNumber;
    }

    void CopyQuotedText()
    {
        for (char character = 0; character != UpnChar::Quote && m_position < m_formula.size();) {
            character = m_formula.at(m_position++);
            m_output += character == UpnChar::OperandEnd ? UpnChar::QuotedSemicolon : character;
        }
    }

    bool ContinuesOperand(char character) const
    {
        if (character == '+' || character == '-')
            return m_state == State::InNumber && (m_output.endsWith('E') || m_output.endsWith('e'));
        return IsAsciiLetterOrDigit(character) || character == '_' || character == '.';
    }

    void EndOperand()
    {
        if (m_state == State::AfterGroup)
            return;
        m_output += UpnChar::OperandEnd;
        CountValue();
    }

    void CountValue()
    {
        if (++m_stackSize > MaxUpnStack)
            m_stackOverflows = true;
    }

    /// Writes the group's waiting operators that bind at least this tightly.
    void WriteOperatorsFrom(int precedence)
    {
        QByteArray& operators = m_groups.back().operators;
        for (; !operators.isEmpty() && UpnPrecedence(operators.back()) >= precedence; operators.chop(1)) {
            m_output += operators.back();
            --m_stackSize;
        }
    }

    bool TakeOperator(char operation)
    {
        EndOperand();
        m_state = State::ExpectingOperand;
        WriteOperatorsFrom(UpnPrecedence(operation));

        Group& group = m_groups.back();
        if (operation == UpnChar::Comma)
            return group.isCall && ++group.arguments <= MaxUpnArguments;
        group.operators += operation;
        return operation != UpnChar::Call;
    }

    bool OpenGroup()
    {
        if (m_state == State::InNumber)
            return false;
        const bool isCall = m_state == State::InName;
        if (isCall) {
            EndOperand();
            ++m_nesting;
        }
        m_groups.push_back({isCall});
        m_state = State::ExpectingOperand;
        return m_nesting <= MaxUpnNesting;
    }

    bool CloseGroup()
    {
        const char next = Peek();
        if (m_groups.size() == 1 || (m_position < m_formula.size() && next != ')' && !IsUpnOperator(next)))
            return false;

        EndOperand();
        m_state = State::AfterGroup;
        WriteOperatorsFrom(0);
        if (const Group& group = m_groups.back(); group.isCall) {
            m_output += QByteArray::number(group.arguments + 1) + UpnChar::OperandEnd + UpnChar::Call;
            CountValue();
            m_stackSize -= group.arguments + 1;
            --m_nesting;
        }
        m_groups.pop_back();
        return true;
    }

    QByteArray m_formula;
    qsizetype m_position = 0;
    QByteArray m_output;
    State m_state = State::ExpectingOperand;
    std::vector<Group> m_groups{Group{}};
    int m_nesting = 0;
    int m_stackSize = 0; ///< of the evaluator, at this point of the output
    bool m_stackOverflows = false;
};

} // namespace

bool HasSkippedCharacters(const QString& formula, std::span<const IdentifierInfo> aliases)
{
    constexpr QByteArrayView OtherMeaningful = " \t\r\n()_.";
    bool quoted = false;
    for (const char character : ToStoredText(ApplyAliases(formula, aliases))) {
        if (character == UpnChar::Quote)
            quoted = !quoted;
        else if (!quoted && !IsAsciiLetterOrDigit(character) && !IsUpnOperator(character) &&
                 !OtherMeaningful.contains(character))
            return true;
    }
    return false;
}

std::optional<QByteArray> PrepareUpnFormula(const QString& formula, std::span<const IdentifierInfo> aliases)
{
    const auto compact = RemoveBlanks(ToStoredText(ApplyAliases(formula, aliases)));
    if (!compact || compact->isEmpty())
        return std::nullopt;
    return PostfixWriter(*compact).Convert();
}
