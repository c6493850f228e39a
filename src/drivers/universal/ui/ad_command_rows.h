#pragma once

#include "drivers/universal/ad_library.h"
#include "toolkit/forms/form.h"

class QGridLayout;
class QScrollBar;

/// The command list of the control editor, ten lines at a time. GUI thread.
class ADCommandRows : public QWidget {
public:
    static constexpr int RowCount = 10;
    static constexpr int IdScrollBar = 3489;
    static constexpr int LongestCommand = 500;
    static constexpr int LongestName = 10;

    struct RowIds {
        int number;
        int type;
        int text;
        int nameLabel;
        int name;
        int startLabel;
        int start;
        int lengthLabel;
        int length;
        int unitLabel;
        int unit;
        int options;
    };
    static RowIds IdsOfRow(int row);

    /// Edits the lines in place. The library only decides which options there are.
    ADCommandRows(std::vector<ADCmdInfo>& lines, const ADLibrary& library);

    /// Takes what was typed into the lines. False, after a message, at the first row that is wrong.
    bool ADReadEditorRows();
    /// After the lines were changed from outside.
    void ShowRows();
    void ShowFromFirstLine();
    /// The list can be scrolled in any case.
    void AllowEditing(bool allowed);

protected:
    void wheelEvent(QWheelEvent* event) override;

private:
    struct Entry {
        XStatic* label = nullptr;
        XEdit* edit = nullptr;

        void Show(bool visible, const QString& caption, const QString& text) const;
    };

    struct Row {
        XStatic* number = nullptr;
        XComboBox* type = nullptr;
        XEdit* text = nullptr;
        Entry name;
        Entry start;
        Entry length;
        Entry unit;
        XButton* options = nullptr;
    };

    void AddRow(QGridLayout& grid, int row);
    ADCmdInfo& LineOf(int row) { return m_lines[m_firstLine + row]; }
    void ShowRow(int row);
    bool ReadRow(int row);
    void ScrollTo(int firstLine);
    void ChangeType(int row, ADLineType type);
    void EditOptions(int row);

    std::vector<ADCmdInfo>& m_lines;
    const ADLibrary& m_library;
    std::array<Row, RowCount> m_rows;
    QWidget* m_rowArea;
    QScrollBar* m_scrollBar;
    int m_firstLine = 0;
};
