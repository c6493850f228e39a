#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/numbers/bit_buffer.h"
#include "engine/project/model/settings/recording_settings.h"

#include <QString>
#include <QUuid>

#include <cstdint>
#include <list>

// How a project's windows look.

inline constexpr int MaxGroupNameLength = 27;

/// A node of the tree of channel groups ("Groups:"). Copying it copies the subtree.
struct ChannelGroup {
    QString name;
    QUuid guid;
    BitBuffer members;                ///< bit i for position i; empty while no member was ever set
    std::list<ChannelGroup> children; ///< a list, so that a node keeps its address
};

enum class GroupManagerWidth : std::int32_t {
    Small,
    Normal,
    Large,
    Variable
};
enum class GroupLabel : std::uint32_t {
    Device = 0x1,
    Input = 0x2,
    Tag = 0x4,
    Comment = 0x8
};

struct GroupManagerSettings {
    GroupManagerWidth width = GroupManagerWidth::Small; ///< "GroupManagerWidth:"
    int variableWidth = 120;                            ///< pixels
    Flags<GroupLabel> labels{GroupLabel::Tag};          ///< "GroupManagerSettings:"
};

/// The file drawn behind the automatic files.
struct ReferenceFile {
    QString name;           ///< "AFReferenceFile:"
    Color color = 0xFFFFFF; ///< "AFReferenceColor:"
    bool shown = true;      ///< "AFReferenceDisplay:"
};

/// A horizontal line in trends. An entry of "#~TRIPLINES:", in its order.
struct TripLineInfo {
    bool active = true;
    int reference = 0; ///< the channel number whose axis scales the value; 0 for percent of the height
    float value = 10;
    Color color = 0x0000FF;
    int splitScreen = 0;    ///< 1 to 5; 0 for every part
    Color displayColor = 0; ///< the unique shade; not stored

    bool operator==(const TripLineInfo&) const = default;
};

/// The window layout that opens by default.
struct StartLayout {
    QString reference; ///< name, tab, and 0 for a layout of the project or 1 for one of the program
    bool enabled = false;

    bool operator==(const StartLayout&) const = default;
};

/// The time span that a new trend shows.
struct PresetTimeSpan {
    bool enabled = false;
    int amount = 10;
    TimeUnit unit = TimeUnit::Minutes;

    bool operator==(const PresetTimeSpan&) const = default;
};

/// "#~PRESETTIME:"
struct PresetTimes {
    PresetTimeSpan online;
    PresetTimeSpan offline;
    bool offlineFromEnd = false;

    bool operator==(const PresetTimes&) const = default;
};

/// The index into a project's default print layouts.
enum class PrintLayoutSlot : std::int32_t {
    OfflineGraphic,
    Export,
    Statistic,
    Configuration,
    OfflineNumeric,
    AlarmHistory,
    EventLog,
    OnlineText,
    OnlineTrend,
    ResourceAnalysis,
    ResourceReport,
};
inline constexpr int PrintLayoutSlotCount = 11;
