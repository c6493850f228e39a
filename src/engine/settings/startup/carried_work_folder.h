#pragma once

/// When the working folder was carried to another place since the settings were stored: what its lists and settings
/// name by full paths in the former place is sought in the new one. Else they would be missing there, or be the files
/// of the folder that was left behind. Before the settings are read, with their defaults for this folder.
void FollowCarriedWorkFolder();
