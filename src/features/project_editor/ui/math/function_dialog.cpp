#include "features/project_editor/ui/math/function_dialog.h"

#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/project/math/texts.h"
#include "engine/project/model/tables/user_function_check.h"
#include "engine/project/model/texts.h"
#include "features/project_editor/ui/math/texts.h"

#include <QKeyEvent>

namespace {

QString MessageFor(UserFunctionError error)
{
    switch (error) {
    case UserFunctionError::InvalidIdentifier:
        return LoadResourceText(text::InvalidIdentifier);
    case UserFunctionError::InvalidVariable:
        return "Invalid variable (valid: A-Z)";
    case UserFunctionError::ForwardCall:
        return "User functions can only use other user functions with lower function numbers.\n"
               "E.g. Function 3 can only call F1 and F2!";
    case UserFunctionError::ParameterGap:
        return "The names of the parameter variables are not in sequence (e.g. B+A+D <= C is missing)";
    default:
        return LoadResourceText(text::SyntaxError);
    }
}

} // namespace

FunctionDialog::FunctionDialog()
    : TableFileDialog({"User functions", "Function no:", "Save user functions", text::UserFunctionsFilter, ".mat",
                       AuditAction::UserFunctionFileModified})
{
    SetHelpContext(text::UserFunctionsTopic.id);
    SetInitialSize(560);
    const auto edited = [this] {
        m_edited = true;
        MarkModified();
    };
    m_comment = Body().Edit(IdComment, "Comment:").MaxLength(UserFunctionRecord::MaxCommentLength).OnChange(edited);
    m_formula =
        Body().MultiLine(IdFormula, "Formula:").MaxLength(UserFunctionRecord::MaxFormulaLength).OnChange(edited);
    m_comment->installEventFilter(this);
    m_formula->installEventFilter(this);
    installEventFilter(this);
}

bool FunctionDialog::eventFilter(QObject* watched, QEvent* event)
{
    // Enter neither saves nor breaks the formula's line.
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key == Qt::Key_Return || key == Qt::Key_Enter)
            return true;
    }
    return TableFileDialog::eventFilter(watched, event);
}

bool FunctionDialog::ReadTable(const QString& path)
{
    m_table = ReadUserFunctionFile(path).value_or(std::vector<UserFunctionRecord>());
    return !m_table.empty();
}

bool FunctionDialog::WriteTable(const QString& path) const
{
    return WriteUserFunctionFile(path, m_table);
}

QString FunctionDialog::CommentOf(int index) const
{
    return m_table.at(index).comment;
}

void FunctionDialog::ShowRecord()
{
    m_comment->setText(m_table.at(CurrentIndex()).comment);
    m_formula->setPlainText(m_table.at(CurrentIndex()).formula);
    m_edited = false;
}

bool FunctionDialog::StoreRecord()
{
    UserFunctionRecord& record = m_table.at(CurrentIndex());
    if (!CheckRoom(m_comment, m_comment->text(), UserFunctionRecord::MaxCommentLength))
        return false;
    record.comment = m_comment->text();
    if (!m_edited)
        return true;
    if (!SaveFields())
        return false;

    QString formula = m_formula->toPlainText().toUpper().replace(u'\n', u' ');
    while (formula.endsWith(u' '))
        formula.chop(1);
    if (!CheckRoom(m_formula, formula, UserFunctionRecord::MaxFormulaLength))
        return false;
    const UserFunctionCheck check =
        formula.isEmpty() ? UserFunctionCheck() : CheckUserFunctionFormula(formula, CurrentIndex() + 1);
    if (check.error != UserFunctionError::None) {
        ServiceMessageText(MessageFor(check.error));
        return false;
    }
    record.formula = formula;
    record.parameterCount = check.parameterCount;
    return true;
}
