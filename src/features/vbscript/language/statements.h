#pragma once

#include "features/vbscript/language/expressions.h"

namespace vbs {

/// Gives errors the place of their statement, and goes on after them when the procedure says so.
Flow RunBlock(const Block& block, Frame& frame);

struct CallStatement final : Statement {
    Expression* call = nullptr;
    Flow Run(Frame& frame) override;
};

struct Assignment final : Statement {
    Access access = Access::Let;
    Expression* target = nullptr;
    Expression* source = nullptr;
    Flow Run(Frame& frame) override;
};

struct IfStatement final : Statement {
    struct Branch {
        Position position;
        Expression* condition = nullptr; ///< none for Else
        Block body = {};
    };
    std::vector<Branch> branches;
    Flow Run(Frame& frame) override;
};

struct SelectStatement final : Statement {
    struct Case {
        Expressions values; ///< none for Case Else
        Block body;
    };
    Expression* subject = nullptr;
    std::vector<Case> cases;
    Flow Run(Frame& frame) override;
};

/// Do in all its forms, and While.
struct LoopStatement final : Statement {
    Expression* condition = nullptr;
    Position conditionPosition;
    bool until = false;
    bool testsFirst = true;
    bool isDo = true; ///< Exit Do passes through a While
    Block body;
    Flow Run(Frame& frame) override;
};

struct ForStatement final : Statement {
    NameUse* counter = nullptr;
    Expression* first = nullptr;
    Expression* last = nullptr;
    Expression* step = nullptr;
    Block body;
    Flow Run(Frame& frame) override;
};

struct ForEachStatement final : Statement {
    NameUse* element = nullptr;
    Expression* group = nullptr;
    Block body;
    Flow Run(Frame& frame) override;
};

struct WithStatement final : Statement {
    Expression* object = nullptr;
    Block body;
    Flow Run(Frame& frame) override;
};

struct ExitStatement final : Statement {
    Flow flow = Flow::Next;
    Flow Run(Frame&) override { return flow; }
};

struct OnErrorStatement final : Statement {
    bool resumeNext = false;
    Flow Run(Frame& frame) override;
};

struct ReDimStatement final : Statement {
    struct Item {
        NameUse* array;
        Expressions bounds;
    };
    bool preserve = false;
    std::vector<Item> items;
    Flow Run(Frame& frame) override;
};

struct EraseStatement final : Statement {
    Expressions arrays;
    Flow Run(Frame& frame) override;
};

} // namespace vbs
