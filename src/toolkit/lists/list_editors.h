#pragma once

#include <QFrame>
#include <QLineEdit>

#include <functional>
#include <optional>

class QListWidget;

/// The in-place editor of an XListCtrl.
class CSubEdit : public QLineEdit {
public:
    explicit CSubEdit(QWidget* parent);

    /// Called when the user ends editing; `step` leads to the next cell in columns (x) and rows (y).
    std::function<void(bool keepText, QPoint step)> onEnd;

protected:
    bool event(QEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    bool HandleKey(const QKeyEvent& event);
    void End(bool keepText, QPoint step = {});
};

/// The popup list of a drop-down cell. Indexes count in the given choices, whose empty entries it leaves out.
class CXComboList : public QFrame {
public:
    CXComboList(const QStringList& choices, QWidget* parent);

    /// Selects the entry with that text, else the first, and returns its index; -1 when there is no entry.
    int Select(const QString& text);
    /// Opens below a rectangle of the screen, or above it where there is no room.
    void Open(const QRect& cellOnScreen, int visibleRows);

    std::function<void(int index)> onSelectionMoved;
    /// Called once; without an index when the list was cancelled.
    std::function<void(std::optional<int> index)> onClosed;

protected:
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    int SelectedIndex() const;
    void Finish(std::optional<int> index);

    QListWidget* m_entries;
};
