#pragma once

#include "common/flags.h"
#include "common/former_row.h"
#include "toolkit/dialogs/x_dialog.h"

#include <cstdint>
#include <optional>

class DialogListCtrl;

enum class SettingTableButton : std::uint8_t {
    Add = 0x1,
    Delete = 0x2,
    Import = 0x4,
    Export = 0x8,
    All = 0xF
};

/// The texts that the table dialog edits, and how it shows them.
struct SettingTable {
    struct Column {
        QStringList values{};
        UiText heading{};      ///< Empty: "Text".
        QStringList choices{}; ///< Makes the cells drop-down cells.
    };

    UiText caption{};
    Flags<SettingTableButton> buttons = SettingTableButton::All;
    Column first{};
    std::optional<Column> second{};
    int maxImportLength = 100;
    QStringList comboEntries{}; ///< Shows a drop-down list below the table.
    int comboSelection = 0;
    std::vector<FormerRow> rows{}; ///< After OK: where each one stood.
};

/// Edits one or two columns of texts. The table is written to on OK only.
class DialogSettingTable : public XDialog {
public:
    static constexpr int IdCombo = 105;
    static constexpr int IdList = 108;
    static constexpr int IdAdd = 109;
    static constexpr int IdDelete = 110;
    static constexpr int IdImport = 112;
    static constexpr int IdExport = 113;

    explicit DialogSettingTable(SettingTable& table, QWidget* parent = nullptr);

private:
    void AddColumns();
    void AddRowButtons();
    void InsertNumberedRow(int row);
    void InsertValueRow(int row, const QString& first, const QString& second);
    void Renumber();
    QStringList ColumnTexts(int column) const;
    void Store();

    void OnAdd();
    void OnDelete();
    void OnImport();
    void OnExport();
    void OnHeadingClicked(int column);

    SettingTable& m_table;
    DialogListCtrl* m_list;
};

/// True when the user closed the dialog with OK.
bool RunSettingTable(SettingTable& table);
