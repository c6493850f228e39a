#include "engine/project/model/channels/token_references.h"

#include "common/numbers/number_scanner.h"

#include <QRegularExpression>

QString RewriteTokenReferences(const QString& text, const ChannelRenumbering& renumber)
{
    static const QRegularExpression dollarSignOrToken(
        QStringLiteral(R"(\$\$|\$(?:(?:[ACMTU]|UC[0-9]+)\( *|S(?=[0-9]+(?:F[A0-9])?(?:M|STD)))([0-9]+))"),
        QRegularExpression::CaseInsensitiveOption);
    QString result = text;
    for (const QRegularExpressionMatch& match : dollarSignOrToken.globalMatch(text)) {
        if (!match.hasCaptured(1))
            continue;
        const QString number = QString::number(renumber(LeadingInt(match.capturedView(1))));
        result.replace(match.capturedStart(1) + result.size() - text.size(), match.capturedLength(1), number);
    }
    return result;
}
