#pragma once

class CProject;

/// Enters the reference run that has just been removed from the measurement into the project's list, makes it the one
/// in use and saves the project. When its scans cannot be written, the user is told and nothing is entered. GUI thread.
void FinishReferenceMeasurement(CProject& project);
