#pragma once

#include "engine/settings/users/users.h"

#include <QByteArray>
#include <QByteArrayView>

#include <vector>

// The texts of the user file and the password history, without their CRC trailers.

/// Also gives every user who is written the name of his group.
QByteArray FormatUserFile(UserFileContent& content);

/// Settings that the text does not reach keep their values. False for a damaged text; `content` is then half read.
bool ParseUserFile(QByteArrayView text, UserFileContent& content);

QByteArray FormatUserHistory(const std::vector<UserHistoryInfo>& history);
std::vector<UserHistoryInfo> ParseUserHistory(QByteArrayView text);
