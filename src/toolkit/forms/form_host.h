#pragma once

#include "toolkit/forms/form.h"

#include <deque>

/// What dialogs and property pages share: the fields of their forms, the exchange with the variables and the rules.
/// Any other widget can have forms too, by owning one of these. User-interface thread only.
class FormHost {
public:
    explicit FormHost(QWidget& window) : m_window(window) {}
    FormHost(const FormHost&) = delete;
    FormHost& operator=(const FormHost&) = delete;
    virtual ~FormHost();

    /// Variables to controls; then the rules.
    void LoadFields();
    /// Checks every entry and, if all are right, stores them all. Else tells the user and returns false.
    bool SaveFields();
    /// Tests the enable and show rules anew. Fields do so themselves when they change.
    void UpdateRules();

    /// An exchange for something that is no field, such as a list. Either function may be empty.
    void AddExchange(std::function<void()> load, std::function<void()> store);

    /// Shows `message` and puts the focus on `control`, its text selected. Returns false, for `return Refuse(...)`.
    bool Refuse(QWidget* control, const UiText& message);

    /// Gives a push button the three dots and enables or disables it. Null if there is no such button.
    XButton* EnableControl(int id, bool enable);
    XButton* SetButtonBitmap(int id, Icon icon, int size = 16);

    // For Form.
    FieldState& NewField();
    void Load(FieldState& field);
    void OnFieldChanged(FieldState& field);
    /// The context of the fields' connections, which end before the window's controls are destroyed.
    QObject* SignalContext() { return &m_signalContext; }

private:
    bool IsInUse(const FieldState& field) const;

    QWidget& m_window;
    std::deque<FieldState> m_fields;
    bool m_loading = false;
    QObject m_signalContext;
};
