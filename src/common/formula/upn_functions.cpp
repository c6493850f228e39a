#include "common/formula/upn_functions.h"

#include "common/numbers/numeric.h"

#include <algorithm>
#include <cerrno>
#include <cfenv>
#include <limits>
#include <optional>
#ifdef __SSE2__
#include <xmmintrin.h>
#endif

#include "common/formula/exact_faults.h"

namespace {

using Arguments = std::span<const UpnValue>;

constexpr UpnValue InvalidResult{1, UpnStatus::Invalid};
constexpr UpnValue FaultResult{1, UpnStatus::Fault};
constexpr double EqualityTolerance = 0.0001;
constexpr int BitsPerWord = 32;

constexpr UpnValue Valid(double value)
{
    return {value, UpnStatus::Valid};
}

// Faults. The floating-point flags and errno belong to the thread, so evaluations do not disturb each other.

constexpr int FaultFlags = FE_OVERFLOW | FE_UNDERFLOW | FE_DIVBYZERO | FE_INVALID;

/// `std::fetestexcept` asks the old coprocessor too, which no formula uses and which takes longer than most of them.
bool HasFaultFlag()
{
#ifdef __SSE2__
    return (_mm_getcsr() & FaultFlags) != 0;
#else
    return std::fetestexcept(FaultFlags) != 0;
#endif
}

/// Tells whether a fault has happened since the last call.
bool TakeFault()
{
    // Testing the flags is much cheaper than clearing them.
    if (errno != EDOM && !HasFaultFlag())
        return false;
    errno = 0;
    std::feclearexcept(FaultFlags);
    return true;
}

/// The compiler does not know that arithmetic sets flags; this keeps it on its side of a call of TakeFault.
double Pinned(double value)
{
    const volatile double pinned = value;
    return pinned;
}

UpnValue WithFault(UpnValue result)
{
    result.value = Pinned(result.value);
    if (TakeFault())
        result.status |= UpnStatus::Fault;
    return result;
}

/// A function of the math library that fails gives 0.
UpnValue LibraryResult(double value)
{
    const UpnValue result = WithFault(Valid(value));
    return result.IsValid() ? result : UpnValue{0, result.status};
}

/// The result, if it shows by itself that there was no fault. To ask the processor takes longer than the arithmetic.
std::optional<double> ComputeOrdinary(char operation, double left, double right)
{
    // A product may be zero because it is too small, a sum is not.
    bool isSum = false;
    double value = 0;
    switch (operation) {
    case '+':
        value = left + right;
        isSum = true;
        break;
    case '-':
        value = left - right;
        isSum = true;
        break;
    case '*':
        value = left * right;
        break;
    case '/':
        if (right == 0)
            return std::nullopt;
        value = left / right;
        break;
    default:
        return std::nullopt;
    }
    const double size = std::fabs(value);
    const bool isOrdinary = size > 2 * std::numeric_limits<double>::min() && size <= std::numeric_limits<double>::max();
    return isOrdinary || (isSum && value == 0) ? std::optional(value) : std::nullopt;
}

std::uint32_t LowBits(double value)
{
    return static_cast<std::uint32_t>(TruncateToInt64(value));
}

UpnValue Compute(char operation, double left, double right)
{
    switch (operation) {
    case '+':
        return Valid(left + right);
    case '-':
        return Valid(left - right);
    case '*':
        return Valid(left * right);
    case '/':
        return right != 0 ? Valid(left / right) : FaultResult;
    case '^':
        return LibraryResult(std::pow(left, right));
    case '&':
        return Valid(LowBits(left) & LowBits(right));
    case '|':
        return Valid(LowBits(left) | LowBits(right));
    default:
        return UpnFormulaError;
    }
}

// The built-in functions

template <double (*Function)(double)>
UpnValue OfFirst(Arguments arguments)
{
    return LibraryResult(Function(arguments[0].value));
}

/// The third argument when the comparison of the first two holds, else the fourth.
template <typename Comparison>
UpnValue Select(Arguments arguments)
{
    if (const std::uint8_t status = arguments[0].status | arguments[1].status)
        return {1, status};
    return Comparison()(arguments[0].value, arguments[1].value) ? arguments[2] : arguments[3];
}

struct RoughlyEqual {
    bool operator()(double a, double b) const { return std::fabs(a - b) < EqualityTolerance; }
};

bool IsTrue(const UpnValue& argument)
{
    return argument.value != 0;
}

UpnValue And(Arguments arguments)
{
    return Valid(std::ranges::all_of(arguments, IsTrue));
}

UpnValue Or(Arguments arguments)
{
    return Valid(std::ranges::any_of(arguments, IsTrue));
}

UpnValue Xor(Arguments arguments)
{
    return Valid(std::ranges::any_of(arguments, [&](const UpnValue& other) { return other != arguments[0]; }));
}

UpnValue Not(Arguments arguments)
{
    return Valid(!IsTrue(arguments[0]));
}

template <typename IsBetter>
UpnValue Extreme(Arguments arguments)
{
    UpnValue best = InvalidResult;
    for (const UpnValue& argument : arguments) {
        if (argument.IsValid() && (!best.IsValid() || IsBetter()(argument.value, best.value)))
            best = argument;
    }
    return best;
}

UpnValue Mean(Arguments arguments)
{
    double sum = 0;
    int count = 0;
    for (const UpnValue& argument : arguments) {
        if (argument.IsValid()) {
            sum += argument.value;
            ++count;
        }
    }
    return count > 0 ? Valid(sum / count) : InvalidResult;
}

UpnValue Bit(Arguments arguments)
{
    const int number = TruncateToInt(arguments[1].value);
    if (number < 1 || number > BitsPerWord)
        return FaultResult;
    return Valid(LowBits(arguments[0].value) >> (number - 1) & 1);
}

UpnValue ReplacementValue(Arguments arguments)
{
    return arguments[0].IsValid() ? arguments[0] : arguments[1];
}

enum Trait : unsigned {
    MoreArguments = 0x1,
    InvalidArguments = 0x2, ///< the function deals with them itself
};

struct BuiltIn {
    std::string_view name;
    UpnValue (*compute)(Arguments);
    int arguments = 1;
    unsigned traits = 0;
};

/// The index is the function's id.
constexpr BuiltIn UpnFunctionTable[] = {
    {"SIN", OfFirst<sin>},
    {"COS", OfFirst<cos>},
    {"TAN", OfFirst<tan>},
    {"SQRT", OfFirst<sqrt>},
    {"LN", OfFirst<log>},
    {"LOG", OfFirst<log10>},
    {"EXP", OfFirst<exp>},
    {"SINH", OfFirst<sinh>},
    {"COSH", OfFirst<cosh>},
    {"TANH", OfFirst<tanh>},
    {"ASIN", OfFirst<asin>},
    {"ACOS", OfFirst<acos>},
    {"ATAN", OfFirst<atan>},
    {"ABS", OfFirst<fabs>},
    {"GT", Select<std::greater<>>, 4, InvalidArguments},
    {"EQ", Select<RoughlyEqual>, 4, InvalidArguments},
    {"AND", And, 1, MoreArguments},
    {"OR", Or, 1, MoreArguments},
    {"XOR", Xor, 1, MoreArguments},
    {"NOT", Not},
    {"ITG", OfFirst<IntegerPart>},
    {"FRAC", OfFirst<FractionPart>},
    {"MIN", Extreme<std::less<>>, 1, MoreArguments | InvalidArguments},
    {"MAX", Extreme<std::greater<>>, 1, MoreArguments | InvalidArguments},
    {"MEAN", Mean, 1, MoreArguments | InvalidArguments},
    {"BIT", Bit, 2},
    {"RV", ReplacementValue, 2, InvalidArguments},
    {"GE", Select<std::greater_equal<>>, 4},
};

const BuiltIn* FindBuiltIn(int id)
{
    return id >= 0 && id < std::ssize(UpnFunctionTable) ? &UpnFunctionTable[id] : nullptr;
}

} // namespace

