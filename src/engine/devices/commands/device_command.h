#pragma once

// The vocabulary of the driver interface. Beside a command stand the fields of `DeviceCommandBlock` that it uses.

#include <cstdint>

enum class DeviceCommand : std::uint32_t {
    DEV_CMD_NONE = 0,

    // Recorded data, served by `RecordedDataCommands`.
    DEV_CMD_FILE_OPEN = 17,
    DEV_CMD_FILE_CLOSE = 18,
    DEV_CMD_FILE_READ = 19,
    DEV_CMD_FILE_GET_VALUE = 20,
    DEV_CMD_FILE_READ_NEXT = 21,
    DEV_CMD_FILE_REWIND = 22,
    DEV_CMD_FILE_SEEK_TIME = 23,
    DEV_CMD_FILE_READ_PREVIOUS = 24,
    DEV_CMD_FILE_REREAD = 25,
    DEV_CMD_FILE_SELECT_AUTOFILE = 26,
    DEV_CMD_FILE_PUT_VALUE = 27,
    DEV_CMD_FILE_WRITE = 28,
    DEV_CMD_FILE_CREATE = 29,
    DEV_CMD_FILE_CLOSE_WRITE = 30,

    DEV_CMD_GET_DATA = 35,            ///< One step of a poll; the scans go to the device record.
    DEV_CMD_INIT_DRIVER = 48,         ///< The driver claims its device types.
    DEV_CMD_GET_DEVICE_INFO = 51,     ///< Fills `channelInfo`. `quiet` in; the identification in `text` out.
    DEV_CMD_SETUP_EXPORT = 53,        ///< `fileName`, `quiet`.
    DEV_CMD_SETUP_RESTORE = 54,       ///< `fileName`.
    DEV_CMD_SETUP_EDIT = 55,          ///< `fileName`, `deviceType`; `parameter` is a `DeviceDialogMode`.
    DEV_CMD_PREPARE_MEASUREMENT = 65, ///< `setClock`; the low two bits of the start options in `value`.
    DEV_CMD_END_MEASUREMENT = 74,
    DEV_CMD_GET_CHANNEL_NAMES = 76,
    DEV_CMD_TEST_DEVICE = 77,
    DEV_CMD_LOGIN = 78,
    DEV_CMD_SET_DEFAULTS = 79, ///< `parameter` is 1 for a device that is made as a copy.
    DEV_CMD_FREE_DEVICE_DATA = 80,
    DEV_CMD_DOWNLOAD = 81,          ///< The range in `text` in, the project's path out.
    DEV_CMD_SETTINGS_DIALOG = 82,   ///< `parameter` is a `DeviceDialogMode`; `logChanges`; change notes in `texts` out.
    DEV_CMD_SET_RECORDING = 83,     ///< `parameter` 1 starts and 0 stops the instrument's own recording.
    DEV_CMD_SET_BATCH_TEXT = 84,    ///< `texts`: batch name, lot number, three comments.
    DEV_CMD_SEND_USER_COMMAND = 85, ///< Shows the driver's commands dialog.
    DEV_CMD_SEND_PROJECT_TEXT = 86, ///< `text`.
    DEV_CMD_WRITE_LOCAL_CONFIG = 88, ///< `bytes` out: the whole section, its "#LOCAL:" line included.
    DEV_CMD_GET_DI_NAMES = 89,
    DEV_CMD_READ_DIGITAL_INPUTS = 90, ///< `parameter` 1: read now; 0: the driver may set `inputReadRequested`.
    DEV_CMD_GET_DO_NAMES = 91,
    DEV_CMD_SET_DIGITAL_OUTPUTS = 92, ///< `outputs`.
    DEV_CMD_READ_LOCAL_CONFIG = 93,   ///< `bytes` in: the section after its "#LOCAL:" line.
    DEV_CMD_WRITE_OUTPUTS = 94,       ///< One step of writing the queued output jobs. `wasAway`.
    DEV_CMD_GET_AO_NAMES = 95,
    DEV_CMD_WRITE_OUTPUT_VALUE = 96, ///< Takes over the device's pending analog outputs.
    DEV_CMD_OPEN = 97,
    DEV_CMD_CLOSE = 98,
    DEV_CMD_IR_UPDATE_CONFIG = 99,
    DEV_CMD_IR_CONNECT = 100,
    DEV_CMD_IR_GET_FRAME = 101,
    DEV_CMD_IR_DISCONNECT = 102,
    DEV_CMD_KEEP_ALIVE = 103,
    DEV_CMD_SET_DEVICE_PARAMETERS = 104, ///< `deviceUpdates`.
    DEV_CMD_SET_CLOCK = 105,             ///< `parameter` 1 in; the driver clears it when it did not set the clock.
    DEV_CMD_ALARM_ACK = 112,             ///< `parameter`: the channel's input; `secondParameter`: the alarm level.
    DEV_CMD_IR_START_RECORDING = 113,    ///< `fileName`, the scan interval in `value`; `recorder` out.
    DEV_CMD_IR_RECORD_FRAME = 114,       ///< `recorder`, `time`.
    DEV_CMD_IR_RECORD_SYNC = 115,        ///< `recorder`.
    DEV_CMD_IR_STOP_RECORDING = 116,     ///< `recorder`.
    DEV_CMD_GET_CHANNEL_RANGE = 117,     ///< `channelRange`.
    DEV_CMD_IMAGE_READY = 118,           ///< `parameter`: the device that has the new frame.
    DEV_CMD_GAP_PREPARE = 119,
    DEV_CMD_IR_SET_PARAMETERS = 120,
    DEV_CMD_IR_CHECK_SETTINGS = 121, ///< `text`; `DEV_STATUS_EXCEPTION` when the settings differ.
    DEV_CMD_IR_SAVE_IMAGE = 122,     ///< `fileName`, `recorder`.
    DEV_CMD_WRITE_SET_POINT = 123,   ///< `parameter`: the set point; `value`.
    DEV_CMD_COPY_SETTINGS = 124,     ///< `parameter`: the target device; `deviceCopies`.
    DEV_CMD_IR_SET_PROPERTY = 125,
    DEV_CMD_IR_RECONNECT = 126,
    DEV_CMD_SETUP_ITEMS = 127, ///< Fills `setupItems`. `parameter` 1: from the locked setup file.
    DEV_CMD_RECONNECT = 128,   ///< A driver that handles it leaves an `OpenResult` in `status`.
    DEV_CMD_DEVICE_CONFIGURATION = 129,
    DEV_CMD_SET_MARKER = 131,   ///< `text`.
    DEV_CMD_USER_COMMAND = 132, ///< `text`, `parameter`.
    DEV_CMD_SCALING = 133,
    DEV_CMD_QORN_TRANSFER = 134,         ///< `fileName`.
    DEV_CMD_FILL_GAP = 135,              ///< `rangeStart`, `rangeEnd`; `parameter` 0: the driver may wait.
    DEV_CMD_SCRIPT_SEND_STRING = 136,    ///< `bytes`.
    DEV_CMD_SCRIPT_RECEIVE_STRING = 137, ///< `parameter`: the longest reply; `bytes` out.
    DEV_CMD_RECONNECTED = 138,

