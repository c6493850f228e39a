#pragma once

#include <QString>

// Numbers for a line of settings: as the pattern has them, and exactly where that would change them.

QString StoredNumber(double value, const char* pattern = "%f");
QString StoredNumber(float value, const char* pattern = "%f");
