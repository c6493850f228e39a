#pragma once

#include "toolkit/controls/ui_text.h"

#include <QButtonGroup>
#include <QRadioButton>
#include <QWidget>

#include <vector>

struct RadioItem {
    int id;
    UiText caption;
};

/// Radio buttons of which one is chosen, known by its position.
class RadioGroup : public QWidget {
    Q_OBJECT

public:
    RadioGroup(const std::vector<RadioItem>& items, Qt::Orientation orientation, QWidget* parent = nullptr);

    /// -1 when none is chosen.
    int Index() const;
    void SetIndex(int index);
    /// Serves as the condition of an enable rule.
    QRadioButton* Button(int index) const;

signals:
    void IndexChanged(int index);

private:
    QButtonGroup m_buttons;
};
