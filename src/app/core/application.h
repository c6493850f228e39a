#pragma once

#include <QStringList>

#include <memory>

class KeepAlive;
class MainTick;
class ScriptRunner;
class Shutdown;

/// Makes the main window and the windows' features, connects `MainWindow` and their other interfaces, and undoes all
/// that when it ends. app/frame/ defines it.
class MainWindowOwner {
public:
    virtual ~MainWindowOwner() = default;
};
std::unique_ptr<MainWindowOwner> CreateMainWindow();

enum class StartPhase {
    Starting,
    AwaitingUser, ///< to log in, or to answer a window that comes back; alarms do not wait for him
    Started
};

/// The program from its start to its end. There is one, made by main() or a test after the QApplication. GUI thread.
class CZelkApp {
public:
    CZelkApp();
    ~CZelkApp();

    /// Brings the program up. The arguments are those of the command line, the program's name first.
    /// False when it is to end at once.
    bool InitInstance(const QStringList& arguments);
    /// After the event loop has ended, or the start has failed.
    void ExitInstance();

    /// Leaves the working folder to the service, or takes it back. False when another instance holds it.
    bool SetWorkFolderOwner(bool owner);

    /// Only the owner removes files from the working folder.
    bool OwnsWorkFolder() const;

    /// Again whenever the restarter begins to watch or ends it: a message would wait for somebody to close it.
    void InstallCrashReport();

    StartPhase GetStartPhase() const;
    /// The start goes on to what may ask him something.
    void AwaitUser();
    KeepAlive& Restarter();
    ScriptRunner& Scripts();
    MainTick& Tick();
    Shutdown& Closing();

private:
    bool ReadSettings(const QStringList& arguments);
    bool ClaimWorkFolder(const QStringList& arguments);
    void StartThreads();
    void StopThreads();
    bool LogInAtStart(bool resumed);
    void FinishStart(bool resumed, bool firstStart);
    void CleanUpWorkFolder();

    struct State;
    std::unique_ptr<State> m_state;
};

CZelkApp& TheApp();
