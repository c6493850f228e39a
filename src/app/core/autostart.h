#pragma once

// The steps of the start that bring back measurements and windows. GUI thread, in this order.

/// Resumes the batches and projects of the last run and starts the start-up list, unless Ctrl is held or the mode
/// forbids it. True when projects were resumed.
bool AutostartMeasurements(bool otherInstanceRunning);

/// Runs the start-up script to its end, and shows the start-up layout.
void RunStartupScriptAndLayout();
/// With user administration the layout waits for this, since it opens only the windows that the user may see.
void ShowStartupLayoutAfterLogin();

/// Lets the queued scripts and commands that are due run. The tick must be going.
void WaitForStartupWork();

/// After the login: the projects and windows that "Smart quit" left.
void ResumeAfterSmartQuit(bool alreadyResumed);

void ConnectServersAtStart();

/// Queues the opening of the last project and of the one named on the command line.
void ReopenProjects();

/// Loads the servers' projects that the user's start-up snapshot names.
void RestoreZServSnapshot();
