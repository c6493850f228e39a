#pragma once

#include <memory>

class QAbstractFileEngineHandler;

/// While it lives, Qt takes what is on a network drive that does not answer for missing. Its file dialog asks for each
/// entry of a folder, and for each letter that is typed.
class QtDriveGuard {
public:
    QtDriveGuard();
    QtDriveGuard(const QtDriveGuard&) = delete;
    QtDriveGuard& operator=(const QtDriveGuard&) = delete;
    ~QtDriveGuard();

private:
    std::unique_ptr<QAbstractFileEngineHandler> m_handler;
};
