#pragma once

// The standard columns of the configuration grid, one row for each. A new channel setting is one row more.

#include "common/text.h"
#include "features/project_editor/grid_cells.h"

/// How the cells of a column show and change a channel. A kind of cell leaves out what it has no use for.
struct CellRules {
    CellKind kind;
    int textLimit = 0;
    QString (*text)(const ConfigSession&, const Channel&) = nullptr; ///< left out: the entry chosen in the list
    bool (*isChecked)(const ConfigSession&, const Channel&) = nullptr;
    QStringList (*choices)(const ConfigSession&) = nullptr;
    QStringList (*inputs)(const ConfigSession&, const Channel&) = nullptr; ///< in place of choices that all rows share
    int (*choice)(const Channel&) = nullptr;                               ///< left out: that of the same text

    // The first two give false when they have changed nothing.
    bool (*setText)(ConfigSession&, Channel&, const QString&) = nullptr;
    bool (*check)(ConfigSession&, Channel&, bool) = nullptr;
    void (*choose)(ConfigSession&, Channel&, int) = nullptr; ///< left out: sets the text
};

enum class ColumnRight {
    Base,
    View,
    None
};

/// In the dialog that chooses what is printed.
struct PrintBox {
    int id = 0; ///< 0 for a column that it does not offer
    const char* caption = nullptr;
};

struct StandardColumn {
    ConfigColumn column;
    Text heading;
    ColumnRight right;
    CellRules cell;
    PrintBox printBox = {};
};

/// Null for a user column.
const StandardColumn* FindStandardColumn(ConfigColumn column);
