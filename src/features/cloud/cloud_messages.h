#pragma once

// The messages that the cloud data service takes: lines that end with LF.

#include "engine/project/logging/logging_means.h"

#include <QString>

/// What a values message says of its project.
struct CloudProject {
    QString id;
    std::vector<int> channelIds;
};

// GUI thread.
CloudProject DescribeForCloud(const CProject& project);
QString BuildCloudSettings(const CProject& project);

/// Any thread.
QString BuildCloudValues(const CloudProject& project, const MeanRow& row);
