#include "features/vbscript/language/lexer.h"

#include "features/vbscript/values/dates.h"

#include <QSet>

#include <cmath>

namespace vbs {

namespace {

bool IsDigit(QChar character)
{
    return character >= '0' && character <= '9';
}

bool IsLineBreak(QChar character)
{
    return character == '\r' || character == '\n';
}

class Lexer {
public:
    explicit Lexer(const QString& text) : m_text(text) {}

    std::vector<Token> Run()
    {
        for (SkipBlanks(); !AtEnd(); SkipBlanks())
            ReadToken();
        m_start = m_next;
        Add(Token::Kind::TextEnd);
        return std::move(m_tokens);
    }

private:
    bool AtEnd() const { return m_next >= m_text.size(); }
    bool AtLineEnd() const { return AtEnd() || IsLineBreak(Peek()); }
    QChar Peek(int ahead = 0) const { return m_next + ahead < m_text.size() ? m_text[m_next + ahead] : QChar(); }
    QString Taken() const { return m_text.mid(m_start, m_next - m_start); }
    Position Here() const { return {m_line, static_cast<int>(m_start - m_lineStart) + 1}; }

    template <class Test>
    void SkipWhile(Test test)
    {
        while (!AtLineEnd() && test(Peek()))
            ++m_next;
    }

    void SkipBlanks()
    {
        const qsizetype before = m_next;
        SkipWhile([](QChar character) { return character.isSpace(); });
        m_afterBlank = m_next != before;
    }

    void SkipComment()
    {
        SkipWhile([](QChar) { return true; });
    }

    void SkipLineBreak()
    {
        m_next += Peek() == '\r' && Peek(1) == '\n' ? 2 : 1;
        m_lineStart = m_next;
        ++m_line;
    }

    void Add(Token::Kind kind, const QString& text = {}, Value value = {})
    {
        m_tokens.push_back({kind, text, text.toLower(), std::move(value), Here(), m_afterBlank});
    }

    void AddLiteral(Value value) { Add(Token::Kind::Literal, {}, std::move(value)); }

    void ReadToken()
    {
        m_start = m_next;
        const QChar first = Peek();
        if (IsLineBreak(first)) {
            Add(Token::Kind::LineEnd);
            SkipLineBreak();
        } else if (first == '\'') {
            SkipComment();
        } else if (first == '_') {
            ReadContinuation();
        } else if (first.isLetter()) {
            ReadWord();
        } else if (IsDigit(first) || (first == '.' && IsDigit(Peek(1)))) {
            ReadNumber();
        } else if (first == '"') {
            ReadString();
        } else if (first == '[') {
            Add(Token::Kind::BracketedName, ReadUpTo(']', Fault::ExpectedBracket));
        } else if (first == '#') {
            ReadDate();
        } else if (first != '&' || !ReadRadixNumber()) {
            ReadSymbol();
        }
    }

    void ReadContinuation()
    {
        ++m_next;
        SkipBlanks();
        if (!AtLineEnd())
            RaiseInText(Fault::InvalidCharacter, Here());
        SkipLineBreak();
    }

    void ReadWord()
    {
        SkipWhile([](QChar character) { return character.isLetterOrNumber() || character == '_'; });
        const bool isMember = !m_tokens.empty() && m_tokens.back().Is(".");
        if (!isMember && Taken().compare(QLatin1String("rem"), Qt::CaseInsensitive) == 0)
            SkipComment();
        else
            Add(Token::Kind::Word, Taken());
    }

    void ReadNumber()
    {
        SkipWhile(IsDigit);
        const qsizetype endOfWhole = m_next;
        if (Peek() == '.') {
            ++m_next;
            SkipWhile(IsDigit);
        }
        const int sign = Peek(1) == '+' || Peek(1) == '-' ? 1 : 0;
        if (Peek().toLower() == 'e' && IsDigit(Peek(1 + sign))) {
            m_next += 1 + sign;
            SkipWhile(IsDigit);
        }
        const double number = Taken().toDouble();
        if (!std::isfinite(number))
            RaiseInText(Fault::InvalidNumber, Here());
        if (m_next != endOfWhole || number > INT32_MAX)
            AddLiteral(number);
        else
            AddLiteral(number > INT16_MAX ? Value(static_cast<int>(number)) : Value(static_cast<std::int16_t>(number)));
    }

    /// "&HFFFF" is the Integer -1; with a closing '&' it is a Long.
    bool ReadRadixNumber()
    {
        const QChar mark = Peek(1).toLower();
        const QLatin1String digits(mark == 'h' ? "0123456789abcdef" : "01234567");
        const auto isDigit = [&](QChar character) { return digits.contains(character.toLower()); };
        if ((mark != 'h' && mark != 'o') || !isDigit(Peek(2)))
            return false;
        m_next += 2;
        SkipWhile(isDigit);
        bool fits = false;
        const uint bits = Taken().mid(2).toUInt(&fits, static_cast<int>(digits.size()));
        if (!fits)
            RaiseInText(Fault::InvalidNumber, Here());
        const bool isLong = Peek() == '&';
        m_next += isLong;
        AddLiteral(isLong || bits > UINT16_MAX ? Value(static_cast<int>(bits))
                                               : Value(static_cast<std::int16_t>(bits)));
        return true;
    }

    QString ReadUpTo(QChar closing, Fault unclosed)
    {
        const qsizetype first = ++m_next;
        SkipWhile([closing](QChar character) { return character != closing; });
        if (AtLineEnd())
            RaiseInText(unclosed, {m_line, static_cast<int>(m_next - m_lineStart) + 1});
        ++m_next;
        return m_text.mid(first, m_next - 1 - first);
    }

    void ReadString()
    {
        QString text = ReadUpTo('"', Fault::UnterminatedString);
        while (Peek() == '"')
            text += '"' + ReadUpTo('"', Fault::UnterminatedString);
        AddLiteral(text);
    }

    void ReadDate()
    {
        const std::optional<double> date = ParseDate(ReadUpTo('#', Fault::Syntax), true);
        if (!date)
            RaiseInText(Fault::Syntax, Here());
        AddLiteral(Value::Date(*date));
    }

    void ReadSymbol()
    {
        static const QHash<QString, QString> pairs{{"<=", "<="}, {"=<", "<="}, {">=", ">="},
                                                   {"=>", ">="}, {"<>", "<>"}, {"><", "<>"}};
        if (const auto pair = pairs.find(m_text.mid(m_next, 2)); pair != pairs.end()) {
            m_next += 2;
            Add(Token::Kind::Symbol, *pair);
        } else if (QLatin1String("+-*/\\^&=<>(),.:").contains(Peek())) {
            ++m_next;
            Add(Token::Kind::Symbol, Taken());
        } else {
            RaiseInText(Fault::InvalidCharacter, Here());
        }
    }

    const QString& m_text;
    std::vector<Token> m_tokens;
    qsizetype m_start = 0;
    qsizetype m_next = 0;
    qsizetype m_lineStart = 0;
    int m_line = 1;
    bool m_afterBlank = false;
};

} // namespace

bool Token::IsIdentifier() const
{
    static const QStringList words =
        QString("and byref byval call case class const dim do each else elseif empty end eqv exit false for function "
                "goto if imp in is loop me mod new next not nothing null on option or preserve private public redim "
                "resume select set sub then to true until wend while with xor")
            .split(' ');
    static const QSet<QString> reserved(words.begin(), words.end());
    return kind == Kind::BracketedName || (kind == Kind::Word && !reserved.contains(key));
}

std::vector<Token> Tokenize(const QString& text)
{
    return Lexer(text).Run();
}

} // namespace vbs
