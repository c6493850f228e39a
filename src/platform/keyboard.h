#pragma once

namespace platform {

/// Whether the key is pressed right now, whatever its light shows. Only an X server tells; elsewhere false.
bool IsCapsLockHeld();

} // namespace platform
