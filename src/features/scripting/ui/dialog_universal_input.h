#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <QDateTime>

#include <map>

class QButtonGroup;
class QComboBox;

/// The id of a control is the base of its kind plus its index among those.
enum class InputKind {
    Text = 0x1000,
    Edit = 0x2000,
    DateTime = 0x3000,
    Selection = 0x4000,
    CheckBox = 0x5000,
    RadioButton = 0x6000,
    GroupBox = 0x7000,
};

enum class DependencyAction {
    Show = 1,
    Enable = 2,
    Check = 3,
};

/// The target follows whether the source has the text or, without a text, the value: a button's state, an item's
/// number from 1, or for an edit field above 0 when filled. Any other source repeats the condition before it.
struct DependencyInfo {
    int source = 0;
    int target = 0;
    int value = 0;
    DependencyAction action = DependencyAction::Show;
    QString text = {};
};

/// A dialog whose controls are added one by one, at places in pixels. What is read back is what they held at OK or
/// were set to. An id of another kind addresses nothing.
class DialogUniversalInput : public XDialog {
public:
    explicit DialogUniversalInput(QWidget* parent = nullptr);
    void InitLayout(const QString& title, QSize size, bool ignoresEnter);

    // Each gives the new id; 0 when there are too many of that kind.
    int AddText(const QString& text, const QRect& place, int flags);
    int AddEdit(const QRect& place, int flags);
    int AddDateTime(const QDateTime& time, const QRect& place, int flags);
    int AddSelection(const QRect& place, int flags);
    int AddCheckBox(const QRect& place, const QString& text, int flags);
    int AddRadioButton(const QRect& place, const QString& text, int flags);
    int AddGroupBox(const QRect& place, const QString& text, int flags);

    void AddDependency(const DependencyInfo& dependency) { m_dependencies.push_back(dependency); }
    /// Evaluates them, as every change of a control does from now on.
    void ActivateDependencies();

    bool GetCheckStatus(int id) const { return Stored(id, InputKind::CheckBox).toBool(); }
    bool GetRadioStatus(int id) const { return Stored(id, InputKind::RadioButton).toBool(); }
    QString GetEditText(int id) const { return Stored(id, InputKind::Edit).toString(); }
    /// Invalid before OK.
    QDateTime GetDate(int id) const { return Stored(id, InputKind::DateTime).toDateTime(); }
    /// Counts from 0. Before OK, the item that the control shows; -1 for none.
    int GetSelection(int id) const;
    QString GetSelectionText(int id) const;

    bool AddSelectionString(int id, const QString& text);
    bool SetCheckStatus(int id, int state);
    bool SetEditText(int id, const QString& text);
    bool SetEditTextLength(int id, int length);
    bool SetSelection(int id, int index);
    bool SetSelectionText(int id, const QString& text);
    bool SetSelectionTextLength(int id, int length);

protected:
    void OnInitDialog() override;
    void OnOK() override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Item {
        QWidget* control = nullptr;
        QVariant state = {};
        QDateTime givenTime = {}; ///< a picker edits only the date or only the time of it
    };

    int Add(InputKind kind, QWidget* control, const QRect& place, int flags, const QVariant& state = {});
    int AddToggle(InputKind kind, QAbstractButton* button, const QRect& place, const QString& text, int flags);
    /// Null for an unknown id, and for a control of another class.
    template <class Control = QWidget>
    Control* Find(int id) const;
    QVariant Stored(int id, InputKind kind) const;
    static QVariant CurrentState(int id, const Item& item);

    void CheckDependencies();
    std::optional<bool> ConditionOf(const DependencyInfo& dependency) const;
    void Apply(int target, DependencyAction action, bool condition);

    std::map<int, Item> m_items;
    std::vector<int> m_ids; ///< in the order of creation
    std::map<InputKind, int> m_counts;
    std::vector<DependencyInfo> m_dependencies;
    QButtonGroup* m_radioGroup = nullptr;
    QWidget* m_firstFocus = nullptr;
    bool m_ignoresEnter = false;
    bool m_dependenciesActive = false;
    bool m_checking = false;
};
