#pragma once

#include "engine/settings/program/settings_lists.h"
#include "toolkit/dialogs/x_dialog.h"

class SettingsList;

/// Edits its own copy of the program-wide schedulers; take `schedulers` after OK.
class DialogGlobalSchedulers : public XDialog {
public:
    explicit DialogGlobalSchedulers(std::vector<GSInfo> current, QWidget* parent = nullptr);

    std::vector<GSInfo> schedulers;

private:
    void FillList();
    void StoreList();
    QString OnCellButton(int row, int column);
    void OnAdd();
    void OnDelete();

    SettingsList* m_list;
};
