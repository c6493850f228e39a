#pragma once

#include "drivers/kit/recorder/transfer_blocks.h"

#include <vector>

struct MemoryFile {
    QString name;
    QString extension;  ///< Of its copy, where the name has none.
    QByteArray request; ///< By which the recorder hands it out.
    QByteArray next;    ///< The same for each further block.
    QString label = {}; ///< For the user, if it is not the name.
};

struct MemoryFolder {
    QString name;
    std::vector<MemoryFolder> folders = {};
    std::vector<MemoryFile> files = {};
    bool isCard = false;
};
