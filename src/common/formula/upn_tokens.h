#pragma once

// The form of a prepared formula, shared by the files of this folder.

#include <QByteArrayView>

#include <string_view>

struct UpnChar {
    static constexpr char Call = '$';
    static constexpr char Comma = ',';
    static constexpr char Negation = '=';
    static constexpr char OperandEnd = ';';
    static constexpr char Quote = '"';
    static constexpr char QuotedSemicolon = '\x01';
};

/// Higher binds tighter; 0 for a character that is no operator.
constexpr int UpnPrecedence(char character)
{
    switch (character) {
    case UpnChar::Comma:
        return 1;
    case '+':
    case '-':
        return 2;
    case '&':
    case '|':
        return 3;
    case '*':
    case '/':
        return 4;
    case '^':
        return 5;
    case UpnChar::Call:
        return 6;
    default:
        return 0;
    }
}

constexpr bool IsUpnOperator(char character)
{
    return UpnPrecedence(character) != 0;
}

struct UpnToken {
    char operation = 0; ///< 0 for an operand
    std::string_view text = {};

    bool IsNegated() const { return text.starts_with(UpnChar::Negation); }
    std::string_view WithoutSign() const { return text.substr(IsNegated() ? 1 : 0); }
    bool IsInvalidLiteral() const { return text.size() == 3 && qstrnicmp(text.data(), "INV", 3) == 0; }
};

class UpnTokenizer {
public:
    explicit UpnTokenizer(QByteArrayView prepared) : m_text(prepared.begin(), prepared.end()) {}

    bool AtEnd() const { return m_position >= m_text.size() || m_text[m_position] == '\0'; }

    UpnToken Next()
    {
        if (m_position > 0 && IsUpnOperator(m_text[m_position]))
            return {m_text[m_position++]};

        const std::size_t start = m_position;
        while (!AtEnd() && m_text[m_position] != UpnChar::OperandEnd)
            ++m_position;
        const std::string_view operand = m_text.substr(start, m_position - start);
        if (!AtEnd())
            ++m_position;
        return {0, operand};
    }

private:
    std::string_view m_text;
    std::size_t m_position = 0;
};
