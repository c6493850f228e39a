#pragma once

#include "common/numbers/bit_buffer.h"
#include "engine/project/model/channels/channel_list.h"

#include <QString>
#include <QStringList>

#include <span>
#include <vector>

// Creating, finding and ordering the channels of a project. Changes are made on the GUI thread, and are followed by
// `InitScanDevices`.

class CProject;

/// A new channel: on the first device in use that has inputs, in the next colour of the default list.
Channel MakeDefaultChannel();

Channel& AddChannel(CProject& project);
/// `channel` must belong to the project; the new one takes its number.
Channel& InsertChannelBefore(CProject& project, const Channel& channel);

/// By 1-based number; null when there is none.
Channel* GetChannel(CProject& project, int number);
const Channel* GetChannel(const CProject& project, int number);
Channel* FindChannelById(CProject& project, int uniqueId);
Channel* FindChannelByAddress(CProject& project, DeviceType type, int specifier, const QString& inputName);

/// The channel's first event at exactly this time, for finding it again after the events were reloaded.
ChannelEventInfo* FindChannelEvent(CProject& project, int channelNumber, TimeValue time);

/// The largest unique id plus one. Walks all channels: take it once and count on when numbering many.
int GetNextChannelId(const CProject& project);

/// Appends, or inserts in tag order when the program sorts channels by tag. Ignores null.
void AddChannelSorted(std::vector<Channel*>& list, Channel* channel);

/// The channels whose position is set in `subset` (all when it is empty), in the order of `AddChannelSorted`.
std::vector<Channel*> SortedChannels(CProject& project, const BitBuffer& subset = {});

/// Drops the 0-based positions that the project has no channel for.
void ValidateChannelNumbers(const CProject& project, std::vector<int>& positions);

/// The lines of a channel combo box, number and tag, in list order: all channels, or those of `numbers`.
QStringList ChannelChoiceLines(const CProject& project);
QStringList ChannelChoiceLines(const CProject& project, std::span<const int> numbers);

/// Lets the user choose one of `subset` (all when it is empty). An empty title stands for "Select channel". Null when
/// cancelled.
Channel* SelectChannels(CProject& project, const QString& title = {}, const BitBuffer& subset = {},
                        int preselectedNumber = 0);

/// Moves the formula's references to channel `firstNumber` and above by `difference`. False when a reference fell
/// below 1, or the formula would grow too long and was left as it was.
bool ShiftFormulaChannelNumbers(Channel& channel, int firstNumber, int difference);

/// The distinct thermal cameras among the channels' devices.
int CountCameraDevices(const CProject& project);
/// Their names, without the cameras whose image is part of that of another device of the project.
QStringList GetThermalDevices(const CProject& project);
int CountDigitalChannels(const CProject& project);

/// Whether the two channels come from devices with the same identification and `other` has the input of `channel`.
bool HasMatchingInput(const CProject& project, const Channel& channel, const CProject& other,
                      const Channel& otherChannel);
