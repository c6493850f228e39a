#pragma once

#include <QByteArray>

#include <functional>

/// Runs the work, and prints for how long the windows did not answer meanwhile.
void Measure(const QByteArray& name, const std::function<void()>& work);

bool WasLimitMissed();