int FindUpnFunction(std::string_view name)
{
    const auto* found = std::ranges::find(UpnFunctionTable, name, &BuiltIn::name);
    return found != std::end(UpnFunctionTable) ? static_cast<int>(found - UpnFunctionTable) : -1;
}

bool CheckUpnArity(int functionId, int argumentCount)
{
    const BuiltIn* function = FindBuiltIn(functionId);
    if (!function)
        return argumentCount == 1;
    return function->traits & MoreArguments ? argumentCount >= function->arguments
                                            : argumentCount == function->arguments;
}

UpnValue ApplyUpnOperator(char operation, UpnValue left, UpnValue right)
{
    if (const std::uint8_t status = left.status | right.status)
        return {1, status};
    if (const std::optional<double> value = ComputeOrdinary(operation, left.value, right.value))
        return Valid(*value);
    TakeFault();
    return WithFault(Compute(operation, Pinned(left.value), Pinned(right.value)));
}

UpnValue CallUpnFunction(int id, Arguments arguments, UpnResolver& resolver)
{
    const BuiltIn* function = FindBuiltIn(id);
    if (function && std::ssize(arguments) < function->arguments)
        return UpnFormulaError;
    const bool takesInvalid = function ? (function->traits & InvalidArguments) != 0 : id >= FirstUpnUserFunction;
    if (!takesInvalid && !std::ranges::all_of(arguments, &UpnValue::IsValid))
        return InvalidResult;

    TakeFault();
    return WithFault(function ? function->compute(arguments) : resolver.Function(id, arguments));
}
