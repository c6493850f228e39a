#include "features/vbscript/language/parser.h"

#include "features/vbscript/language/expression_parser.h"
#include "features/vbscript/language/statements.h"

#include <QScopedValueRollback>
#include <QSet>

namespace vbs {

namespace {

class Parser : ExpressionParser {
public:
    Parser(const QString& text, TextKind kind, Program& program) : ExpressionParser(text, program), m_kind(kind) {}

    void Parse()
    {
        if (m_kind == TextKind::Expression) {
            m_program.expression = ParseExpression();
            SkipSeparators();
        } else {
            m_program.body = ParseBlock();
        }
        if (Peek().kind != Token::Kind::TextEnd)
            Fail(m_kind == TextKind::Expression ? Fault::Syntax : Fault::ExpectedStatement);
    }

private:
    // Blocks

    Position Here() const { return m_kind == TextKind::Script ? Peek().position : Position(); }

    void SkipSeparators()
    {
        while (Peek().kind == Token::Kind::LineEnd || Peek().Is(":"))
            Take();
    }

    bool AtBlockEnd() const
    {
        return AtStatementEnd() || Peek().Is("next") || Peek().Is("loop") || Peek().Is("wend") || Peek().Is("case");
    }

    void ExpectStatementEnd()
    {
        if (!AtStatementEnd())
            Fail(Fault::ExpectedEndOfStatement);
    }

    void ExpectEnd(const char* word, Fault missing)
    {
        Expect("end", Fault::ExpectedEnd);
        Expect(word, missing);
    }

    void AppendStatement(Block& block)
    {
        const Nesting nesting(*this);
        const Position position = Here();
        m_operators = 0;
        if (Statement* statement = ParseStatement()) {
            statement->position = position;
            block.push_back(statement);
        }
        ExpectStatementEnd();
    }

    Block ParseBlock()
    {
        Block block;
        for (SkipSeparators(); !AtBlockEnd(); SkipSeparators())
            AppendStatement(block);
        return block;
    }

    Block ParseRestOfLine()
    {
        Block block;
        while (Peek().Is(":") || !AtBlockEnd()) {
            if (!Accept(":"))
                AppendStatement(block);
        }
        return block;
    }

    Block ParseLoopBody(int& openLoops)
    {
        const QScopedValueRollback counted(openLoops, openLoops + 1);
        ExpectStatementEnd();
        return ParseBlock();
    }

    // Statements

    /// Null for a declaration.
    Statement* ParseStatement()
    {
        using Reader = Statement* (Parser::*)();
        static constexpr std::pair<const char*, Reader> Readers[] = {
            {"if", &Parser::ParseIf},     {"select", &Parser::ParseSelect}, {"for", &Parser::ParseFor},
            {"do", &Parser::ParseDo},     {"while", &Parser::ParseWhile},   {"with", &Parser::ParseWith},
            {"exit", &Parser::ParseExit}, {"on", &Parser::ParseOnError},    {"redim", &Parser::ParseReDim},
            {"set", &Parser::ParseSet},   {"call", &Parser::ParseCall}};
        for (const auto& [word, read] : Readers) {
            if (Accept(word))
                return (this->*read)();
        }
        if (Peek().Is("erase") && Peek(1).IsIdentifier())
            return ParseErase();
        // Stop calls a debugger, and there is none.
        if ((AtStatementEnd(1) && Accept("stop")) || ParseDeclaration())
            return nullptr;
        if (!Peek().IsIdentifier() && !Peek().Is(".") && !Peek().Is("me") && !Peek().Is("("))
            Fail(Fault::ExpectedStatement);
        return ParseAssignmentOrCall();
    }

    Statement* ParseAssignmentOrCall()
    {
        Expression* head = ParseStatementHead();
        if (Peek().Is("="))
            return FinishAssignment(head, Access::Let);
        if (AtStatementEnd())
            return MakeCall(head);
        Callable* call = Called(head);
        call->arguments = ParseArguments();
        return MakeCall(call);
    }

    Statement* FinishAssignment(Expression* target, Access access)
    {
        Expect("=", Fault::ExpectedEquals);
        auto* assignment = m_program.Make<Assignment>();
        assignment->access = access;
        assignment->target = target;
        assignment->source = ParseExpression();
        return assignment;
    }

