#include "features/vbscript/language/expressions.h"

#include "features/vbscript/language/runtime.h"
#include "features/vbscript/library/library.h"
#include "features/vbscript/values/conversions.h"

#include <QVarLengthArray>

#include <forward_list>
#include <typeinfo>

namespace vbs {

namespace {

/// The evaluated arguments of one call, and behind them the value of an assignment.
class ArgumentValues {
public:
    ArgumentValues(Frame& frame, const Expressions& arguments, bool byReference = false, Value* newValue = nullptr)
    {
        Runtime::CheckStack();
        for (Expression* argument : arguments) {
            const bool mayBeVariable = byReference && typeid(*argument) == typeid(NameUse);
            m_values.append(mayBeVariable ? Refer(frame, static_cast<NameUse&>(*argument)) : argument->Evaluate(frame));
        }
        if (newValue)
            m_values.append(std::move(*newValue));
    }

    operator Arguments() { return {m_values.data(), static_cast<std::size_t>(m_values.size())}; }

    /// After the call: puts back the array elements that it has changed, and passes on its result.
    Value Finish(Value result)
    {
        for (Loan& loan : m_loans) {
            if (!loan.value.IsIdentical(loan.original) && loan.array->Is(Type::Array)) {
                loan.indexes.push_back(std::move(loan.value));
                Index(*loan.array, Access::Let, loan.indexes);
            }
        }
        return result;
    }

private:
    /// An element is lent as a copy, since the callee could resize its array.
    struct Loan {
        Value* array;
        std::vector<Value> indexes;
        Value original;
        Value value;
    };

    Value Refer(Frame& frame, NameUse& name)
    {
        Value* variable = name.Variable(frame);
        if (variable && (!name.isCalled || (name.arguments.empty() && variable->Is(Type::Array))))
            return Value::ReferenceTo(*variable);
        if (!variable || !variable->Is(Type::Array))
            return name.Evaluate(frame);
        Loan& loan = m_loans.emplace_front(Loan{variable, {}, {}, {}});
        for (Expression* index : name.arguments)
            loan.indexes.push_back(index->Evaluate(frame));
        loan.value = loan.original = Index(*variable, Access::Get, loan.indexes);
        return Value::ReferenceTo(loan.value);
    }

