#include "common/formula/upn.h"
#include "common/formula/upn_functions.h"
#include "common/formula/upn_tokens.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "platform/code_page.h"

#include <algorithm>
#include <array>
#include <numbers>

#include "common/formula/exact_faults.h"

namespace {

constexpr int NoSlot = -1;

/// The value of an operand that needs no resolver.
std::optional<UpnValue> ConstantOf(const UpnToken& token)
{
    const std::string_view name = token.WithoutSign();
    const double sign = token.IsNegated() ? -1 : 1;
    if (name.empty())
        return UpnFormulaError;
    if (IsAsciiDigit(name.front()) || name.front() == '.')
        return UpnValue{sign * LeadingDouble(QByteArrayView(name)), UpnStatus::Valid};
    if (token.IsInvalidLiteral())
        return UpnValue{1, UpnStatus::Invalid};
    if (const int id = FindUpnFunction(token.text); id >= 0)
        return UpnValue{static_cast<double>(id), UpnStatus::Valid};
    if (name == "PI")
        return UpnValue{sign * std::numbers::pi, UpnStatus::Valid};
    return std::nullopt;
}

UpnValue ReportTokenTooLong(QByteArrayView prepared)
{
    for (const QString& line : {QString("!!!UPNERROR"), FromCodePage(prepared)}) {
        WriteTraceText(line);
        TraceStep(line);
    }
    return UpnFormulaError;
}

/// The value stack. Each step returns false when the formula is malformed or too large.
class Machine {
public:
    explicit Machine(UpnResolver* resolver) : m_resolver(resolver ? *resolver : m_noResolver) {}

    bool Push(UpnValue value)
    {
        if (m_size == MaxUpnStack)
            return false;
        m_stack[m_size++] = value;
        return true;
    }

    bool PushVariable(std::string_view name, int slot, bool negated)
    {
        const UpnValue variable = m_resolver.Variable(name, slot);
        return Push({negated ? -variable.value : variable.value, variable.status});
    }

    bool Apply(char operation)
    {
        if (m_size < 2)
            return false;
        const UpnValue right = m_stack[--m_size];
        if (operation == UpnChar::Call)
            return Call(right);
        m_stack[m_size - 1] = ApplyUpnOperator(operation, m_stack[m_size - 1], right);
        return true;
    }

    UpnValue Result() const { return m_size > 0 ? m_stack[0] : UpnFormulaError; }

private:
    /// `count` includes the function, which lies below its arguments.
    bool Call(UpnValue count)
    {
        const int entries = TruncateToInt(count.value);
        if (entries < 2 || entries > MaxUpnArguments + 1 || entries > m_size)
            return false;

        m_stack[m_size - 1].status |= count.status;
        m_size -= entries - 1;
        const auto arguments = std::span(m_stack).subspan(m_size, entries - 1);
        UpnValue& function = m_stack[m_size - 1];
        // An unknown name has no id, and its value 0 must not be taken for the first built-in function.
        function = function.IsValid() ? CallUpnFunction(TruncateToInt(function.value), arguments, m_resolver)
                                      : UpnValue{1, function.status};
        return true;
    }

    UpnResolver m_noResolver;
    UpnResolver& m_resolver;
    std::array<UpnValue, MaxUpnStack> m_stack; // left uninitialised: filling it would cost more than most formulas
    int m_size = 0;
};

/// An exception from a resolver ends the evaluation as a fault.
template <typename Evaluation>
UpnValue CatchingFaults(Evaluation evaluate)
{
    try {
        return evaluate();
    } catch (...) {
        return {0, UpnStatus::Fault};
    }
}

} // namespace

UpnValue UpnResolver::Variable(std::string_view, int)
{
    return {0, UpnStatus::Invalid};
}

UpnValue UpnResolver::Function(int, std::span<const UpnValue>)
{
    return {1, UpnStatus::Invalid};
}

UpnProgram::UpnProgram(QByteArrayView prepared) : m_prepared(prepared.toByteArray())
{
    for (UpnTokenizer tokens(prepared); !tokens.AtEnd();) {
        const UpnToken token = tokens.Next();
        if (token.text.size() > MaxUpnTokenLength)
            m_tokenTooLong = true;

        if (token.operation) {
            m_steps.push_back({.operation = token.operation});
        } else if (const auto constant = ConstantOf(token)) {
            m_steps.push_back({.constant = *constant});
        } else {
            m_steps.push_back({.slot = static_cast<int>(m_names.size()), .negated = token.IsNegated()});
            m_names.push_back(QByteArrayView(token.WithoutSign()).toByteArray());
        }
    }
}

UpnValue EvaluateUPN(const UpnProgram& program, UpnResolver* resolver)
{
    if (program.m_tokenTooLong)
        return ReportTokenTooLong(program.m_prepared);

    return CatchingFaults([&] {
        Machine machine(resolver);
        const auto run = [&](const UpnProgram::Step& step) {
            if (step.operation)
                return machine.Apply(step.operation);
            if (step.slot == NoSlot)
                return machine.Push(step.constant);
            const QByteArray& name = program.m_names[step.slot];
            return machine.PushVariable({name.begin(), name.end()}, step.slot, step.negated);
        };
        return std::ranges::all_of(program.m_steps, run) ? machine.Result() : UpnFormulaError;
    });
}

UpnValue EvaluateUPN(QByteArrayView prepared, UpnResolver* resolver)
{
    return CatchingFaults([&] {
        Machine machine(resolver);
        const auto run = [&machine](const UpnToken& token) {
            if (token.operation)
                return machine.Apply(token.operation);
            const auto constant = ConstantOf(token);
            return constant ? machine.Push(*constant)
                            : machine.PushVariable(token.WithoutSign(), NoSlot, token.IsNegated());
        };
        for (UpnTokenizer tokens(prepared); !tokens.AtEnd();) {
            const UpnToken token = tokens.Next();
            if (token.text.size() > MaxUpnTokenLength)
                return ReportTokenTooLong(prepared);
            if (!run(token))
                return UpnFormulaError;
        }
        return machine.Result();
    });
}

std::recursive_mutex& FormulaLock()
{
    static std::recursive_mutex lock;
    return lock;
}
