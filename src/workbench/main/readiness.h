#pragma once

/// False while the program resumes its measurements, restores the last session or logs the user out. GUI thread only.
bool IsReadyForCommands();
