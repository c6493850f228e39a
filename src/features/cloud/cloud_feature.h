#pragma once

#include <memory>

/// Serves `CloudUpload` while the result lives.
std::shared_ptr<void> RegisterCloudUpload();
