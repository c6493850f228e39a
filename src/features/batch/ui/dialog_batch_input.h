#pragma once

#include "features/batch/batch_windows.h"
#include "features/batch/session/session_info.h"
#include "toolkit/dialogs/x_dialog.h"

/// Asks for the texts of a batch, as its input mask lays them out.
class DialogBatchInput : public XDialog {
public:
    enum : int {
        IdMask = 100,
        IdBatch = 101,
        IdNumber = 102,
        IdScript = 103,
        IdFirstField = 200,
    };

    /// Runs the dialog, anew whenever the user picks another of the unit's masks. The session may be a copy of a
    /// server's. `batch` changes only when the result is `Accepted`.
    static BatchInputResult Ask(const BatchSessionInfo& session, BatchInfo& batch);

protected:
    bool OnValidate() override;

private:
    DialogBatchInput(const BatchSessionInfo& session, BatchInfo& batch);
    void AddMaskChoice(const BatchSessionInfo& session);
    void AddFields();

    BatchInfo& m_batch;
    const BatchInputMask& m_mask;
    int m_chosenMask;
    std::vector<std::pair<QString, QWidget*>> m_inputs; ///< by caption
};
