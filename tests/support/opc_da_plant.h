#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// What the stand-in library for OPC DA plays: one server with a few items. The library keeps one, as `thePlant`; a
/// test changes it under its lock.
struct OpcPlant {
    struct Item {
        int kind = 0; ///< A `ZelkOpcKind`.
        double number = 0;
        std::string text = {};
        int quality = 0xC0;
        int error = 0;
        bool isReadOnly = false;
    };

    std::recursive_mutex mutex;
    /// By item ID; dots separate the branches.
    std::map<std::string, Item> items;
    std::vector<std::string> written; ///< "Id=12.5", a text in quotes.
    std::atomic<bool> isThere = true; ///< It can be created, and answers.
    int state = 1;
    bool takesLaterCalls = true;
    bool holdsReplies = false; ///< Until it is cleared.
    bool hasItemList = true;
    bool branchesEndlessly = false;
    std::function<void()> shutDown; ///< Set while a client listens.

    std::atomic<int> servers = 0; ///< That exist now.
    std::atomic<int> groups = 0;
    std::atomic<int> created = 0;
    std::atomic<int> laterReads = 0;
    std::atomic<int> cancelled = 0;
    std::string lastComputer;
};
