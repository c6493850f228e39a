#pragma once

#include <QStyledItemDelegate>

#include <functional>

class GridModel;
class QKeyEvent;

/// Paints each cell as the control that edits it, and makes that control for the one cell being edited.
class GridDelegate : public QStyledItemDelegate {
public:
    /// `onKey` sees the keys of an editor first, and returns true for those it has used.
    GridDelegate(GridModel& model, std::function<bool(const QKeyEvent&)> onKey, QObject* parent);

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void setEditorData(QWidget* editor, const QModelIndex& index) const override;
    void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const override;
    void updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem& option,
                              const QModelIndex& index) const override;

protected:
    bool eventFilter(QObject* editor, QEvent* event) override;

private:
    void OnChosen(QWidget* editor, const QModelIndex& index, int choice);
    /// Once the text was stored or given up, only what has changed counts.
    void ForgetTyping() const;

    GridModel& m_model;
    std::function<bool(const QKeyEvent&)> m_onKey;
    mutable bool m_isOnlyTyped = false; ///< the configuration counts as changed only for text in an open editor
};
