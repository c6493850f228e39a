#include "features/scripting/jscript/jscript_engine.h"

#include "features/scripting/jscript/jscript_bridge.h"
#include "features/vbscript/values/locale.h"

#include <QRegularExpression>
#include <QSet>

namespace {

const QString ScriptName = QStringLiteral("script");

/// Whatever could be a name, also within the strings that a script may evaluate.
QSet<QString> WordsOf(const QString& text)
{
    static const QRegularExpression word(R"([A-Za-z_]\w*)");
    QSet<QString> words;
    for (const QRegularExpressionMatch& match : word.globalMatch(text))
        words.insert(match.captured());
    return words;
}

/// A call may stand to the left of "=", which the engine refuses: `d.Item(k) = v` becomes `d.Item.$at(k).value = v`.
/// Loops call `$goesOn()` before their condition, so that one without an end can be ended.
QString Rewrite(QString text)
{
    static const QRegularExpression assignment(R"(\)\s*(?:[-+*/%&|^]|<<|>>>?)?=(?![=>]))");
    static const QRegularExpression loop(R"(\b(?:while|for)\b)");
    static const QRegularExpression token(
        R"(//.*+|/\*(?s:.*?)(?:\*/|\z)|"(?:\\(?s:.)|[^"\\])*+"?|'(?:\\(?s:.)|[^'\\])*+'?|[\w$]++|\s++|(?s:.))");
    static const QRegularExpression pattern(R"(/(?:\\.|\[(?:\\.|[^]\\\n])*+]|[^/\\\n[])++/\w*+)");
    static const QRegularExpression beforeOperand(
        R"(^(?:[^\w$)\]]|return|typeof|case|in|else|do|void|delete|throw|)$)");
    constexpr auto Anchored = QRegularExpression::AnchorAtOffsetMatchOption;
    if (!text.contains(assignment) && !text.contains(loop))
        return text;

    struct Bracket {
        std::optional<qsizetype> call; ///< where it begins, if it calls something
        bool awaitsCondition = false;  ///< of a "for"
    };
    std::vector<std::pair<qsizetype, const char*>> insertions;
    std::vector<Bracket> open;
    std::optional<qsizetype> condition; // of a "for", which may have none
    QString before;
    for (qsizetype at = 0; at < text.size();) {
        const bool atOperand = beforeOperand.match(before).hasMatch();
        QRegularExpressionMatch match = pattern.match(text, at, QRegularExpression::NormalMatch, Anchored);
        if (!atOperand || !match.hasMatch() || match.captured().startsWith("/*"))
            match = token.match(text, at, QRegularExpression::NormalMatch, Anchored);
        if (!match.hasMatch())
            return text; // no sound UTF-16
        const QString word = match.captured();
        at = match.capturedEnd();
        if (word.trimmed().isEmpty() || word.startsWith("//") || word.startsWith("/*"))
            continue;
        if (condition)
            insertions.emplace_back(*std::exchange(condition, std::nullopt), word == ';' ? "$goesOn()" : "$goesOn(),");
        if (word == '(') {
            open.push_back({atOperand ? std::nullopt : std::optional(at - 1), before == "for"});
            if (before == "while")
                insertions.emplace_back(at, "$goesOn(),");
        } else if (word == '{') {
            open.emplace_back();
        } else if (word == ';' && !open.empty() && std::exchange(open.back().awaitsCondition, false)) {
            condition = at;
        } else if ((word == ')' || word == '}') && !open.empty()) {
            if (open.back().call &&
                assignment.match(text, at - 1, QRegularExpression::NormalMatch, Anchored).hasMatch())
                insertions.insert(insertions.end(), {{*open.back().call, ".$at"}, {at, ".value"}});
            open.pop_back();
        }
        before = before == '.' ? QString("name") : word;
    }
    std::ranges::sort(insertions, std::greater());
    for (const auto& [at, addition] : insertions)
        text.insert(at, addition);
    return text;
}

/// The frames are "function:line:column:file". The engine knows columns only for faults of the text; otherwise it is
/// the start of the line's statement.
vbs::Position PlaceOfError(const QStringList& frames, const QString& text)
{
    static const QRegularExpression inScript(R"(:-?(\d+):(-?\d+):(?:file:)?)" + ScriptName + '$');
    static const QRegularExpression visible(R"(\S)");
    for (const QString& frame : frames) {
        if (const QRegularExpressionMatch match = inScript.match(frame); match.hasMatch()) {
            const int line = match.captured(1).toInt();
            const int column = match.captured(2).toInt();
            const auto indent = static_cast<int>(text.section('\n', line - 1, line - 1).indexOf(visible));
            return {line, column > 0 ? column : std::max(indent, 0) + 1};
        }
    }
    return {};
}

} // namespace

JScriptEngine::JScriptEngine() : m_bridge(std::make_unique<JScriptBridge>()) {}

JScriptEngine::~JScriptEngine() = default;

void JScriptEngine::AddNamedItem(const QString& name, const vbs::Value& object)
{
    m_bridge->Publish(name, object);
    m_items.push_back(object);
}

std::optional<vbs::Error> JScriptEngine::Run(const QString& text)
{
    const vbs::LocaleScope locale;
    // Bare names are case-blind, which the language is not: each spelling that occurs is published.
    for (const QString& word : WordsOf(text)) {
        for (const vbs::Value& item : m_items) {
            if (item.AsObject()->KindOf(word.toLower()) != vbs::Object::MemberKind::None) {
                m_bridge->PublishMember(word, item);
                break;
            }
        }
    }

    QStringList frames;
    const QJSValue thrown = m_bridge->Engine().evaluate(Rewrite(text), ScriptName, 1, &frames);
    if (frames.isEmpty() || m_bridge->Engine().isInterrupted())
        return std::nullopt;
    vbs::Error error{.number = thrown.property("number").toInt() & UINT16_MAX,
                     .description = thrown.isError() ? thrown.property("message").toString() : thrown.toString(),
                     .position = PlaceOfError(frames, text)};
    error.inText = thrown.errorType() == QJSValue::SyntaxError && !frames.join('\n').contains("%entry");
    if (thrown.errorType() == QJSValue::RangeError && error.description.contains("call stack")) {
        error.number = static_cast<int>(vbs::Fault::OutOfStackSpace);
        error.description = vbs::DescribeError(error.number);
    }
    return error;
}

vbs::RunControl& JScriptEngine::Control()
{
    return m_bridge->Control();
}

void JScriptEngine::Stop()
{
    Control().Stop();
    m_bridge->Engine().setInterrupted(true);
}
