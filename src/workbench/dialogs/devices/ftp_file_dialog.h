#pragma once

#include <memory>

/// Connects the tree in which the user chooses among an FTP server's files, as long as the result lives.
std::shared_ptr<void> RegisterFTPFileDialog();
