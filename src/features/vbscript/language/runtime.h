#pragma once

#include "features/vbscript/interpreter.h"
#include "features/vbscript/language/program.h"

#include <list>

namespace vbs {

/// Ends a run that was told to stop. No script can catch it.
struct Stopped {};

/// A name of the global level.
struct Symbol {
    Value value = {};
    Procedure* procedure = nullptr;
    bool isConstant = false;
};

/// An object that depends on the code of a run. When the run ends it is emptied, and of no further use.
class ScriptedObject : public Object {
public:
    explicit ScriptedObject(Runtime& runtime);
    ~ScriptedObject() override;
    bool TakesReferences() const override { return true; }

    virtual void Terminate() {}
    virtual void Abandon();

protected:
    Runtime& LivingRuntime() const;

private:
    Runtime* m_runtime;
    std::list<ScriptedObject*>::iterator m_entry;
};

/// An object of a script's class.
class Instance final : public ScriptedObject {
public:
    Instance(Runtime& runtime, const ClassDefinition& definition);

    QString TypeName() const override { return m_className; }
    Value Invoke(const QString& name, Access access, Arguments arguments) override;
    /// From within the class, where private members count too.
    Value Use(const ClassMember& member, Access access, Arguments arguments);
    Value& Field(int index) { return m_fields[index]; }

    void RunEvent(const QString& key);
    void Terminate() override;
    void Abandon() override;

private:
    void OnLastRelease() override { Terminate(); }

    const ClassDefinition& m_class;
    QString m_className;
    std::vector<Value> m_fields;
    bool m_terminated = false;
};

/// The state of one run.
class Runtime {
public:
    Runtime(const std::vector<NamedItem>& items, RunControl& control);
    ~Runtime();

    /// The innermost of this thread.
    static Runtime& Current();

    /// The error that ended the script, else the first that a Class_Terminate met.
    std::optional<Error> Run(const QString& text);
    void Execute(const QString& text, bool global);
    Value Eval(const QString& text);
    Value GetRef(const QString& name);
    Value New(const QString& name);
    Value Call(Procedure& procedure, Instance* me, Arguments arguments);

    Symbol* FindSymbol(const QString& key);
    Symbol& AddSymbol(const QString& key) { return m_symbols[key]; }
    /// The named item that has this global member.
    Object* FindOwnerOf(const QString& key) const;

    void CheckStop() const
    {
        if (!m_control.GoesOn())
            throw Stopped();
    }
    static void CheckStack();
    void NoteLateError(const Error& error);

    const std::shared_ptr<Error> lastError = std::make_shared<Error>(); ///< what `Err` shows
    std::uint32_t randomSeed = 0x50000;

private:
    friend class ScriptedObject;

    void RunProgram(std::unique_ptr<Program> program, Frame& frame);
    void Declare(const Declaration& declaration, Frame& frame);
    void ReleaseObjects();

    const std::vector<NamedItem>& m_items;
    RunControl& m_control;
    Runtime* m_outer;
    std::vector<std::unique_ptr<Program>> m_programs; ///< those that define procedures or classes
    std::map<QString, Symbol> m_symbols;
    QHash<QString, const ClassDefinition*> m_classes;
    std::list<ScriptedObject*> m_objects;
    Frame* m_frame = nullptr;
    std::optional<Error> m_failure;
};

} // namespace vbs
