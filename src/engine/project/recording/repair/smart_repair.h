#pragma once

class CProject;
class QString;

/// Makes a data file usable again after the program was stopped in the middle of a write: cuts off what follows the
/// last valid block and renews the index. The file as it was is kept as ".srbak". True when the data file
/// was cut. Any thread.
bool SmartRepair(const CProject& project, const QString& dataFile);

/// The same for a ".dat" file in which anything follows the last valid block; of any other only the end is read. A cut
/// is logged.
bool RepairTornEnd(const CProject& project, const QString& dataFile);