    Statement* MakeCall(Expression* callee)
    {
        auto* call = dynamic_cast<Callable*>(callee);
        if (!call)
            Fail(Fault::Syntax);
        call->isCalled = true;
        auto* statement = m_program.Make<CallStatement>();
        statement->call = call;
        return statement;
    }

    Statement* ParseSet() { return FinishAssignment(ParseStatementHead(), Access::Set); }
    Statement* ParseCall() { return MakeCall(ParseExpression()); }

    IfStatement::Branch ParseCondition(Position position)
    {
        IfStatement::Branch branch{position, ParseExpression()};
        Expect("then", Fault::ExpectedThen);
        return branch;
    }

    Statement* ParseIf()
    {
        auto* statement = m_program.Make<IfStatement>();
        std::vector<IfStatement::Branch>& branches = statement->branches;
        branches.push_back(ParseCondition({}));
        const bool inOneLine = !AtLineEnd();
        const auto parseBody = [&] { branches.back().body = inOneLine ? ParseRestOfLine() : ParseBlock(); };
        parseBody();
        for (Position position = Here(); Accept("elseif"); position = Here()) {
            branches.push_back(ParseCondition(position));
            parseBody();
        }
        if (Accept("else")) {
            branches.emplace_back();
            parseBody();
        }
        if (!inOneLine || (Peek().Is("end") && Peek(1).Is("if")))
            ExpectEnd("if", Fault::ExpectedIf);
        return statement;
    }

    Statement* ParseSelect()
    {
        Expect("case", Fault::ExpectedCase);
        auto* statement = m_program.Make<SelectStatement>();
        statement->subject = ParseExpression();
        SkipSeparators();
        for (bool isLast = false; !isLast && !Peek().Is("end");) {
            Expect("case", Fault::ExpectedCase);
            isLast = Accept("else");
            statement->cases.push_back({isLast ? Expressions() : ParseArguments(), ParseBlock()});
        }
        ExpectEnd("select", Fault::ExpectedSelect);
        return statement;
    }

    Block ParseForBody()
    {
        Block body = ParseLoopBody(m_openFors);
        Expect("next", Fault::ExpectedNext);
        return body;
    }

    Statement* ParseFor()
    {
        if (Accept("each"))
            return ParseForEach();
        auto* loop = m_program.Make<ForStatement>();
        loop->counter = MakeName(ExpectIdentifier());
        Expect("=", Fault::ExpectedEquals);
        loop->first = ParseExpression();
        Expect("to", Fault::ExpectedTo);
        loop->last = ParseExpression();
        loop->step = Accept("step") ? ParseExpression() : nullptr;
        loop->body = ParseForBody();
        return loop;
    }

    Statement* ParseForEach()
    {
        auto* loop = m_program.Make<ForEachStatement>();
        loop->element = MakeName(ExpectIdentifier());
        Expect("in", Fault::ExpectedIn);
        loop->group = ParseExpression();
        loop->body = ParseForBody();
        return loop;
    }

    bool ParseLoopCondition(LoopStatement& loop)
    {
        loop.until = Accept("until");
        if (loop.until || Accept("while"))
            loop.condition = ParseExpression();
        return loop.condition != nullptr;
    }

    Statement* ParseDo()
    {
        auto* loop = m_program.Make<LoopStatement>();
        loop->testsFirst = ParseLoopCondition(*loop);
        loop->body = ParseLoopBody(m_openDos);
        if (!loop->testsFirst)
            loop->conditionPosition = Here();
        Expect("loop", Fault::ExpectedLoop);
        if (!loop->testsFirst)
            ParseLoopCondition(*loop);
        return loop;
    }

    Statement* ParseWhile()
    {
        auto* loop = m_program.Make<LoopStatement>();
        loop->isDo = false;
        loop->condition = ParseExpression();
        loop->body = ParseBlock();
        Expect("wend", Fault::ExpectedWend);
        return loop;
    }

    Statement* ParseWith()
    {
        auto* statement = m_program.Make<WithStatement>();
        statement->object = ParseExpression();
        statement->body = ParseBlock();
        ExpectEnd("with", Fault::ExpectedWith);
        return statement;
    }

