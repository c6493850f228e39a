#pragma once

class CProject;
class QString;

/// Prints 50,000 recorded rows of one project, and what another, given by its file, has of each of its many channels.
void MeasurePrintouts(CProject& recorded, const QString& manyChannels);
