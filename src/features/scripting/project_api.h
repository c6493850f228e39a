#pragma once

#include <QString>

#include <memory>

// What scripts and automation clients both do with a project. True when it was done. GUI thread.

class CProject;

/// The open project of that file. A service's desktop shows the service's projects from copies, which count as open
/// under the paths that the service has for them. Any thread.
std::shared_ptr<CProject> ApiFindProject(const QString& path);
/// Whether the service beside this desktop has the project open; unless `quiet`, the user is told.
bool IsOpenInService(const QString& path, bool quiet);
/// Also true when the project is open already. One of the service is shown, and not opened a second time.
bool ApiLoadProject(const QString& path);
/// Whether the project is a remote view, whose server has run the current script for the same event.
bool HasServerRunScript(const CProject& project);
/// Ends the measurement where it runs, at its next pass. One that still waits for its start does not begin.
void ApiRequestStop(CProject& project);
/// Refused while a configuration window edits the project.
bool ApiSaveProjectConfiguration(CProject& project);
/// Both count from 0. A tab in a line's text parts it from its second text.
bool ApiSetProjectInfoLine(CProject& project, int index, const QString& text);
bool ApiSetProjectAdditionalInfo(CProject& project, int index, const QString& text);
/// A mode outside 0 to 2, a negative interval and a count below 1 change nothing.
void ApiSetDataReduction(CProject& project, int mode, int intervalSeconds, int options, int count);
/// Queues a table in the tagged form of `QueueTablePrintJob`. The project may be null. Bit 0 of the options lets the
/// user choose the printer.
bool ApiPrintTable(CProject* project, const QString& taggedText, int options);
