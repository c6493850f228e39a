#pragma once

#include "workbench/dialogs/config_page.h"

/// "Passwords": the operation mode, the batch manager's menu and the system logging.
class ConfigPasswordPage : public ConfigPage {
public:
    enum Id {
        IdServer = 2672,
        IdClient = 2673,
        IdLoggingPath = 2957,
        IdLogNumbers = 3219,
        IdBatchManagerMenu = 3793,
        IdSystemLogging = 3867,
    };

    explicit ConfigPasswordPage(ConfigSheetOutcome& sheetOutcome);

protected:
    void OnPublish() override;
    void OnCommit() override;

private:
    bool IsTraceChanged() const;
    void AddOperationMode();
};
