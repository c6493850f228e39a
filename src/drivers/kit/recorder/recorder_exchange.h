#pragma once

// The text protocol of the recorders. A command is a line. The answer is "E0" (accepted), "E1" or "E2" with an error
// (refused), lines between "EA" and "EN", or a binary block (recorder_block.h).

#include "common/flags.h"
#include "drivers/kit/driver_call.h"
#include "engine/devices/connection/device_io.h"

struct RecorderReply {
    enum class Kind {
        None, ///< Silence, a list that broke off, or bytes that are no text.
        Accepted,
        Refused,
        List,
        Other, ///< A line of no known form, such as the echo of a query.
    };

    Kind kind = Kind::None;
    /// Without their line ends: those between "EA" and "EN", or else the one line.
    QByteArrayList lines = {};

    bool IsAccepted() const { return kind == Kind::Accepted; }
    bool IsRefused() const { return kind == Kind::Refused; }
    bool IsList() const { return kind == Kind::List; }
    QByteArray FirstLine() const { return lines.value(0); }
    bool Begins(QByteArrayView start) const { return FirstLine().startsWith(start); }
    /// The first line of a list; nothing for any other answer.
    std::optional<QByteArray> Data() const;
};

/// A text of the user's, made fit to be part of a command: control characters, ";" and `separators` become blanks.
QByteArray CleanCommandText(const QString& text, QByteArrayView separators = {});
/// The same for an instrument with another code than the program's code page.
QByteArray CleanCommandBytes(QByteArray bytes, QByteArrayView separators = {});

// These wait for the open device: not on the measurement thread.

RecorderReply ReadRecorderReply(int index);
/// Sends the command, to which it adds CR LF unless it has a line end, and reads the answer. On the bus a setting that
/// is not answered counts as accepted, since the recorders need not do so.
RecorderReply AskRecorder(int index, QByteArray command, TextSecrecy secrecy = TextSecrecy::Plain);

struct RecorderLogin {
    QString user;
    QString password;
    QString userId = {};
    double passwordTimeout = 5; ///< The least seconds for the answer to the password.
    TextSecrecy userSecrecy = TextSecrecy::Plain;
};

/// Sends the user name, then the user id on "E1 405" and the password on "E1 401". Returns the last answer.
RecorderReply AnswerLoginPrompts(int index, const RecorderLogin& login);
/// The answer to `DEV_CMD_LOGIN` of a recorder that greets with "E1 400" or "E1 402": `DEV_STATUS_REFUSED`, with its
/// last line as the device error, unless it accepts. Off the network there is no login.
DeviceStatus LogInToRecorder(const DriverCall& call, const RecorderLogin& login);

enum class RecorderState : unsigned {
    Recording = 0x2,
    Computing = 0x4,
    Finishing = 0x10,
};

/// Nothing when the recorder does not tell.
std::optional<Flags<RecorderState>> ReadRecorderState(int index);

enum class RecorderUserLevel {
    Unknown = 0,
    Administrator = 1,
    User = 2
};

/// By the third character of the user line.
RecorderUserLevel UserLevelOf(const RecorderReply& reply);
/// The answer to `DEV_CMD_TEST_DEVICE`: checks the link, opens the device and has `probe` talk to it.
DeviceStatus TestOpenedDevice(const DriverCall& call, const std::function<bool()>& probe);
/// The same with "IS 0" as the probe. With `level`, "FU 0" follows and tells it.
DeviceStatus TestRecorder(const DriverCall& call, RecorderUserLevel* level = nullptr);
