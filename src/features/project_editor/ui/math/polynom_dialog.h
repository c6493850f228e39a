#pragma once

#include "engine/project/model/tables/formula_tables.h"
#include "features/project_editor/ui/math/table_file_dialog.h"

class PolyView;

/// The editor of a polynomial file.
class PolynomDialog : public TableFileDialog {
public:
    enum : int {
        IdComment = 2874,
        IdPairs = 3258,
        IdCoefficients = 3259,
        IdFirstLabel = 2850,
        IdFirstValue = 2875, ///< three for each row
        IdPower = 2849,
        IdPairCount = 2848,
        IdDisplay = 2935,
        IdImport = 3901,
    };

    PolynomDialog();

protected:
    bool ReadTable(const QString& path) override;
    bool WriteTable(const QString& path) const override;
    QString CommentOf(int index) const override;
    void ShowRecord() override;
    bool StoreRecord() override;
    bool MayWrite() override;

private:
    static constexpr int ValuesPerRow = 3;

    struct Row {
        XStatic* label = nullptr;
        std::array<XEdit*, ValuesPerRow> edits{};
    };
    /// What a row shows of a record; null for an edit that is hidden.
    struct RowContent {
        QString label;
        std::array<float*, ValuesPerRow> values{};
    };

    static RowContent ContentOf(PolynomialRecord& record, int row);

    PolynomialRecord& Current() { return m_table.at(CurrentIndex()); }
    void AddRows();
    void ShowCounts();
    void OnModeChosen();
    void OnPowerChosen();
    void OnPairCountChosen();
    void ShowCurveWindow();
    void OnImportFile();

    std::vector<PolynomialRecord> m_table;
    std::vector<PolynomialRecord> m_tableAsRead;
    std::array<Row, PolynomialRecord::MaxPairs> m_rows;
    std::vector<XStatic*> m_headings;
    XEdit* m_comment;
    RadioGroup* m_mode;
    XComboBox* m_power;
    Field<XComboBox> m_pairCount;
    QPointer<PolyView> m_curveWindow;
};
