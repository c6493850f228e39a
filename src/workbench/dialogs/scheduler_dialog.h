#pragma once

#include "engine/settings/schedule_info.h"
#include "toolkit/dialogs/x_dialog.h"

class FormTable;

/// Edits the fixed points and the interval of a schedule, and writes into it on OK. The owner resets it afterwards.
class DialogScheduler : public XDialog {
public:
    explicit DialogScheduler(ScheduleInfo& schedule, QWidget* parent = nullptr);

protected:
    bool OnValidate() override;

private:
    void AddFixedPoint(FormTable& table, int index);
    void AddInterval(Form form);

    ScheduleInfo& m_schedule;
    const ScheduleInfo m_opened;
};
