#pragma once

/// What plug-ins and automation clients ask of the program as a whole: `Connected<ProgramControl>()`.
class ProgramControl {
public:
    virtual ~ProgramControl() = default;

    /// A later close asks no question. GUI thread.
    virtual void SetQuietExit() {}
    /// The main window's `QWidget`. GUI thread.
    virtual void* MainWindowHandle() { return nullptr; }

    // Any thread: these return at once, and the GUI thread does the work.
    virtual void PostQuietExit() {}
    virtual void PostNewProject() {}
};
