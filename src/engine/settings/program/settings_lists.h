#pragma once

#include "engine/settings/schedule_info.h"

#include <QString>

#include <array>
#include <vector>

// The entries of the lists in the program settings. Links, handles and other run state stay with their users.

/// A remote server.
struct ZServConnection {
    bool enabled = false;
    QString computer;
    QString originalPath;    ///< the project folder as the server names it
    QString replacementPath; ///< the same folder as seen from this computer
};

inline constexpr int MessageGroupCount = 6;

/// What a new message of a group sets off.
struct MessageGroupInfo {
    int reserved = 0; ///< only carried through the file
    QString output;
    QString email;
    QString script;
};

enum class GlobalSchedulerType : int {
    Script = 0,
    PrintMessageWindow = 1,
};

QString GlobalSchedulerTypeName(GlobalSchedulerType type);

/// A program-wide scheduler. Whoever runs it keeps a copy of the schedule for the run state.
struct GSInfo {
    bool active = false;
    GlobalSchedulerType type = GlobalSchedulerType::Script;
    ScheduleInfo schedule;
    QString fileName;
};

struct CloudInfo {
    bool active = false;
    QString url;
};

struct SQLInfo {
    bool active = false;
    QString connectionString; ///< or a DSN; may hold a password
};

enum class DllParameterType : int {
    Double = 0,
    Float = 1,
    Long = 2,
    String = 3,
};

enum class DllReturnType : int {
    None = 0,
    Double = 1,
    Float = 2,
    Long = 3,
    String = 4,
};

inline constexpr int MaxDllParameters = 30;

/// A function that the user has declared in a library.
struct DLLFunctionInfo {
    QString name;
    DllReturnType returnType = DllReturnType::None;
    std::vector<DllParameterType> parameterTypes;

    bool operator==(const DLLFunctionInfo&) const = default;
};

/// A call of such a function when the program starts or ends.
struct DllStartupEntry {
    bool runAtStartup = false;
    bool runAtShutdown = false;
    QString functionName;
    std::array<QString, MaxDllParameters> parameters;

    bool operator==(const DllStartupEntry&) const = default;
};

struct CustomDllSlot {
    static constexpr int StartupEntryCount = 3;

    bool active = false;
    QString path;
    std::vector<DLLFunctionInfo> functions;
    std::array<DllStartupEntry, StartupEntryCount> startupEntries;

    bool operator==(const CustomDllSlot&) const = default;
};

inline constexpr int CustomDllSlotCount = 8;
using CustomDllSlots = std::array<CustomDllSlot, CustomDllSlotCount>;
