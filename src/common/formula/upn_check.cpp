#include "common/formula/upn.h"
#include "common/formula/upn_tokens.h"
#include "common/numbers/number_scanner.h"

namespace {

using OperandCheck = std::function<UpnOperandCheck(std::string_view)>;
using ArityCheck = std::function<UpnArity(int, int)>;

/// A function with its id, or a plain value that may be the count of a call.
using Entry = UpnOperandCheck;

int PushOperand(std::vector<Entry>& stack, const UpnToken& token, const OperandCheck& checkOperand)
{
    const std::string_view name = token.WithoutSign();
    if (name.empty() || stack.size() == MaxUpnStack)
        return UpnCheckResult::Malformed;

    Entry entry;
    if (const int id = FindUpnFunction(token.text); id >= 0) {
        entry = {id, true};
    } else if (!token.IsInvalidLiteral()) {
        entry = checkOperand(name);
        if (entry.value < 0)
            return entry.value;
        // The evaluator would negate the function's id, not its result.
        if (!entry.isFunction || token.IsNegated())
            entry = {LeadingInt(QByteArrayView(token.text)), false};
    }
    stack.push_back(entry);
    return UpnCheckResult::Passed;
}

int CheckCall(std::vector<Entry>& stack, const ArityCheck& checkArity, int& faultId)
{
    const int arguments = stack.back().value - 1;
    if (arguments < 1 || arguments > MaxUpnArguments || std::ssize(stack) < arguments + 2)
        return UpnCheckResult::Malformed;
    stack.resize(stack.size() - arguments - 1);
    if (!stack.back().isFunction)
        return UpnCheckResult::Malformed;

    faultId = stack.back().value;
    const UpnArity verdict = checkArity ? checkArity(faultId, arguments) : UpnArity::Accept;
    if (verdict == UpnArity::Reject || (verdict == UpnArity::BuiltInRule && !CheckUpnArity(faultId, arguments)))
        return UpnCheckResult::WrongArgumentCount;
    return UpnCheckResult::Passed;
}

int CheckOperator(std::vector<Entry>& stack, char operation, const ArityCheck& checkArity, int& faultId)
{
    if (stack.size() < 2 || operation == UpnChar::Comma)
        return UpnCheckResult::Malformed;

    int code = UpnCheckResult::Passed;
    if (operation == UpnChar::Call)
        code = CheckCall(stack, checkArity, faultId);
    else
        stack.pop_back();
    stack.back() = {};
    return code;
}

} // namespace

UpnCheckResult ExecuteUpnTokens(QByteArrayView prepared, const OperandCheck& checkOperand, const ArityCheck& checkArity)
{
    UpnCheckResult result;
    std::vector<Entry> stack;
    for (UpnTokenizer tokens(prepared); !tokens.AtEnd() && result.code == UpnCheckResult::Passed;) {
        const UpnToken token = tokens.Next();
        result.code = token.operation ? CheckOperator(stack, token.operation, checkArity, result.faultId)
                                      : PushOperand(stack, token, checkOperand);
    }
    return result;
}
