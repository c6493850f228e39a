#pragma once

// The desktop instance that configures a service on the same working folder. GUI thread.

/// Once a second while this instance is the service's companion: connects to it and shows its state.
void SyncWithService();
/// Makes this instance the companion: the service measures and serves, and this one only configures.
void EnterServiceConfigurationMode();
