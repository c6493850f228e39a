#include "features/vbscript/language/runtime.h"

#include "features/vbscript/language/parser.h"
#include "features/vbscript/language/statements.h"
#include "features/vbscript/objects/objects.h"

#include <QScopedValueRollback>
#include <QVarLengthArray>

namespace vbs {

namespace {

/// Of the 8 MB that a thread has.
constexpr std::uintptr_t StackBudget = 3 << 20;

thread_local Runtime* innermost = nullptr;
thread_local std::uintptr_t stackTop = 0;

std::uintptr_t StackPosition()
{
    return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
}

class ProcedureReference final : public ScriptedObject {
public:
    ProcedureReference(Runtime& runtime, Procedure& procedure) : ScriptedObject(runtime), m_procedure(procedure) {}

    QString TypeName() const override { return "Object"; }
    Value Invoke(const QString& name, Access access, Arguments arguments) override
    {
        if (!name.isEmpty() || access != Access::Get)
            Raise(Fault::NoSuchMember, name);
        return LivingRuntime().Call(m_procedure, nullptr, arguments);
    }

private:
    Procedure& m_procedure;
};

} // namespace

void Declaration::Initialize(Value& variable) const
{
    if (constant)
        variable = *constant;
    if (sizes)
        variable = MakeArray(*sizes);
    if (sizes && !sizes->empty())
        variable.FixSize();
}

ScriptedObject::ScriptedObject(Runtime& runtime)
    : m_runtime(&runtime), m_entry(runtime.m_objects.insert(runtime.m_objects.end(), this))
{
}

ScriptedObject::~ScriptedObject()
{
    ScriptedObject::Abandon();
}

void ScriptedObject::Abandon()
{
    if (m_runtime)
        std::exchange(m_runtime, nullptr)->m_objects.erase(m_entry);
}

Runtime& ScriptedObject::LivingRuntime() const
{
    if (!m_runtime)
        Raise(Fault::ObjectRequired);
    return *m_runtime;
}

Instance::Instance(Runtime& runtime, const ClassDefinition& definition)
    : ScriptedObject(runtime), m_class(definition), m_className(definition.name), m_fields(definition.fields.size())
{
    for (std::size_t index = 0; index < m_fields.size(); ++index)
        definition.fields[index].Initialize(m_fields[index]);
}

Value Instance::Invoke(const QString& name, Access access, Arguments arguments)
{
    LivingRuntime();
    const auto found = m_class.members.find(name.isEmpty() ? m_class.defaultKey : name);
    if (found == m_class.members.end())
        Raise(Fault::NoSuchMember, name);
    const ClassMember& member = found->second;
    const Procedure* procedure = member.For(access) ? member.For(access) : member.For(Access::Get);
    if (procedure ? !procedure->isPublic : member.field >= 0 && !member.isPublicField)
        Raise(Fault::NoSuchMember, name);
    return Use(member, access, arguments);
}

Value Instance::Use(const ClassMember& member, Access access, Arguments arguments)
{
    const bool indexed = arguments.size() > (access == Access::Get ? 0 : 1);
    if (member.field >= 0) {
        Value& field = m_fields[member.field];
        if (indexed)
            return Index(field, access, arguments);
        if (access == Access::Get)
            return field;
        field = arguments.back();
        return {};
    }
    Procedure* procedure = member.For(access);
    Procedure* getter = member.For(Access::Get);
    // A property without parameters hands them on to the array or object that it gives.
    if (indexed && getter && getter->hasResult && getter->byValue.empty() && (!procedure || procedure == getter)) {
        Value result = LivingRuntime().Call(*getter, this, {});
        if (!result.Is(Type::Object) && (!result.Is(Type::Array) || access != Access::Get))
            Raise(Fault::WrongArgumentCount, getter->key);
        return Index(result, access, arguments);
    }
    if (!procedure)
        Raise(Fault::WrongArgumentCount);
    return LivingRuntime().Call(*procedure, this, arguments);
}

void Instance::RunEvent(const QString& key)
{
    if (const auto found = m_class.members.find(key); found != m_class.members.end())
        Use(found->second, Access::Get, {});
}

// Called from destructors, so nothing may leave it.
void Instance::Terminate()
{
    if (std::exchange(m_terminated, true))
        return;
    try {
        RunEvent(QStringLiteral("class_terminate"));
    } catch (const Error& error) {
        LivingRuntime().NoteLateError(error);
    } catch (...) {
    }
}

void Instance::Abandon()
{
    m_terminated = true;
    ScriptedObject::Abandon();
    m_fields.clear();
}

Runtime::Runtime(const std::vector<NamedItem>& items, RunControl& control)
    : m_items(items), m_control(control), m_outer(std::exchange(innermost, this))
{
    if (!m_outer)
        stackTop = StackPosition();
    m_symbols["err"] = {.value = MakeErrObject(lastError)};
    for (const NamedItem& item : items)
        m_symbols[item.name.toLower()] = {.value = item.object};
}

Runtime::~Runtime()
{
    while (!m_objects.empty()) {
        const Value keptAlive = m_objects.front();
        m_objects.front()->Abandon();
    }
    innermost = m_outer;
}

Runtime& Runtime::Current()
{
    return *innermost;
}

void Runtime::CheckStack()
{
    if (StackPosition() + StackBudget < stackTop)
        Raise(Fault::OutOfStackSpace);
}

void Runtime::NoteLateError(const Error& error)
{
    if (!m_failure)
        m_failure = error;
}

std::optional<Error> Runtime::Run(const QString& text)
{
    try {
        Frame frame{*this};
        RunProgram(Compile(text, TextKind::Script), frame);
    } catch (const Error& error) {
        m_failure = error;
    } catch (const Stopped&) {
        return std::nullopt;
    }
    ReleaseObjects();
    return m_failure;
}

// While the global variables still hold their values, which a Class_Terminate may use.
void Runtime::ReleaseObjects()
{
    const std::vector<Value> living(m_objects.begin(), m_objects.end());
    for (const Value& object : living)
        static_cast<ScriptedObject*>(object.AsObject())->Terminate();
}

void Runtime::Declare(const Declaration& declaration, Frame& frame)
{
    if (!frame.procedure) {
        Symbol& symbol = AddSymbol(declaration.key);
        symbol.isConstant = declaration.constant.has_value();
        declaration.Initialize(symbol.value);
    } else if (const auto slot = frame.procedure->names.find(declaration.key); slot != frame.procedure->names.end()) {
        slot->isLocal = true;
        declaration.Initialize(frame.locals[slot->index].Target());
    } else {
        declaration.Initialize(frame.executeVariables[declaration.key]);
    }
}

void Runtime::RunProgram(std::unique_ptr<Program> program, Frame& frame)
{
    Program& running = *program;
    if (!running.procedures.empty() || !running.classes.empty())
        m_programs.push_back(std::move(program));
    for (Procedure& procedure : running.procedures) {
        if (!procedure.owner)
            AddSymbol(procedure.key).procedure = &procedure;
    }
    for (const ClassDefinition& definition : running.classes)
        m_classes[definition.name.toLower()] = &definition;
    for (const Declaration& declaration : running.declarations)
        Declare(declaration, frame);
    const QScopedValueRollback current(m_frame, &frame);
    const QScopedValueRollback ownErrorMode(frame.resumeNext, false);
    RunBlock(running.body, frame);
}

void Runtime::Execute(const QString& text, bool global)
{
    CheckStack();
    Frame globalFrame{*this};
    RunProgram(Compile(text, TextKind::Statements), global ? globalFrame : *m_frame);
}

Value Runtime::Eval(const QString& text)
{
    CheckStack();
    return Compile(text, TextKind::Expression)->expression->Evaluate(*m_frame);
}

Value Runtime::GetRef(const QString& name)
{
    const Symbol* symbol = FindSymbol(name.toLower());
    if (!symbol || !symbol->procedure)
        Raise(Fault::InvalidArgument, "GetRef");
    return new ProcedureReference(*this, *symbol->procedure);
}

Value Runtime::New(const QString& name)
{
    const QString key = name.toLower();
    const ClassDefinition* definition = m_classes.value(key);
    if (!definition && key == "regexp")
        return MakeRegExp();
    if (!definition)
        Raise(Fault::ClassNotDefined, name);
    auto* instance = new Instance(*this, *definition);
    const Value object = instance;
    instance->RunEvent(QStringLiteral("class_initialize"));
    return object;
}

Value Runtime::Call(Procedure& procedure, Instance* me, Arguments arguments)
{
    CheckStop();
    CheckStack();
    if (arguments.size() != procedure.byValue.size())
        Raise(Fault::WrongArgumentCount, procedure.key);
    constexpr int UsualSlots = 12;
    QVarLengthArray<Value, UsualSlots> locals(procedure.slotCount);
    for (std::size_t index = 0; index < arguments.size(); ++index)
        locals[index] = procedure.byValue[index] ? arguments[index].Target() : arguments[index];
    for (const auto& [slot, declaration] : procedure.initialized)
        declaration.Initialize(locals[slot]);

    Frame frame{*this, &procedure, locals.data(), me};
    const QScopedValueRollback current(m_frame, &frame);
    RunBlock(procedure.body, frame);
    return procedure.hasResult ? std::move(locals[arguments.size()]) : Value();
}

Symbol* Runtime::FindSymbol(const QString& key)
{
    const auto found = m_symbols.find(key);
    return found == m_symbols.end() ? nullptr : &found->second;
}

Object* Runtime::FindOwnerOf(const QString& key) const
{
    for (const NamedItem& item : m_items) {
        if (item.globalMembers && item.object.AsObject()->KindOf(key) != Object::MemberKind::None)
            return item.object.AsObject();
    }
    return nullptr;
}

} // namespace vbs
