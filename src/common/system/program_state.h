#pragma once

// How this instance of the program runs. Start-up sets it; any thread reads it.

/// True while the program runs as the service, without a user.
bool IsServiceMode();
void SetServiceMode(bool on);

enum class ProgramMode {
    Normal = 0,
    Config = 1,        ///< start-up offers the CONFIG mode
    ServiceClient = 2, ///< the desktop companion of a service instance that does the measuring
};

ProgramMode GetProgramMode();
void SetProgramMode(ProgramMode mode);
bool IsNormalMode();
/// This instance is the desktop companion of the service.
bool IsServiceClient();

enum class ProgramLanguage {
    English = 1,
    German = 2
};

ProgramLanguage GetProgramLanguage();
void SetProgramLanguage(ProgramLanguage language);

/// The windows run on the main thread of the process.
bool IsUserInterfaceThread();
