#pragma once

// Moving an instrument's own configuration between the instrument and a setup file. GUI thread.

#include "common/text.h"
#include "common/time/time_value.h"
#include "engine/devices/table/device_table.h"

enum class TransferResult {
    Failed = 0,
    Done = 1,
    Cancelled = 2
};

/// The windows for what a device rejected.
class SetupReports {
public:
    virtual ~SetupReports() = default;

    virtual void ShowErrors(const QStringList& /*lines*/) {}
    virtual void ShowUnsupportedTags(const QStringList& /*tags*/) {}
};

// The device manager's commands. They ask the driver first, report to the user and write the audit trail.
/// The file that the setup was stored in.
std::optional<QString> ReceiveSetup(int index);
void SendSetup(int index);
/// With an empty name the driver asks for the file.
void EditSetup(int index, const QString& file);
void ShowDeviceCommands(int index);

/// Where `ReceiveSetupText` leaves the setup.
QString ReceivedSetupPath();
/// Sends the request and collects the reply lines up to "EN". An error line of the device is shown, or with
/// `errorText` stored there.
TransferResult ReceiveSetupText(const QByteArray& request, int index, bool withHeader = true,
                                QString* errorText = nullptr);

struct SendSetupOptions {
    std::optional<Text> caption = {};
    bool quiet = false;                  ///< No question about a device in use, and no report.
    bool agreed = false;                 ///< The user has agreed to disturb a running measurement.
    bool refresh = false;                ///< Reads the device information afterwards.
    QByteArrayList acceptedReplies = {}; ///< A reply that begins with one of these is no error.
    QString displayName = {};            ///< Named in the report instead of the path.
    QByteArray skipText = {};            ///< Each of its lines keeps one such line from being sent.
    QByteArray query = {};               ///< Sent after every line, instead of the family's own query.
};

/// Sends the file line by line. `Done` also when the device rejected lines; `Cancelled` also for the setup of another
/// device type.
TransferResult SendSetupFileToDevice(const QString& path, int index, const SendSetupOptions& options = {});

enum class ExternalEditState {
    None = 0,
    ConvertedFile = 1, ///< The tool file holds the data of the setup file, without the header.
    FileInPlace = 2,
};

/// What a driver notes before it starts a maker's setup program.
struct ExternalEdit {
    ExternalEditState externalState = ExternalEditState::None;
    DeviceType externalDeviceType = NoDeviceType;
    QString setupFile;
    QString toolFile;
    TimeValue toolFileTime = 0;
};

ExternalEdit& TheExternalEdit();
/// Starts the maker's program with the edit's tool file. False, and nothing is noted, when there is no such program.
bool StartExternalEdit(const QString& program, ExternalEdit edit);
/// The program has ended: takes over what it changed.
void OnExternalEditDone();

/// The camera whose zone window has been opened from its settings, until that closes; `NoDevice` for none.
int& TheEditedCamera();
