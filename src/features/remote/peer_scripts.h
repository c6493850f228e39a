#pragma once

#include <QString>

#include <optional>

class CProject;

/// The script that a peer asks for, if it lies in the scripts folder or the project names it. GUI thread.
std::optional<QString> PeerScriptPath(const QString& file, const CProject* project);
