#pragma once

// Each adds its page to the sheet.

class ConfigSheet;

void AddGeneralPage(ConfigSheet& sheet);
void AddGraphicPage(ConfigSheet& sheet);
void AddProjectPage(ConfigSheet& sheet);
void AddDirectoriesPage(ConfigSheet& sheet);
void AddMessagePage(ConfigSheet& sheet);
void AddNetworkPage(ConfigSheet& sheet);
void AddZServPage(ConfigSheet& sheet);
void AddSmsPage(ConfigSheet& sheet);
void AddBatchPage(ConfigSheet& sheet);
void AddDllPage(ConfigSheet& sheet);
void AddEresPage(ConfigSheet& sheet);
void AddProcessMonitorPage(ConfigSheet& sheet);
void AddWebPage(ConfigSheet& sheet);
void AddCloudPage(ConfigSheet& sheet);
void AddSqlPage(ConfigSheet& sheet);
