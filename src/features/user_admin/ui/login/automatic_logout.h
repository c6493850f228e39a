#pragma once

#include "common/time/time_value.h"

#include <QHash>

class QWidget;

/// The way from a desktop left alone to its logout: dialogs cancel themselves, then the registered windows close one by
/// one. User-interface thread only.
class AutomaticLogout {
public:
    void NoteActivity();
    /// One round; true when nothing is left to close and the logout is due.
    bool Check(int idleSeconds);
    /// For a user who may do nothing any more: the next rounds wait neither for an idle desktop nor between the
    /// windows.
    void Force();
    bool IsForced() const { return m_forced; }
    bool IsUnderWay() const { return m_phase != Phase::Idle; }
    void Reset();

private:
    enum class Phase {
        Idle,
        ClosingWindows,
        LogoutPending
    };

    QWidget* NextWindow() const;

    Phase m_phase = Phase::Idle;
    bool m_forced = false;
    TimeValue m_activityTime = 0; ///< in standard time
    double m_deadline = 0;
    QHash<const QWidget*, int> m_refusals;
    int m_dismissals = 0;
};
