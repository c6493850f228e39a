#include "engine/project/model/tables/user_function_check.h"

#include "common/formula/skipped_characters.h"
#include "common/formula/upn.h"
#include "common/formula/upn_tokens.h"
#include "common/numbers/number_scanner.h"

#include <QRegularExpression>

#include <algorithm>
#include <bit>
#include <cfloat>

namespace {

using enum UserFunctionError;

/// A function without its bracket, or a value with one: A(B+1) would call the built-in function of number A.
bool HasWrongBracket(QString formula)
{
    static const QRegularExpression quoted(R"("[^"]*")");
    static const QRegularExpression wrong(R"(F\d++(?!\()|\b([A-Z]|SR|SC)\()");
    return formula.remove(quoted).remove(u' ').contains(wrong);
}

bool IsCompleteNumber(std::string_view token)
{
    NumberScanner scanner{QByteArrayView(token)};
    const std::optional<double> value = scanner.ReadDouble();
    return value && scanner.AtEnd() && *value < DBL_MAX;
}

/// Sets bit n of `letters` for the parameter 'A' + n.
UserFunctionError CheckFormulaToken(std::string_view token, int ownNumber, std::uint32_t& letters)
{
    if (token.empty())
        return Syntax;
    if (FindUpnFunction(token) >= 0 || token == "SR" || token == "SC" || token == "DLL")
        return None;
    const char first = token.front();
    if ((first >= '0' && first <= '9') || first == '.')
        return IsCompleteNumber(token) ? None : Syntax;
    if (first == UpnChar::Quote)
        return std::ranges::count(token, UpnChar::Quote) == 2 ? None : InvalidIdentifier;
    if (token.size() == 1) {
        if (first < 'A' || first > 'Z')
            return InvalidVariable;
        letters |= 1u << (first - 'A');
        return None;
    }
    if (first != 'F')
        return InvalidIdentifier;
    const int called = LeadingInt(QByteArrayView(token.substr(1)));
    return called >= 1 && called < ownNumber ? None : ForwardCall;
}

} // namespace

UserFunctionCheck CheckUserFunctionFormula(const QString& formula, int ownNumber)
{
    const std::optional<QByteArray> prepared = PrepareUpnFormula(formula);
    if (!prepared || HasWrongBracket(formula))
        return {Syntax};

    std::uint32_t letters = 0;
    for (UpnTokenizer tokens(*prepared); !tokens.AtEnd();) {
        const UpnToken token = tokens.Next();
        if (token.operation != 0)
            continue;
        if (const UserFunctionError error = CheckFormulaToken(token.WithoutSign(), ownNumber, letters); error != None)
            return {error};
    }
    if (HasSkippedCharacters(formula))
        return {Syntax};
    const int count = std::popcount(letters);
    return std::countr_one(letters) == count ? UserFunctionCheck{None, count} : UserFunctionCheck{ParameterGap};
}
