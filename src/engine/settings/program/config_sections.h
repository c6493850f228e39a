#pragma once

#include "common/system/program_folders.h"
#include "engine/settings/program/base_config_info.h"

#include <QByteArray>

class TextCursor;

// The settings that take several lines of program2.cfg. Each pair of functions handles the lines after the key line.
// A reader trusts no count: it stops at the end of the text and drops what it has no room for.

QByteArray FormatReplacements(const ProgramFolders& folders);
void ReadReplacements(TextCursor& cursor, ProgramFolders& folders);

QByteArray FormatServerConnections(const BaseConfigInfo& settings);
void ReadServerConnections(TextCursor& cursor, BaseConfigInfo& settings);

QByteArray FormatBatchManager(const BatchSettings& batch);
void ReadBatchManager(TextCursor& cursor, BatchSettings& batch);

QByteArray FormatUserToolbar(const UserToolbarSettings& toolbar);
void ReadUserToolbar(TextCursor& cursor, UserToolbarSettings& toolbar);

QByteArray FormatDllSlots(const CustomDllSlots& dllSlots);
void ReadDllSection(TextCursor& cursor, CustomDllSlots& dllSlots);

QByteArray FormatMessageGroups(const MessageSettings& messages);
void ReadMessageGroups(TextCursor& cursor, MessageSettings& messages);

QByteArray FormatGlobalSchedulers(const std::vector<GSInfo>& schedulers);
void ReadGlobalSchedulers(TextCursor& cursor, std::vector<GSInfo>& schedulers);

QByteArray FormatProjectSearchPaths(const RemoteSettings& remote);
void ReadProjectSearchPaths(TextCursor& cursor, RemoteSettings& remote);

QByteArray FormatLayoutSearchPaths(const QStringList& paths);
void ReadLayoutSearchPaths(TextCursor& cursor, QStringList& paths);

QByteArray FormatLogNumbers(const std::vector<int>& numbers);
void ReadLogNumbers(TextCursor& cursor, std::vector<int>& numbers);

QByteArray FormatCloudConnections(const BaseConfigInfo& settings);
void ReadCloudConnections(TextCursor& cursor, BaseConfigInfo& settings);

QByteArray FormatSqlConnections(const BaseConfigInfo& settings);
void ReadSqlConnections(TextCursor& cursor, BaseConfigInfo& settings);
