#pragma once

class CProject;

/// After a question, moves the recorded data into the next numbered predecessor, "Name[n].pro", and lets the project
/// go on empty. A failure is reported and leaves the data with the project. GUI thread; the project must not record.
bool CreateSuccessorProject(CProject& project);