    DEV_CMD_COPY_DEVICE = 0x10000, ///< `deviceCopies` out.
    DEV_CMD_SHUTDOWN = 0x10001,
    DEV_CMD_QUERY = 0x10002,             ///< `text` in and out.
    DEV_CMD_SEND_STRING = 0x10003,       ///< `bytes`.
    DEV_CMD_RECEIVE_STRING = 0x10004,    ///< `parameter`: the longest reply; `bytes` out.
    DEV_CMD_MEMORY_IMPORT = 0x10005,     ///< Out: `parameter` 1 when it can, `secondParameter` 1 when in use.
    DEV_CMD_RETRIES_EXHAUSTED = 0x10006, ///< The measurement gave up reopening the device.
    DEV_CMD_OPEN_BACKUP_FILE = 0x10007,  ///< `fileName`.
};
using enum DeviceCommand;

enum class DeviceStatus : std::uint8_t {
    DEV_STATUS_PENDING = 2,   ///< The poll is over and brought no new data.
    DEV_STATUS_DONE = 3,      ///< Data delivered.
    DEV_STATUS_UNCHANGED = 6, ///< A device parameter had the wanted value already.
    DEV_STATUS_CONTINUE = 8,  ///< Accepted, or not handled. The preset of every command.
    DEV_STATUS_ERROR = 9,
    DEV_STATUS_OTHER_DEVICE_TYPE = 12, ///< Said of a setup file.
    DEV_STATUS_EXCEPTION = 16,         ///< The driver threw, or a file or transfer failed.
    DEV_STATUS_NO_FILE = 19,
    DEV_STATUS_CANCELLED = 20,
    DEV_STATUS_BUSY = 21,           ///< Call again.
    DEV_STATUS_CONFIG_PROBLEM = 22, ///< Asking again will not help.
    DEV_STATUS_REFUSED = 23,        ///< Login or test refused, or the server cannot be reached.
    DEV_STATUS_STOP = 24,           ///< No further device parameters are to be sent.
    DEV_STATUS_REPEAT_LOGIN = 25,
    DEV_STATUS_CONFIG_DIFFERS = 26, ///< The instrument is not equipped as configured.
    DEV_STATUS_NOT_AVAILABLE = 27,  ///< Not for now: connecting, suspended, or an output is still being written.
};
using enum DeviceStatus;

/// How much a settings or setup dialog lets the user change.
enum class DeviceDialogMode : std::int32_t {
    Full = 0,
    ViewOnly = 1,
    ValuesOnly = 2
};
