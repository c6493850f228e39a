#pragma once

#include "engine/project/model/project.h"

/// A project of four channels in the test's folder in which no stored setting has its default.
std::shared_ptr<CProject> MakeFullProject();

/// The bytes with the checksum that makes them a project file.
QByteArray WithChecksum(QByteArray bytes);
