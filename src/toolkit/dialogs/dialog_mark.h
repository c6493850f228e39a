#pragma once

#include "common/time/time_value.h"
#include "toolkit/dialogs/x_dialog.h"

/// Asks whether a time span, which the user may change, is to be marked or unmarked.
class DialogMark : public XDialog {
public:
    enum class Choice {
        Mark = 0,
        Unmark = 1
    };

    static constexpr int IdMark = 3685;
    static constexpr int IdUnmark = 3686;
    static constexpr int IdSpan = 3687;
    static constexpr int IdChangeSpan = 3496;

    DialogMark(TimeValue start, TimeValue end, QWidget* parent = nullptr);

    TimeValue spanStart;
    TimeValue spanEnd;
    Choice choice = Choice::Mark;

private:
    void ShowSpan();

    XStatic* m_span;
};
