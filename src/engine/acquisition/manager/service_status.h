#pragma once

// The short text by which the service tells a desktop instance on the same working folder how it is doing.

#include <QString>

enum class ServiceState : int {
    Absent = 0,
    Listening = 5,
    StartProblem = 10, ///< with a message
    Running = 100,
    StartingProject = 200, ///< with a message
    Refresh = 1000,
};

/// Whether a message goes with it.
bool HasMessageLine(ServiceState state);

/// A name for something that exists once for each working folder.
QString NameForWorkFolder(const QString& purpose);

// The service's side. Any thread; outside the service they do nothing.
void CreateServiceConnection();
void CloseServiceConnection();
/// The number of a ServiceState, and on a second line its message.
void SetServiceStateText(const QString& text);
void SetServiceState(ServiceState state);
void SetServiceMessageText(const QString& text);
void PublishServiceStatus();
/// Asks the desktop instance to refresh its bars. The state is published again two seconds later.
void RequestCompanionRefresh();
/// Where this service's own desktop reaches it, 0 for nowhere.
void PublishServicePort(int port);
/// For the main tick: writes what had to wait, and what was deleted.
void FlushServiceStatus();

// The desktop's side. GUI thread.
struct ServiceStatus {
    ServiceState state = ServiceState::Absent;
    QString stateMessage;
    bool sessionActive = false;
    int runningBatches = 0;
    QString sessionFile;
    QString message;
};

/// Any thread.
bool IsServiceConnectionOpen();
/// Where this working folder's service listens, 0 without one. Any thread.
int ReadServicePort();
ServiceStatus ReadServiceStatus();
/// In the companion: copies the service's status word of every device into the device table, or 0 without a service.
void SyncDeviceStatusFromService();
