#include "common/strings/mask_passwords.h"

#include <QRegularExpression>

QString MaskPasswords(QString connection)
{
    // In braces or quotes a value may hold semicolons; a doubled closing character stands for itself.
    static const QRegularExpression keyword(
        R"(((?:pwd|password)\s*=)\s*(?:\{(?:[^}]|\}\})*\}?|"(?:[^"]|"")*"?|'(?:[^']|'')*'?)?[^;]*)",
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression urlLogin(R"((://[^/:]*:)[^/]*@)");
    return connection.replace(urlLogin, "\\1***@").replace(keyword, "\\1***");
}
