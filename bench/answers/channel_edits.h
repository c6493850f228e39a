#pragma once

class CProject;

/// For how long the windows do not answer while many channels are edited in the configuration. Changes nothing.
void MeasureChannelEdits(CProject& project);
