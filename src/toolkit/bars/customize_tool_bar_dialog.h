#pragma once

#include "toolkit/dialogs/x_dialog.h"
#include "toolkit/menus/command_set.h"

class CDkToolBar;
class QListWidget;

/// Rearranges a toolbar, which shows every change at once.
class CustomizeToolBarDialog : public XDialog {
public:
    static constexpr int IdAvailable = 201;
    static constexpr int IdCurrent = 203;
    static constexpr int IdAdd = 204;
    static constexpr int IdRemove = 205;
    static constexpr int IdMoveUp = 206;
    static constexpr int IdMoveDown = 207;
    static constexpr int IdReset = 202;

    explicit CustomizeToolBarDialog(CDkToolBar& bar);

private:
    void Fill(int currentRow);
    void Add();
    void Remove();
    void Move(int delta);
    bool CanMove(int delta) const;

    CDkToolBar& m_bar;
    QListWidget* m_available;
    QListWidget* m_current;
};
