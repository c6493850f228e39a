#pragma once

// The steps of the start that must wait until it is known whose the working folder is. GUI thread.

/// For the service that owns the folder: the lists that its last stop has left replace the autostart lists.
void TakeOverAutostartLists();

/// Gives the service's companion a temporary folder of its own, which the service never cleans up.
void UseCompanionTemporaryFolder();
