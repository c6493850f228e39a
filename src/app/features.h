#pragma once

#include <memory>
#include <vector>

/// The windows, dialogs and commands that the subsystems add to the main window. Made once, after the main window
/// and its commands exist, and destroyed before them. GUI thread only.
class Features {
public:
    Features();
    /// In reverse order.
    ~Features();

private:
    /// For what a `Register...()` function returns in order to keep its connections alive.
    void Keep(std::shared_ptr<void> feature) { m_kept.push_back(std::move(feature)); }

    std::vector<std::shared_ptr<void>> m_kept;
};
