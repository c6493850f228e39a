#pragma once

// What is said to a TR7 logger. It takes one request on each connection. Frames carry the logger's serial number.

#include "common/time/time_value.h"
#include "drivers/tr7/tr7_settings.h"
#include "engine/devices/table/scan_record.h"

#include <array>
#include <optional>

enum class TR7Command : char {
    Values = '3',
    Battery = '9',
    Test = '5',
    Information = 'i',
    StartDownload = '@',
    NextBlock = 'A',
    StopRecording = '2',
    StartRecording = '=',
};

/// The serial number has eight hexadecimal digits; a shorter one is filled with zeros. Without data four zeros are
/// sent.
QByteArray MakeTR7Request(const QString& serialNumber, TR7Command command, QByteArrayView data = {}, char option = 0);

/// What a reply consists of so far.
struct TR7Reply {
    enum class State {
        Incomplete,
        Refused, ///< Or not the answer to the command.
        Complete
    };

    State state = State::Incomplete;
    QByteArrayView data = {};

    static TR7Reply Parse(QByteArrayView received, TR7Command command);
};

/// Both of the logger's channels, in a reply or a record. One that is higher than it measures is an overflow.
std::array<DeviceScanValue, 2> DecodeTR7Values(QByteArrayView data);

// These open the logger, and wait for it. Any thread but the measurement thread.

/// The data of the reply; nothing without one, or when the logger refuses.
std::optional<QByteArray> AskTR7(int index, TR7Command command, QByteArrayView data = {}, char option = 0);

struct TR7Information {
    int interval = 0;
    QString serialNumber;
    int mode = 0;
    bool started = false;
    int elapsedSeconds = 0;
    std::vector<TR7ChannelInfo> channels; ///< With the battery.

    /// The logger gives no time for its records, only how long ago the last one was.
    bool CountsFromNow() const { return !started && mode == 1; }
};
std::optional<TR7Information> ReadTR7Information(int index);
/// The data of the reply to `TR7Command::Information`. Nothing when they are too short.
std::optional<TR7Information> ParseTR7Information(QByteArrayView data);

enum class TR7Start {
    Started,
    NoAnswer,
    Refused
};
/// Restarts the recording, which empties the logger's memory.
TR7Start StartTR7Recording(int index, int interval);
/// Whether the open logger answers.
bool ProbeTR7(int index);
