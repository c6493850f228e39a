#pragma once

#include "drivers/cards/card_setup.h"
#include "toolkit/dialogs/x_dialog.h"

/// Has the instrument scan on its own, into its buffer. GUI thread.
class DialogKE2700Standalone : public XDialog {
public:
    enum : int {
        IdScans = 4207,
        IdInterval = 3245,
        IdStart = 2971,
        IdStop = 2974,
        IdClear = 4209,
        IdStatus = 3220,
    };

    explicit DialogKE2700Standalone(int deviceIndex);

private:
    /// With the instrument, if it answers.
    void TalkTo(const std::function<void(CardSetup&)>& talk) const;
    void StartScanning();
    void ClearBuffer() const;
    void ShowStatus() const;

    const int m_index;
    int m_scans = 10;
    int m_interval = 10;
};
