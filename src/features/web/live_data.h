#pragma once

#include "features/web/web_projects.h"

/// Of one request; further ones get no line.
inline constexpr int MostValueCodes = 10000;

/// The request has a line for each project: its key, a tab and a list of value codes, or only the list. The answer has
/// a line for each code. GUI thread.
QByteArray FormatLiveData(const QByteArray& request, const WebUser& user);

/// The start and the end of a batch of the open database, a line each; empty for an unknown one. Any thread.
QByteArray FormatBatchTimes(const QString& batchName);
