#pragma once

#include "engine/project/model/channels/channel_settings.h"

#include <QString>
#include <QStringList>

#include <array>
#include <cstdint>
#include <optional>

/// The columns of the configuration grid; the number is the index into the project's column layout.
enum class ConfigColumn : std::int32_t {
    Number,
    Device,
    Input,
    Unit,
    Tag,
    Comment,
    Color,
    YMin,
    YMax,
    Decimals,
    Text,
    Graphic,
    Digital,
    Export,
    Marker,
    Formula,
    MathOn,
    Alarm,
    ZeroCorrection,
    Output,
    User1,
    User2,
    User3,
    User4,
    User5,
    DataMode,
    Logarithmic,
    User6,
    User7,
    User8,
    User9,
    User10,
    SavingType,
    SavingValue,
    User11,
    User12,
    User13,
    User14,
    User15,
    Options,
    LineWidth,
};
inline constexpr int ConfigColumnCount = 41;

/// The grid column of user column 0 to 14, and back.
ConfigColumn ColumnOfUserColumn(int userColumn);
std::optional<int> UserColumnIndex(ConfigColumn column);

/// One line of "#~COLUMNINFO:".
struct ColumnLayoutEntry {
    bool visible = false;
    int width = 0;    ///< pixels
    int position = 0; ///< the column's place in the grid

    bool operator==(const ColumnLayoutEntry&) const = default;
};

using ColumnLayout = std::array<ColumnLayoutEntry, ConfigColumnCount>;
ColumnLayout DefaultColumnLayout();

enum class UserColumnType : std::int32_t {
    Text,
    CheckBox,
    List,
    EditableList,
    SerialNumber
};

/// One entry of "#~USERCOLUMNS:". The values are in the channels.
struct UserColumnDef {
    UserColumnType type = UserColumnType::Text;
    int maximumLength = 50;
    QString name;
    QStringList choices;

    bool operator==(const UserColumnDef&) const = default;
};

/// "TAGMANAGEMENT:": where the texts that a device has for its inputs are put.
struct TagManagement {
    static constexpr int TagColumn = 0;
    static constexpr int CommentColumn = 1;
    static constexpr int FirstUserColumn = 2;

    int targetColumn = TagColumn;
    bool updateAutomatically = false;
    bool useLockedSetups = false;
};
