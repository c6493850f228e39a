#pragma once

// The commands of the main window, one file for each family. GUI thread only.

#include "toolkit/menus/command_ids.h"

class CProject;

/// Gives every command its place in the menus, its picture and its rule.
void DefineMainCommands();
/// Handles the commands that no feature has handled itself, as far as their windows and interfaces are there.
void HandleFeatureCommands();

// For the families.
void HandleCommand(CommandId id, CommandHandler handler);
/// The handler gets the active project, which stays alive and open until it returns.
void HandleProjectCommand(CommandId id, std::function<void(CProject&)> handler);

void DefineMenus();
/// Where the manual tells of a command, for those of its dialogs that have no topic of their own.
void SetHelpTopics();
void HandleProjectCommands();
void HandleAcquisitionCommands();
void HandleWindowCommands();
void HandleDisplayCommands();
void HandleDialogCommands();
void HandleOperatorCommands();
void HandleDynamicAlarmCommands();
void HandleTransferCommands();
void HandleLayoutCommands();
void HandleBatchCommands();
void HandleServerCommands();
void HandleScriptCommands();
void HandleSettingsCommand();
