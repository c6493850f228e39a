#pragma once

#include "engine/project/model/tables/formula_tables.h"
#include "features/project_editor/ui/math/table_file_dialog.h"

/// The editor of a user function file.
class FunctionDialog : public TableFileDialog {
public:
    static constexpr int IdComment = 2720;
    static constexpr int IdFormula = 2797;

    FunctionDialog();

protected:
    bool ReadTable(const QString& path) override;
    bool WriteTable(const QString& path) const override;
    QString CommentOf(int index) const override;
    void ShowRecord() override;
    bool StoreRecord() override;

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    std::vector<UserFunctionRecord> m_table;
    XEdit* m_comment;
    QPlainTextEdit* m_formula;
    bool m_edited = false;
};
