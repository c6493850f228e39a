#pragma once

// What a project that is made from another one needs beside its data. GUI thread.

class CProject;

/// Switches off a second copy that would be written over that of the source. The copy has its own path already.
void LeaveSecondCopyToSource(CProject& copy, const CProject& source);

/// The zero measurements and the dynamic alarm files, for a copy with the same channels.
bool CopyCompanionFiles(const CProject& source, CProject& copy);
