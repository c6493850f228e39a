#pragma once

/// Serves the command "KRS settings...".
void RegisterCentralServerSettings();
