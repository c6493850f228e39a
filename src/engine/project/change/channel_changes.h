#pragma once

#include <QStringList>

class CProject;

/// The lines of the change log for the channels at the positions that both projects have, new value first.
QStringList DescribeChannelChanges(const CProject& project, const CProject& configuration);
