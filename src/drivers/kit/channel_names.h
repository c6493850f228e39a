#pragma once

// The names that a user gives to the channels of a device. Any thread.

#include <QStringList>

#include <vector>

/// An array stands for one channel to each of its elements.
struct ChannelName {
    QString name;
    int outerSize = 0; ///< 0 for a plain channel, 1 for an ordinary array.
    int innerSize = 0;
};

/// "T" for a plain channel, "T_0", "T_1"... for an array. Sizes from a file cannot exhaust the memory.
QStringList ExpandChannelNames(const std::vector<ChannelName>& channels);
/// How many of these names each of them gives.
std::vector<int> CountExpandedNames(const std::vector<ChannelName>& channels);

/// The name as projects keep it; with a number at its end when it is empty or in use. Two channels of one name would
/// record the same value.
QString MakeUniqueChannelName(const QString& name, const QStringList& inUse);
/// The same for all channels of a device. Of those with one name the first keeps it, for the projects that know it.
QStringList MakeUniqueChannelNames(const QStringList& names);
/// The same for channels that the user has listed in a file.
template <class Channels>
void MakeNamesUnique(Channels& channels)
{
    QStringList names;
    for (const auto& channel : channels)
        names += channel.name;
    names = MakeUniqueChannelNames(names);
    for (auto name = names.cbegin(); auto& channel : channels)
        channel.name = *name++;
}

/// The message about the first name that is used twice or leaves no room for an array index; empty when all are right.
QString FindChannelNameFault(const std::vector<ChannelName>& readChannels,
                             const std::vector<ChannelName>& writeChannels);
