#pragma once

#include <array>

/// The scripts, as the status window sees them: `Connected<StatusWindowEvents>()`.
class StatusWindowEvents {
public:
    /// The handles of the two strips; any other is the id of a command.
    static constexpr int ProjectTabs = -1;
    static constexpr int PageTabs = -2;

    virtual ~StatusWindowEvents() = default;
    /// Handle, action and two values.
    virtual void RaiseStatusWindowEvent(const std::array<int, 4>&) {}
};
