#pragma once

#include <QColor>
#include <QTabBar>

#include <optional>

/// A row of tabs with bold captions on the dialog gradient. Buttons at the right end of the row belong beside it in a
/// layout; tabs that do not fit are torn off and can be scrolled to. For tabs with pages use QTabWidget.
class XTabCtrl : public QTabBar {
public:
    explicit XTabCtrl(QWidget* parent = nullptr);

    /// Replaces the gradient behind the tabs.
    std::optional<QColor> solidBackground;

protected:
    void paintEvent(QPaintEvent* event) override;
};
