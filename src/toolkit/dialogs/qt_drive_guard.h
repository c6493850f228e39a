#pragma once

#include <memory>

/// While it lives, Qt takes what is on a network drive that does not answer for missing. Its file dialog asks for each
/// entry of a folder, and for each letter that is typed.
class QtDriveGuard {
public:
    QtDriveGuard();
    QtDriveGuard(const QtDriveGuard&) = delete;
    QtDriveGuard& operator=(const QtDriveGuard&) = delete;
    ~QtDriveGuard();

    /// Whether a thread of Qt may hang in a drive at which it has looked since.
    bool HasLateDrive() const;

private:
    class Handler;

    std::shared_ptr<Handler> m_handler;
};