    Statement* ParseExit()
    {
        auto* statement = m_program.Make<ExitStatement>();
        if (m_openDos > 0 && Accept("do"))
            statement->flow = Flow::ExitDo;
        else if (m_openFors > 0 && Accept("for"))
            statement->flow = Flow::ExitFor;
        else if (m_procedure && (Accept("sub") || Accept("function") || Accept("property")))
            statement->flow = Flow::ExitProcedure;
        else
            Fail(Fault::InvalidExit);
        return statement;
    }

    Statement* ParseOnError()
    {
        Expect("error", Fault::Syntax);
        auto* statement = m_program.Make<OnErrorStatement>();
        statement->resumeNext = Accept("resume");
        Expect(statement->resumeNext ? "next" : "goto", Fault::Syntax);
        if (!statement->resumeNext && !Peek().value.IsIdentical(std::int16_t{0}))
            Fail(Fault::Syntax);
        if (!statement->resumeNext)
            Take();
        return statement;
    }

    Statement* ParseReDim()
    {
        auto* statement = m_program.Make<ReDimStatement>();
        statement->preserve = Accept("preserve");
        do {
            statement->items.push_back({MakeName(ExpectIdentifier(), true), ParseParenthesizedArguments()});
            if (statement->items.back().bounds.empty())
                Fail(Fault::Syntax);
        } while (Accept(","));
        return statement;
    }

    Statement* ParseErase()
    {
        Take();
        auto* statement = m_program.Make<EraseStatement>();
        statement->arrays = ParseArguments();
        return statement;
    }

    // Declarations

    bool AtProcedure() const { return Peek().Is("sub") || Peek().Is("function"); }

    bool ParseDeclaration()
    {
        if (Accept("option")) {
            Expect("explicit", Fault::Syntax);
            m_explicit = true;
            return true;
        }
        const bool hasScope = !m_procedure && (Accept("public") || Accept("private"));
        if (m_procedure && (AtProcedure() || Peek().Is("class")))
            Fail(Fault::Syntax);
        if (AtProcedure())
            ParseProcedure(nullptr, true, false);
        else if (Accept("class"))
            ParseClass();
        else if (Accept("const"))
            ParseList(&Parser::ParseConstant);
        else if (hasScope || Accept("dim"))
            ParseList(&Parser::ParseVariable);
        else
            return false;
        return true;
    }

    void ParseList(Declaration (Parser::*read)())
    {
        do {
            const Position position = Peek().position;
            Declare((this->*read)(), position);
        } while (Accept(","));
    }

    void ClaimGlobalName(const QString& key, Position position)
    {
        if (m_globalNames.contains(key))
            RaiseInText(Fault::NameRedefined, position);
        m_globalNames.insert(key);
    }

    void Declare(const Declaration& declaration, Position position)
    {
        if (!m_procedure) {
            ClaimGlobalName(declaration.key, position);
            m_program.declarations.push_back(declaration);
            return;
        }
        Procedure::Slot& slot = SlotOf(declaration.key);
        if (std::exchange(slot.isLocal, true))
            RaiseInText(Fault::NameRedefined, position);
        slot.isConstant = declaration.constant.has_value();
        if (declaration.constant || declaration.sizes)
            m_procedure->initialized.emplace_back(slot.index, declaration);
    }

    Declaration ParseVariable()
    {
        Declaration declaration{ExpectIdentifier().key};
        if (!Accept("("))
            return declaration;
        declaration.sizes.emplace();
        while (!Accept(")")) {
            if (!declaration.sizes->empty())
                Expect(",", Fault::ExpectedClosing);
            if (!Peek().value.Is(Type::Integer) && !Peek().value.Is(Type::Long))
                Fail(Fault::ExpectedInteger);
            declaration.sizes->push_back(std::min(static_cast<int>(Take().value.Whole()), INT32_MAX - 1) + 1);
        }
        return declaration;
    }

    Value ParseLiteral()
    {
        const Nesting nesting(*this);
        if (Accept("-"))
            return Negate(ParseLiteral());
        if (Accept("+"))
            return ParseLiteral();
        if (Accept("(")) {
            Value inner = ParseLiteral();
            Expect(")", Fault::ExpectedLiteral);
            return inner;
        }
        const Position position = Peek().position;
        const auto* literal = dynamic_cast<Literal*>(ParseExpression());
        if (!literal)
            RaiseInText(Fault::ExpectedLiteral, position);
        return literal->value;
    }

