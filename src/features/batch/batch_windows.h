#pragma once

struct BatchInfo;

enum class BatchInputResult {
    Cancelled = 2,
    Accepted = 1,
    RunConfigurationScript = 130,
};

/// The batch manager's windows as its logic sees them: `Connected<BatchWindows>()`. Unconnected, as in the service,
/// there are none. GUI thread only.
class BatchWindows {
public:
    virtual ~BatchWindows() = default;

    virtual void ShowControlWindow(bool /*show*/) {}
    /// A negative unit means all.
    virtual void UpdateUnit(int /*unit*/) {}
    /// Lets the user enter the texts of a batch of the loaded session.
    virtual BatchInputResult AskBatchInputs(BatchInfo&) { return BatchInputResult::Cancelled; }

    /// Follows the current database: shows it anew, or hides when there is none.
    virtual void RefreshDatabaseWindow() {}
};
