#pragma once

#include "features/vbscript/values/value.h"

#include <QHash>

#include <deque>
#include <map>
#include <memory>
#include <optional>

// A compiled text: a tree of nodes that run themselves. It belongs to one run, as its names remember what they found.

namespace vbs {

class Instance;
class Runtime;
struct ClassDefinition;
struct Procedure;

/// One running procedure, or the code outside of all procedures.
struct Frame {
    Runtime& runtime;
    Procedure* procedure = nullptr;
    Value* locals = nullptr;
    Instance* me = nullptr;
    const Value* with = nullptr; ///< the object of the innermost With
    bool resumeNext = false;
    std::map<QString, Value> executeVariables = {}; ///< which only the texts of Execute and Eval name
};

class Node {
public:
    virtual ~Node() = default;
};

class Expression : public Node {
public:
    virtual Value Evaluate(Frame& frame) = 0;
    virtual void Assign(Frame&, Access, Value) { Raise(Fault::IllegalAssignment); }
    /// Where the value lies, so that an array can be changed in place; else `spare`, which then holds it. Good only
    /// until script code runs again.
    virtual Value& Place(Frame& frame, Value& spare) { return spare = Evaluate(frame); }
    virtual bool IsLiteral() const { return false; }
    /// For error texts.
    virtual QString Name() const { return {}; }
};

using Expressions = std::vector<Expression*>;

enum class Flow {
    Next,
    ExitDo,
    ExitFor,
    ExitProcedure,
};

class Statement : public Node {
public:
    virtual Flow Run(Frame& frame) = 0;

    Position position; ///< not known in the texts of Execute, whose errors count for that statement
};

using Block = std::vector<Statement*>;

/// A variable of Dim, Public or Private, or a constant.
struct Declaration {
    QString key = {};
    std::optional<std::vector<int>> sizes = {}; ///< of an array; none in it for a dynamic one
    std::optional<Value> constant = {};

    void Initialize(Value& variable) const;
};

struct Procedure {
    /// Every name that the body mentions has one, since any may prove to be an undeclared variable.
    struct Slot {
        int index = 0;
        bool isLocal = false;
        bool isConstant = false;
    };

    QString key;
    bool hasResult = false;
    std::vector<bool> byValue; ///< for each parameter; they have the first slots, and the result has the next
    QHash<QString, Slot> names;
    int slotCount = 0;
    std::vector<std::pair<int, Declaration>> initialized; ///< arrays and constants, by slot
    const ClassDefinition* owner = nullptr;
    bool isPublic = true;
    Block body;
};

struct ClassMember {
    int field = -1;
    bool isPublicField = false;
    std::array<Procedure*, 3> procedures = {}; ///< by Access

    Procedure*& For(Access access) { return procedures[static_cast<int>(access)]; }
    Procedure* For(Access access) const { return procedures[static_cast<int>(access)]; }
};

struct ClassDefinition {
    QString name;
    std::vector<Declaration> fields;
    std::map<QString, ClassMember> members;
    QString defaultKey;
};

struct Program {
    std::vector<std::unique_ptr<Node>> nodes; ///< owned flat, so that no depth of the tree burdens the stack
    std::vector<Declaration> declarations;
    std::deque<Procedure> procedures;
    std::deque<ClassDefinition> classes;
    Block body;
    Expression* expression = nullptr; ///< of Eval

    template <class Kind, class... Parts>
    Kind* Make(Parts&&... parts)
    {
        nodes.emplace_back().reset(new Kind(std::forward<Parts>(parts)...));
        return static_cast<Kind*>(nodes.back().get());
    }
};

} // namespace vbs
