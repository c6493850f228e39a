#include "features/vbscript/objects/native_object.h"
#include "features/vbscript/objects/objects.h"

#include <QRegularExpression>

namespace vbs {

namespace {

class Match final : public NativeObject<Match> {
public:
    static constexpr const char* ClassName = "IMatch2";
    static constexpr const char* DefaultMember = "Value";

    Match(QRegularExpressionMatch match, int groups) : m_match(std::move(match)), m_groups(groups) {}

    static std::span<const Member> Members()
    {
        static constexpr Member members[] = {
            Property("Value", Gives<&Match::Text>), Property("FirstIndex", Gives<&Match::FirstIndex>),
            Property("Length", Gives<&Match::Length>), Property("SubMatches", Gives<&Match::SubMatches>)};
        return members;
    }

private:
    QString Text() const { return m_match.captured(); }
    int FirstIndex() const { return static_cast<int>(m_match.capturedStart()); }
    int Length() const { return static_cast<int>(m_match.capturedLength()); }

    Value SubMatches() const
    {
        std::vector<Value> groups;
        for (int group = 1; group <= m_groups; ++group)
            groups.push_back(m_match.capturedStart(group) < 0 ? Value() : Value(m_match.captured(group)));
        return MakeCollection("ISubMatches", std::move(groups));
    }

    QRegularExpressionMatch m_match;
    int m_groups;
};

/// Where the language's patterns differ from the library's: \uXXXX, [^], and a `$` that ignores no closing line feed.
QString TranslatePattern(const QString& pattern, bool multiline)
{
    static const QRegularExpression unicode(R"(^\\u[[:xdigit:]]{4})");
    constexpr int UnicodeLength = 6;
    QString translated;
    bool inClass = false;
    for (qsizetype at = 0; at < pattern.size(); ++at) {
        const QChar character = pattern[at];
        if (character == '\\' && unicode.match(pattern.mid(at, UnicodeLength)).hasMatch()) {
            translated += "\\x{" + pattern.mid(at + 2, UnicodeLength - 2) + '}';
            at += UnicodeLength - 1;
        } else if (character == '\\') {
            translated += pattern.mid(at++, 2);
        } else if (!inClass && pattern.mid(at, 3) == "[^]") {
            translated += "[\\s\\S]";
            at += 2;
        } else if (!inClass && character == '$') {
            translated += multiline ? "(?=[\\r\\n]|\\z)" : "\\z";
        } else {
            inClass = character == '[' || (inClass && character != ']');
            translated += character;
        }
    }
    return translated;
}

class RegExp final : public NativeObject<RegExp> {
public:
    static constexpr const char* ClassName = "IRegExp2";

    static std::span<const Member> Members()
    {
        static const Member members[] = {Setting<&RegExp::m_pattern, ToText>("Pattern"),
                                         Setting<&RegExp::m_global, ToBoolean>("Global"),
                                         Setting<&RegExp::m_ignoreCase, ToBoolean>("IgnoreCase"),
                                         Setting<&RegExp::m_multiline, ToBoolean>("Multiline"),
                                         Method("Test", 1, 1, Calls<&RegExp::Test>),
                                         Method("Execute", 1, 1, Calls<&RegExp::Execute>),
                                         Method("Replace", 2, 2, Calls<&RegExp::Replace>)};
        return members;
    }

private:
    template <auto Field, auto Convert>
    static constexpr Member Setting(const char* name)
    {
        return Property(name, Gives<Field>, [](RegExp& self, Arguments a) {
            self.*Field = Convert(a[0]);
            self.m_compiled.reset();
        });
    }

    QRegularExpression Compiled()
    {
        if (!m_compiled) {
            QRegularExpression::PatternOptions options;
            options.setFlag(QRegularExpression::CaseInsensitiveOption, m_ignoreCase);
            options.setFlag(QRegularExpression::MultilineOption, m_multiline);
            m_compiled.emplace(TranslatePattern(m_pattern, m_multiline), options);
        }
        if (!m_compiled->isValid())
            Raise(Fault::RegExpSyntax);
        return *m_compiled;
    }

    std::vector<QRegularExpressionMatch> Matches(const QString& text)
    {
        std::vector<QRegularExpressionMatch> matches;
        for (auto rest = Compiled().globalMatch(text); rest.hasNext() && (m_global || matches.empty());)
            matches.push_back(rest.next());
        return matches;
    }

    bool Test(Arguments a) { return Compiled().match(ToText(a[0])).hasMatch(); }

    Value Execute(Arguments a)
    {
        std::vector<Value> matches;
        for (const QRegularExpressionMatch& match : Matches(ToText(a[0])))
            matches.emplace_back(new Match(match, Compiled().captureCount()));
        return MakeCollection("IMatchCollection2", std::move(matches));
    }

    /// Fills in $1 to $99, $&, $`, $' and $$.
    static QString Expand(const QString& form, const QRegularExpressionMatch& match, const QString& text)
    {
        const int groups = match.regularExpression().captureCount();
        QString result;
        for (qsizetype at = 0; at < form.size(); ++at) {
            const QChar code = form[at] == '$' && at + 1 < form.size() ? form[at + 1] : QChar();
            const QString two = code.isDigit() ? form.mid(at + 1, 2) : QString();
            const QString digits =
                two.toInt() >= 1 && two.toInt() <= groups && two.back().isDigit() ? two : two.left(1);
            if (digits.toInt() >= 1 && digits.toInt() <= groups) {
                result += match.captured(digits.toInt());
                at += digits.size();
            } else if (QLatin1String("&`'$").contains(code)) {
                result += code == '&'    ? match.captured()
                          : code == '`'  ? text.left(match.capturedStart())
                          : code == '\'' ? text.mid(match.capturedEnd())
                                         : "$";
                ++at;
            } else {
                result += form[at];
            }
        }
        return result;
    }

    /// A procedure from GetRef gets the match, its groups, its position and the whole text.
    static QString AskProcedure(Value procedure, const QRegularExpressionMatch& match, const QString& text)
    {
        std::vector<Value> arguments;
        for (int group = 0; group <= match.regularExpression().captureCount(); ++group)
            arguments.emplace_back(match.captured(group));
        arguments.insert(arguments.end(), {static_cast<int>(match.capturedStart()), text});
        return ToText(Index(procedure, Access::Get, arguments));
    }

    Value Replace(Arguments a)
    {
        const QString text = ToText(a[0]);
        const bool asks = a[1].Is(Type::Object) && ToObject(a[1]).TakesReferences();
        QString result;
        qsizetype from = 0;
        for (const QRegularExpressionMatch& match : Matches(text)) {
            result += text.mid(from, match.capturedStart() - from);
            result += asks ? AskProcedure(a[1], match, text) : Expand(ToText(a[1]), match, text);
            from = match.capturedEnd();
            if (result.size() > MaxStringLength)
                Raise(Fault::OutOfStringSpace);
        }
        return result + text.mid(from);
    }

    QString m_pattern;
    bool m_global = false;
    bool m_ignoreCase = false;
    bool m_multiline = false;
    std::optional<QRegularExpression> m_compiled;
};

} // namespace

Value MakeRegExp()
{
    return new RegExp;
}

} // namespace vbs
