#pragma once

// The program that a user writes for a device of the universal command driver, and its stored form.

#include "common/flags.h"
#include "common/former_row.h"
#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <optional>
#include <vector>

enum class ADLineType : std::int32_t {
    NoOperation = 0,
    Send = 1,
    Receive = 2,
    Evaluate = 3,
    Wait = 4,
    ReadField = 5, ///< Receives and evaluates a numbered series of values.
};

constexpr bool IsKnownLineType(ADLineType type)
{
    return type >= ADLineType::NoOperation && type <= ADLineType::ReadField;
}

/// How a text that is sent ends, or how the end of a reply is recognised.
enum class ADEndMode : std::int32_t {
    None = 0,
    CarriageReturn = 1,
    LineFeed = 2,
    CrLf = 3,
    Character = 4,
    FixedLength = 5,
    HttpGet = 6,
    HttpPost = 7,
};

enum class ADLineFlag : std::uint32_t {
    CallLibrary = 0x1,
};

/// One command line. It keeps the fields that its type does not use, for the user who changes the type back.
struct ADCmdInfo {
    ADLineType type = ADLineType::NoOperation;
    QString text = {}; ///< To send; see ad_command_text.h.
    QString channelName = {};
    /// Where the value starts in the reply: "12", or "(2)T=" for behind the second "T=".
    QString position = QStringLiteral("0");
    int length = 5; ///< Of the value. Negative: it is hexadecimal.
    QString unit = {};
    ADEndMode endMode = ADEndMode::LineFeed;
    Flags<ADLineFlag> flags = {};
    int endCharacter = '\n';
    double waitSeconds = 0.1;
    int firstNumber = 1;
    int lastNumber = 10;
    int fixedLength = 10;
    QString namePrefix = {}; ///< Of the channels of a series.

    bool CallsLibrary() const { return flags.Has(ADLineFlag::CallLibrary); }
    bool IsHttp() const { return endMode == ADEndMode::HttpGet || endMode == ADEndMode::HttpPost; }
    int ChannelCount() const;
    bool operator==(const ADCmdInfo&) const = default;
};

/// A value in the text of a device that talks by itself. Unused while it has no name.
struct ADTagInfo {
    QString name = {};
    QString unit = {};
    QString startPattern = {};
    QString endPattern = {};

    bool operator==(const ADTagInfo&) const = default;
};

enum class ADMode : std::int32_t {
    Commands = 0,
    ReceiveOnly = 1
};

/// What a device says to an output command.
enum class ADOutputReply : std::int32_t {
    None = 0,
    CarriageReturn = 1,
    LineFeed = 2
};

struct ADLibrarySettings {
    bool active = false;
    QString path = {};

    bool operator==(const ADLibrarySettings&) const = default;
};

struct ADDeviceSettings : DriverData {
    static constexpr int LineCount = 500;
    static constexpr int TagCount = 300;
    /// Series could otherwise ask for more channels than fit into memory.
    static constexpr int MaxChannels = 100000;

    ADCmdInfo prepareCommand;
    ADCmdInfo cleanupCommand;
    ADCmdInfo testCommand;
    std::vector<ADCmdInfo> commands = std::vector<ADCmdInfo>(LineCount);
    std::vector<ADTagInfo> tags = std::vector<ADTagInfo>(TagCount);
    QStringList outputCommands;        ///< One for each analog output.
    std::vector<FormerRow> outputRows; ///< Once the commands were edited.
    ADOutputReply outputReply = ADOutputReply::None;
    ADMode mode = ADMode::Commands;
    bool lockButtons = false;
    bool lockAlways = false;
    ADLibrarySettings library;
    /// Not stored. By it a running measurement sees that the settings were changed.
    unsigned revision = 0;

    bool IsReceiveOnly() const { return mode == ADMode::ReceiveOnly; }

    /// All that the user may change during a measurement.
    void TakeWhileMeasured(const ADDeviceSettings& other);
    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};

/// In the order of the values of a scan.
std::vector<DeviceChannelInfo> ADListChannels(const ADDeviceSettings& settings);
int ADCountChannels(const ADDeviceSettings& settings);

/// Nothing when the file cannot be read or its check trailer is missing or wrong.
std::optional<ADDeviceSettings> ADReadSettingFile(const QString& path);
bool ADWriteSettingFile(const QString& path, const ADDeviceSettings& settings);
