#pragma once

// The formula language. PrepareUpnFormula turns the user's infix text once into a postfix text ("A+B*C" into
// "A;B;C;*+"), ExecuteUpnTokens checks that, and EvaluateUPN computes it. For a formula that is computed at every
// scan, make a UpnProgram of the postfix text.
//
// Everything may run on any thread, several at once, and a resolver may evaluate further formulas.

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

inline constexpr int MaxUpnStack = 1000;
inline constexpr int MaxUpnArguments = 40;
inline constexpr int MaxUpnNesting = 19;
inline constexpr int MaxUpnTokenLength = 498;

/// The bits of a value's status. Resolvers may report others. These are not the codes of ValueStatus.
struct UpnStatus {
    static constexpr std::uint8_t Valid = 0;
    static constexpr std::uint8_t Fault = 1;   ///< division by zero, overflow, outside a function's domain
    static constexpr std::uint8_t Invalid = 2; ///< an input had no value
    static constexpr std::uint8_t FormulaError = 4;
};

struct UpnValue {
    double value;
    std::uint8_t status;

    bool IsValid() const { return status == UpnStatus::Valid; }
    bool operator==(const UpnValue&) const = default;
};

/// Calls with this id or a higher one reach the resolver even when an argument is not valid.
inline constexpr int FirstUpnUserFunction = 100;

/// The id of a built-in function, or -1.
int FindUpnFunction(std::string_view name);
/// Whether a built-in function takes that many arguments. Any other id takes one.
bool CheckUpnArity(int functionId, int argumentCount);

// Preparing

/// An alias: its identifier, in upper case, stands for the replacement wherever it occurs in a formula.
struct IdentifierInfo {
    QString identifier;
    QString replacement;

    bool operator==(const IdentifierInfo&) const = default;
};

/// The postfix text in the code page; nothing for a formula that is malformed or empty, or that exceeds the stack,
/// the arguments of a call or the nesting of calls.
std::optional<QByteArray> PrepareUpnFormula(const QString& formula, std::span<const IdentifierInfo> aliases = {});

// Checking

struct UpnOperandCheck {
    int value = 0; ///< a negative error code, or the id of a function
    bool isFunction = false;
};

enum class UpnArity {
    Accept,
    Reject,
    BuiltInRule, ///< let CheckUpnArity decide
};

struct UpnCheckResult {
    static constexpr int Passed = 0;
    static constexpr int WrongArgumentCount = 3;
    static constexpr int Malformed = -13;

    int code = Passed; ///< one of the above, or the operand check's error
    int faultId = -1;  ///< the function of the last call checked
};

/// `checkOperand` sees every operand but "INV" and the built-in functions, numbers included, without the negation
/// mark. Without `checkArity` any argument count passes.
UpnCheckResult ExecuteUpnTokens(QByteArrayView prepared,
                                const std::function<UpnOperandCheck(std::string_view operand)>& checkOperand,
                                const std::function<UpnArity(int functionId, int argumentCount)>& checkArity = {});

// Evaluating

/// Answers for all that is not built in, in the order of the formula from left to right. Both answer Invalid here.
class UpnResolver {
public:
    virtual ~UpnResolver() = default;

    /// The value of a name, or the id of the function that it names. The evaluator applies a minus sign. A quoted
    /// text comes with its quotes, and with 0x01 for each semicolon. `slot` is the name's index in
    /// UpnProgram::Names(), so that it can be decoded beforehand; -1 when a text is evaluated.
    virtual UpnValue Variable(std::string_view name, int slot);
    virtual UpnValue Function(int id, std::span<const UpnValue> arguments);
};

/// A prepared formula with its numbers converted and its built-in functions looked up.
class UpnProgram {
public:
    UpnProgram() = default;
    explicit UpnProgram(QByteArrayView prepared);

    bool IsEmpty() const { return m_prepared.isEmpty(); }
    const QByteArray& Prepared() const { return m_prepared; }
    /// What the resolver will be asked for: one entry for each occurrence, in the order of evaluation.
    const std::vector<QByteArray>& Names() const { return m_names; }

private:
    friend UpnValue EvaluateUPN(const UpnProgram& program, UpnResolver* resolver);

    struct Step {
        UpnValue constant{};
        int slot = -1;      ///< of a name
        char operation = 0; ///< of an operator
        bool negated = false;
    };

    QByteArray m_prepared;
    std::vector<Step> m_steps;
    std::vector<QByteArray> m_names;
    bool m_tokenTooLong = false;
};

/// Never fails: faults become the status. Uses no heap memory.
UpnValue EvaluateUPN(const UpnProgram& program, UpnResolver* resolver = nullptr);
UpnValue EvaluateUPN(QByteArrayView prepared, UpnResolver* resolver = nullptr);

/// The evaluator needs no lock. This one is for callers whose resolvers share state between threads.
std::recursive_mutex& FormulaLock();
