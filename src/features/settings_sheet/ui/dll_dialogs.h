#pragma once

// The dialogs that declare the functions of a user's library. Each works on the record it is given. GUI thread only.

#include "engine/settings/program/settings_lists.h"
#include "toolkit/dialogs/x_dialog.h"

/// One function's name and types, written on OK.
class DialogDLLFunction : public XDialog {
public:
    explicit DialogDLLFunction(DLLFunctionInfo& function, QWidget* parent = nullptr);

private:
    int m_count;
    std::array<DllParameterType, MaxDllParameters> m_types = {};
};

/// The list of functions. It has no Cancel: every change is made at once.
class DialogDLLFunctionManager : public XDialog {
public:
    explicit DialogDLLFunctionManager(CustomDllSlot& library, QWidget* parent = nullptr);

private:
    void FillList(int selected);
    void OnNew();
    void OnChange();
    void OnDelete();

    std::vector<DLLFunctionInfo>& m_functions;
    Field<QListWidget> m_list;
};

/// The calls at the start and the end of the program, written on OK.
class DialogDLLStartup : public XDialog {
public:
    explicit DialogDLLStartup(CustomDllSlot& library, QWidget* parent = nullptr);

private:
    void AddCall(int index);

    CustomDllSlot& m_library;
};