    Declaration ParseConstant()
    {
        Declaration declaration{ExpectIdentifier().key};
        Expect("=", Fault::ExpectedEquals);
        declaration.constant = ParseLiteral();
        return declaration;
    }

    void ParseParameters()
    {
        if (!Accept("(") || Accept(")"))
            return;
        do {
            const bool byValue = !Accept("byref") && Accept("byval");
            const Token& name = ExpectIdentifier();
            Declare({name.key}, name.position);
            m_procedure->byValue.push_back(byValue);
            if (Accept("("))
                Expect(")", Fault::ExpectedClosing);
        } while (Accept(","));
        Expect(")", Fault::ExpectedClosing);
    }

    Access ParseAccessor()
    {
        if (Accept("let"))
            return Access::Let;
        if (Accept("set"))
            return Access::Set;
        Expect("get", Fault::ExpectedAccessor);
        return Access::Get;
    }

    void ParseProcedure(ClassDefinition* owner, bool isPublic, bool isDefault)
    {
        const Token& keyword = Take();
        const Access access = keyword.Is("property") ? ParseAccessor() : Access::Get;
        const Token& name = ExpectIdentifier();
        Procedure& procedure = m_program.procedures.emplace_back();
        procedure.key = name.key;
        procedure.hasResult = !keyword.Is("sub") && access == Access::Get;
        procedure.owner = owner;
        procedure.isPublic = isPublic;
        if (owner) {
            ClassMember& member = owner->members[name.key];
            if (member.field >= 0 || std::exchange(member.For(access), &procedure))
                RaiseInText(Fault::NameRedefined, name.position);
            if (isDefault && !std::exchange(owner->defaultKey, name.key).isEmpty())
                RaiseInText(Fault::SeveralDefaults, name.position);
        }

        const QScopedValueRollback inside(m_procedure, &procedure);
        const QScopedValueRollback noDos(m_openDos, 0);
        const QScopedValueRollback noFors(m_openFors, 0);
        ParseParameters();
        if (procedure.hasResult)
            Declare({name.key}, name.position);
        procedure.body = ParseBlock();
        if (keyword.Is("sub"))
            ExpectEnd("sub", Fault::ExpectedSub);
        else if (keyword.Is("function"))
            ExpectEnd("function", Fault::ExpectedFunction);
        else
            ExpectEnd("property", Fault::ExpectedProperty);
    }

    void ParseFields(ClassDefinition& definition, bool isPublic)
    {
        do {
            if (definition.members.contains(Peek().key))
                Fail(Fault::NameRedefined);
            const Declaration field = ParseVariable();
            definition.members[field.key] = {static_cast<int>(definition.fields.size()), isPublic};
            definition.fields.push_back(field);
        } while (Accept(","));
    }

    void ParseClass()
    {
        const Token& name = ExpectIdentifier();
        ClaimGlobalName(name.key, name.position);
        ClassDefinition& definition = m_program.classes.emplace_back();
        definition.name = name.text;
        for (SkipSeparators(); !AtBlockEnd(); SkipSeparators()) {
            const bool isPrivate = Accept("private");
            const bool hasScope = isPrivate || Accept("public") || Accept("dim");
            const bool isDefault = Peek(1).IsWordOrName() && Accept("default");
            if (AtProcedure() || (Peek().Is("property") && Peek(1).IsWordOrName()))
                ParseProcedure(&definition, !isPrivate, isDefault);
            else if (hasScope)
                ParseFields(definition, !isPrivate);
            else
                Fail(Fault::Syntax);
            ExpectStatementEnd();
        }
        ExpectEnd("class", Fault::ExpectedClass);
    }

    TextKind m_kind;
    QSet<QString> m_globalNames;
    int m_openDos = 0;
    int m_openFors = 0;
};

} // namespace

std::unique_ptr<Program> Compile(const QString& text, TextKind kind)
{
    auto program = std::make_unique<Program>();
    Parser(text, kind, *program).Parse();
    return program;
}

} // namespace vbs
