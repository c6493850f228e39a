#include "engine/project/model/channels/formula_references.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"

#include <QRegularExpression>

namespace {

enum Capture {
    Name = 1,
    Number = 2,
    SecondNumber = 3
};

/// Copies a formula, putting new numbers into the references it meets.
class ReferenceRewriter {
public:
    ReferenceRewriter(const QString& formula, const ChannelRenumbering& renumber)
        : m_formula(formula), m_renumber(renumber)
    {
    }

    QString Run()
    {
        bool quoted = false;
        while (m_position < m_formula.size()) {
            if (!quoted && AtWordStart() && (TakeRange() || TakeVariable() || TakeTotalizer()))
                continue;
            if (m_formula[m_position] == u'"')
                quoted = !quoted;
            m_result += m_formula[m_position++];
        }
        return m_result;
    }

private:
    bool AtWordStart() const
    {
        return IsAsciiLetter(m_formula[m_position].unicode()) &&
               (m_position == 0 || !IsAsciiLetter(m_formula[m_position - 1].unicode()));
    }

    /// Moves past a match at the current position and copies its name.
    bool Take(const QRegularExpression& pattern)
    {
        m_match = pattern.match(m_formula, m_position, QRegularExpression::NormalMatch,
                                QRegularExpression::AnchorAtOffsetMatchOption);
        if (!m_match.hasMatch())
            return false;
        m_result += m_match.capturedView(Name);
        m_position = m_match.capturedEnd();
        return true;
    }

    QString Renumbered(Capture capture) const
    {
        return QString::number(m_renumber(LeadingInt(m_match.capturedView(capture))));
    }

    bool TakeVariable()
    {
        static const QRegularExpression pattern(QStringLiteral("([XMYNZ][A-Z]?)([0-9]+)"));
        if (!Take(pattern))
            return false;
        m_result += Renumbered(Number).leftJustified(m_match.capturedLength(Number));
        return true;
    }

    bool TakeTotalizer()
    {
        static const QRegularExpression pattern(QStringLiteral("(TR)([0-9]+)(?=_)"));
        if (!Take(pattern))
            return false;
        m_result += Renumbered(Number);
        return true;
    }

    bool TakeRange()
    {
        static const QRegularExpression pattern(QStringLiteral("(R[XM][A-Z]* *\\() *([0-9]+) *, *([0-9]+)"));
        if (!Take(pattern))
            return false;
        m_result += Renumbered(Number);
        m_result += u',';
        m_result += Renumbered(SecondNumber);
        return true;
    }

    const QString& m_formula;
    const ChannelRenumbering& m_renumber;
    QRegularExpressionMatch m_match;
    qsizetype m_position = 0;
    QString m_result;
};

} // namespace

QString RewriteChannelReferences(const QString& formula, const ChannelRenumbering& renumber)
{
    return ReferenceRewriter(formula, renumber).Run();
}