    QVarLengthArray<Value, 4> m_values;
    std::forward_list<Loan> m_loans;
};

bool TakesReferences(const Value& value)
{
    return value.Is(Type::Object) && value.AsObject() && value.AsObject()->TakesReferences();
}

Value& PlaceOfElement(Value& holder, Arguments indexes, Value& spare)
{
    if (!holder.Is(Type::Array))
        return spare = Index(holder, Access::Get, indexes);
    const std::size_t offset = holder.AsArray().OffsetOf(indexes);
    return holder.ArrayToChange().items[offset];
}

} // namespace

Value Unary::Evaluate(Frame& frame)
{
    return m_apply ? m_apply(m_operand->Evaluate(frame)) : m_operand->Evaluate(frame);
}

Value Binary::Evaluate(Frame& frame)
{
    const Value left = m_left->Evaluate(frame);
    return m_apply(left, m_right->Evaluate(frame));
}

Comparison::Comparison(Relation relation, Expression* left, Expression* right)
    : m_relation(relation), m_literals{left->IsLiteral(), right->IsLiteral()}, m_left(left), m_right(right)
{
}

Value Comparison::Evaluate(Frame& frame)
{
    const Value left = m_left->Evaluate(frame);
    const std::optional<int> order = Compare(left, m_right->Evaluate(frame), m_literals);
    if (!order)
        return Value::Null();
    return *order < 0 ? m_relation.less : *order == 0 ? m_relation.equal : m_relation.greater;
}

Value NewObject::Evaluate(Frame& frame)
{
    return frame.runtime.New(m_className);
}

Value Me::Evaluate(Frame& frame)
{
    if (!frame.me)
        Raise(Fault::InvalidMe);
    return frame.me;
}

Value WithObject::Evaluate(Frame& frame)
{
    if (!frame.with)
        Raise(Fault::UnqualifiedReference);
    return *frame.with;
}

NameUse::Kind NameUse::ResolveInProcedure(Frame& frame)
{
    const Procedure& procedure = *frame.procedure;
    const bool isRecursion = isCalled && m_key == procedure.key;
    if (const Procedure::Slot slot = procedure.names.value(m_key); slot.isLocal && !isRecursion) {
        m_slot = slot.index;
        return slot.isConstant ? Kind::LocalConstant : Kind::Local;
    }
    if (frame.executeVariables.contains(m_key))
        return Kind::Executed;
    if (!procedure.owner || !procedure.owner->members.contains(m_key))
        return Kind::Unknown;
    m_member = &procedure.owner->members.at(m_key);
    return Kind::Member;
}

NameUse::Kind NameUse::Resolve(Frame& frame)
{
    if (const Kind kind = frame.procedure ? ResolveInProcedure(frame) : Kind::Unknown; kind != Kind::Unknown)
        return kind;
    if ((m_symbol = frame.runtime.FindSymbol(m_key)))
        return Kind::Global;
    if ((m_function = FindFunction(m_key)))
        return Kind::Function;
    if (const std::optional<Value> constant = FindConstant(m_key)) {
        m_constant = *constant;
        return Kind::Constant;
    }
    if ((m_host = frame.runtime.FindOwnerOf(m_key)))
        return Kind::HostMember;
    return DeclareImplicitly(frame);
}

NameUse::Kind NameUse::DeclareImplicitly(Frame& frame)
{
    if (m_mustBeDeclared || isCalled)
        Raise(m_mustBeDeclared ? Fault::VariableUndefined : Fault::TypeMismatch, m_name);
    if (!frame.procedure) {
        m_symbol = &frame.runtime.AddSymbol(m_key);
        return Kind::Global;
    }
    const auto slot = frame.procedure->names.find(m_key);
    if (slot == frame.procedure->names.end())
        return Kind::Executed;
    slot->isLocal = true;
    m_slot = slot->index;
    return Kind::Local;
}

Value* NameUse::Variable(Frame& frame)
{
    if (m_kind == Kind::Unknown)
        m_kind = Resolve(frame);
    switch (m_kind) {
    case Kind::Local:
        return &frame.locals[m_slot].Target();
    case Kind::Global:
        return m_symbol->procedure || m_symbol->isConstant ? nullptr : &m_symbol->value;
    case Kind::Executed:
        return &frame.executeVariables[m_key];
    case Kind::Member:
        return m_member->field >= 0 ? &frame.me->Field(m_member->field) : nullptr;
    default:
        return nullptr;
    }
}

Value NameUse::Evaluate(Frame& frame)
{
    if (const Value* variable = Variable(frame); variable && !isCalled)
        return *variable;
    return Use(frame, Access::Get, nullptr);
}

void NameUse::Assign(Frame& frame, Access access, Value value)
{
    if (Value* variable = Variable(frame); variable && !isCalled)
        *variable = std::move(value);
    else
        Use(frame, access, &value);
}

Value& NameUse::Place(Frame& frame, Value& spare)
{
    Value* variable = Variable(frame);
    if (!variable)
        return spare = Evaluate(frame);
    return isCalled ? PlaceOfElement(*variable, ArgumentValues(frame, arguments), spare) : *variable;
}

Value NameUse::Use(Frame& frame, Access access, Value* newValue)
{
    if (Value* variable = Variable(frame)) {
        if (!variable->Is(Type::Array) && !variable->Is(Type::Object))
            Raise(Fault::TypeMismatch, m_name);
        ArgumentValues values(frame, arguments, TakesReferences(*variable), newValue);
        return values.Finish(Index(*variable, access, values));
    }
    if (m_kind == Kind::HostMember)
        return m_host->Invoke(m_key, access, ArgumentValues(frame, arguments, false, newValue));
    if (m_kind == Kind::Member) {
        ArgumentValues values(frame, arguments, true, newValue);
        return values.Finish(frame.me->Use(*m_member, access, values));
    }
    if (newValue)
        Raise(Fault::IllegalAssignment, m_name);
    if (m_kind == Kind::Function)
        return CallFunction(*m_function, ArgumentValues(frame, arguments));
    if (m_kind == Kind::Global && m_symbol->procedure) {
        ArgumentValues values(frame, arguments, true);
        return values.Finish(frame.runtime.Call(*m_symbol->procedure, nullptr, values));
    }
    if (isCalled)
        Raise(Fault::TypeMismatch, m_name);
    return m_kind == Kind::Global ? m_symbol->value : m_kind == Kind::Constant ? m_constant : frame.locals[m_slot];
}

Value MemberUse::Use(Frame& frame, Access access, Value* newValue)
{
    Runtime::CheckStack();
    const Value object = m_object->Evaluate(frame);
    Object& holder = ToObject(object, m_object->Name());
    ArgumentValues values(frame, arguments, holder.TakesReferences(), newValue);
    return values.Finish(holder.Invoke(m_key, access, values));
}

Value IndexUse::Evaluate(Frame& frame)
{
    Runtime::CheckStack();
    Value holder = m_holder->Evaluate(frame);
    ArgumentValues values(frame, arguments, TakesReferences(holder));
    return values.Finish(Index(holder, Access::Get, values));
}

void IndexUse::Assign(Frame& frame, Access access, Value value)
{
    ArgumentValues values(frame, arguments, false, &value);
    Value spare;
    Index(m_holder->Place(frame, spare), access, values);
}

Value& IndexUse::Place(Frame& frame, Value& spare)
{
    ArgumentValues values(frame, arguments);
    return PlaceOfElement(m_holder->Place(frame, spare), values, spare);
}

} // namespace vbs
