#include "features/vbscript/language/statements.h"

#include "features/vbscript/language/runtime.h"
#include "features/vbscript/values/conversions.h"

#include <QScopedValueRollback>

#include <algorithm>

namespace vbs {

namespace {

/// Only inside a catch block. Returns when the procedure resumes after errors.
void HandleError(Error& error, Position position, Frame& frame)
{
    if (error.position.line == 0 || error.inText)
        error.position = position;
    error.inText = false;
    if (!frame.resumeNext)
        throw error;
    // The subject is for whoever reads the report; scripts compare the standard text.
    if (const QString standard = DescribeError(error.number); error.description.startsWith(standard + ": '"))
        error.description = standard;
    *frame.runtime.lastError = error;
}

/// A condition that fails is followed by the next statement of the text, which `afterError` leads to.
bool Holds(Expression& condition, Position position, Frame& frame, bool afterError)
{
    try {
        const Value value = condition.Evaluate(frame);
        return !value.Is(Type::Null) && ToBoolean(value);
    } catch (Error& error) {
        HandleError(error, position, frame);
        return afterError;
    }
}

/// Evaluates what stands before a body. False after an error from which the procedure resumes: the next statement of
/// the text is then the body's first.
template <class Head>
bool RunHead(const Statement& statement, Frame& frame, Head head)
{
    try {
        head();
        return true;
    } catch (Error& error) {
        HandleError(error, statement.position, frame);
        return false;
    }
}

Value& VariableOf(NameUse& name, Frame& frame)
{
    Value* variable = name.Variable(frame);
    if (!variable)
        Raise(Fault::IllegalAssignment, name.Name());
    return *variable;
}

Value LoopNumber(Expression& expression, Frame& frame)
{
    const Value value = ToPlain(expression.Evaluate(frame));
    const double number = ToDouble(value);
    return value.Is(Type::String) ? Value(number) : value.Is(Type::Empty) ? Value(std::int16_t{0}) : value;
}

void ResizeKeeping(Value& variable, std::vector<int> sizes)
{
    const std::vector<int>& old = variable.AsArray().sizes;
    if (old.size() != sizes.size() || !std::equal(old.begin(), old.end() - 1, sizes.begin()))
        Raise(Fault::SubscriptOutOfRange);
    // Taken out of the variable meanwhile: an object that drops out may run script code.
    Value array = std::move(variable);
    try {
        array.ArrayToChange().Resize(std::move(sizes));
    } catch (...) {
        variable = std::move(array);
        throw;
    }
    variable = std::move(array);
}

} // namespace

Flow RunBlock(const Block& block, Frame& frame)
{
    for (Statement* statement : block) {
        try {
            if (const Flow flow = statement->Run(frame); flow != Flow::Next)
                return flow;
        } catch (Error& error) {
            HandleError(error, statement->position, frame);
        } catch (const std::bad_alloc&) {
            constexpr int Number = static_cast<int>(Fault::OutOfMemory);
            Error error{Number, DescribeError(Number)};
            HandleError(error, statement->position, frame);
        }
    }
    return Flow::Next;
}

Flow CallStatement::Run(Frame& frame)
{
    call->Evaluate(frame);
    return Flow::Next;
}

Flow Assignment::Run(Frame& frame)
{
    Value value = source->Evaluate(frame);
    if (access == Access::Set && !value.Is(Type::Object))
        Raise(Fault::ObjectRequired, source->Name());
    if (access == Access::Let && value.Is(Type::Object))
        value = ToPlain(value);
    target->Assign(frame, access, std::move(value));
    return Flow::Next;
}

Flow IfStatement::Run(Frame& frame)
{
    for (const Branch& branch : branches) {
        if (!branch.condition || Holds(*branch.condition, branch.position, frame, true))
            return RunBlock(branch.body, frame);
    }
    return Flow::Next;
}

Flow SelectStatement::Run(Frame& frame)
{
    const Value value = ToPlain(subject->Evaluate(frame));
    const auto matches = [&](Expression* candidate) {
        const Value other = candidate->Evaluate(frame);
        // A text that is no number matches no number, where a comparison would fail.
        const bool convertible = !value.Is(Type::String) || other.Is(Type::String) || ParseNumber(value.Text());
        return Compare(value, other, {subject->IsLiteral(), convertible && candidate->IsLiteral()}) == 0;
    };
    for (const Case& branch : cases) {
        bool chosen = branch.values.empty();
        if (!RunHead(*this, frame, [&] { chosen = chosen || std::ranges::any_of(branch.values, matches); }) || chosen)
            return RunBlock(branch.body, frame);
    }
    return Flow::Next;
}

Flow LoopStatement::Run(Frame& frame)
{
    for (bool tests = testsFirst;; tests = true) {
        frame.runtime.CheckStop();
        if (condition && tests && Holds(*condition, conditionPosition, frame, testsFirst != until) == until)
            return Flow::Next;
        if (const Flow flow = RunBlock(body, frame); flow != Flow::Next)
            return flow == Flow::ExitDo && isDo ? Flow::Next : flow;
    }
}

Flow ForStatement::Run(Frame& frame)
{
    Value value;
    Value limit;
    Value stride(std::int16_t{1});
    if (!RunHead(*this, frame, [&] {
            value = LoopNumber(*first, frame);
            limit = LoopNumber(*last, frame);
            stride = step ? LoopNumber(*step, frame) : stride;
        })) {
        const Flow flow = RunBlock(body, frame);
        return flow == Flow::ExitFor ? Flow::Next : flow;
    }
    const int beyond = ToDouble(stride) < 0 ? -1 : 1;
    for (;; value = Add(counter->Evaluate(frame), stride)) {
        frame.runtime.CheckStop();
        counter->Assign(frame, Access::Let, value);
        if (Compare(value, limit).value_or(beyond) == beyond)
            return Flow::Next;
        if (const Flow flow = RunBlock(body, frame); flow != Flow::Next)
            return flow == Flow::ExitFor ? Flow::Next : flow;
    }
}

Flow ForEachStatement::Run(Frame& frame)
{
    Value items;
    if (!RunHead(*this, frame, [&] {
            items = group->Evaluate(frame);
            if (items.Is(Type::Object))
                items = ToObject(items).Items();
            if (!items.Is(Type::Array))
                Raise(Fault::NotACollection);
        })) {
        const Flow flow = RunBlock(body, frame);
        return flow == Flow::ExitFor ? Flow::Next : flow;
    }
    for (const Value& item : items.AsArray().items) {
        frame.runtime.CheckStop();
        element->Assign(frame, item.Is(Type::Object) ? Access::Set : Access::Let, item);
        if (const Flow flow = RunBlock(body, frame); flow != Flow::Next)
            return flow == Flow::ExitFor ? Flow::Next : flow;
    }
    element->Assign(frame, Access::Let, {});
    return Flow::Next;
}

Flow WithStatement::Run(Frame& frame)
{
    Value value;
    RunHead(*this, frame, [&] { value = object->Evaluate(frame); });
    const QScopedValueRollback<const Value*> innermost(frame.with, &value);
    return RunBlock(body, frame);
}

Flow OnErrorStatement::Run(Frame& frame)
{
    frame.resumeNext = resumeNext;
    *frame.runtime.lastError = {};
    return Flow::Next;
}

Flow ReDimStatement::Run(Frame& frame)
{
    for (const Item& item : items) {
        std::vector<int> sizes;
        for (Expression* bound : item.bounds)
            sizes.push_back(std::min(ToLong(bound->Evaluate(frame)), INT32_MAX - 1) + 1);
        Value& variable = VariableOf(*item.array, frame);
        if (variable.HasFixedSize())
            Raise(Fault::ArrayFixed);
        if (preserve && variable.Is(Type::Array) && !variable.AsArray().sizes.empty())
            ResizeKeeping(variable, std::move(sizes));
        else
            variable = MakeArray(std::move(sizes));
    }
    return Flow::Next;
}

Flow EraseStatement::Run(Frame& frame)
{
    for (Expression* array : arrays) {
        Value spare;
        Value& variable = array->Place(frame, spare);
        if (!variable.Is(Type::Array))
            Raise(Fault::TypeMismatch, "Erase");
        const Value old = variable;
        Declaration{.sizes = variable.HasFixedSize() ? old.AsArray().sizes : std::vector<int>()}.Initialize(variable);
    }
    return Flow::Next;
}

} // namespace vbs
