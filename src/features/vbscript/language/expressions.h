#pragma once

#include "features/vbscript/language/program.h"
#include "features/vbscript/values/operators.h"

namespace vbs {

struct Function;
struct Symbol;

class Literal final : public Expression {
public:
    explicit Literal(Value literal) : value(std::move(literal)) {}
    Value Evaluate(Frame&) override { return value; }
    bool IsLiteral() const override { return !value.Is(Type::Empty); }

    const Value value;
};

/// A sign, Not, or parentheses, which make a value of a variable.
class Unary final : public Expression {
public:
    using Operator = Value (*)(const Value&);

    Unary(Operator apply, Expression* operand) : m_apply(apply), m_operand(operand) {}
    Value Evaluate(Frame& frame) override;
    bool IsLiteral() const override { return m_operand->IsLiteral(); }

private:
    Operator m_apply; ///< null leaves the value as it is
    Expression* m_operand;
};

class Binary final : public Expression {
public:
    using Operator = Value (*)(const Value&, const Value&);

    Binary(Operator apply, Expression* left, Expression* right) : m_apply(apply), m_left(left), m_right(right) {}
    Value Evaluate(Frame& frame) override;

private:
    Operator m_apply;
    Expression* m_left;
    Expression* m_right;
};

class Comparison final : public Expression {
public:
    /// For which orders it holds.
    struct Relation {
        bool less = false;
        bool equal = false;
        bool greater = false;
    };

    Comparison(Relation relation, Expression* left, Expression* right);
    Value Evaluate(Frame& frame) override;

private:
    Relation m_relation;
    Literals m_literals;
    Expression* m_left;
    Expression* m_right;
};

class NewObject final : public Expression {
public:
    explicit NewObject(QString className) : m_className(std::move(className)) {}
    Value Evaluate(Frame& frame) override;

private:
    QString m_className;
};

class Me final : public Expression {
public:
    Value Evaluate(Frame& frame) override;
};

/// What a leading dot stands for.
class WithObject final : public Expression {
public:
    Value Evaluate(Frame& frame) override;
};

/// Whatever can be followed by arguments or indexes.
class Callable : public Expression {
public:
    Expressions arguments;
    bool isCalled = false; ///< has parentheses, or is a statement
};

/// A variable, constant, procedure or built-in function. It finds out which when it first runs.
class NameUse final : public Callable {
public:
    NameUse(QString name, bool mustBeDeclared)
        : m_name(std::move(name)), m_key(m_name.toLower()), m_mustBeDeclared(mustBeDeclared)
    {
    }

    Value Evaluate(Frame& frame) override;
    void Assign(Frame& frame, Access access, Value value) override;
    Value& Place(Frame& frame, Value& spare) override;
    QString Name() const override { return m_name; }

    /// Without regard to the indexes. Null when the name is no variable.
    Value* Variable(Frame& frame);

private:
    enum class Kind {
        Unknown,
        Local,
        LocalConstant,
        Executed,
        Global,
        Member,
        Function,
        Constant,
        HostMember,
    };

    Kind Resolve(Frame& frame);
    Kind ResolveInProcedure(Frame& frame);
    Kind DeclareImplicitly(Frame& frame);
    Value Use(Frame& frame, Access access, Value* newValue);

    QString m_name;
    QString m_key;
    bool m_mustBeDeclared;
    Kind m_kind = Kind::Unknown;
    int m_slot = 0;
    Symbol* m_symbol = nullptr;
    const ClassMember* m_member = nullptr;
    const Function* m_function = nullptr;
    Object* m_host = nullptr;
    Value m_constant;
};

class MemberUse final : public Callable {
public:
    MemberUse(Expression* object, const QString& name) : m_object(object), m_name(name), m_key(name.toLower()) {}

    Value Evaluate(Frame& frame) override { return Use(frame, Access::Get, nullptr); }
    void Assign(Frame& frame, Access access, Value value) override { Use(frame, access, &value); }
    QString Name() const override { return m_name; }

private:
    Value Use(Frame& frame, Access access, Value* newValue);

    Expression* m_object;
    QString m_name;
    QString m_key;
};

/// A further pair of parentheses: `Split(text)(0)`.
class IndexUse final : public Callable {
public:
    explicit IndexUse(Expression* holder) : m_holder(holder) {}

    Value Evaluate(Frame& frame) override;
    void Assign(Frame& frame, Access access, Value value) override;
    Value& Place(Frame& frame, Value& spare) override;

private:
    Expression* m_holder;
};

} // namespace vbs
