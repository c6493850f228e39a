#pragma once

#include <QByteArray>
#include <QUuid>

#include <cstdint>

// What instances of the program tell each other. The numbers travel on the wire.

/// Connections are numbered: the configured servers come first, then the link to the service on this computer.
inline constexpr int RemoteServerCount = 25;
inline constexpr int LocalServiceConnection = RemoteServerCount;
inline constexpr int NoConnection = -1;

/// The remote client that asked for some work. It stays safe to use after the client has gone.
enum class RemoteRequester : std::uint64_t {
    None = 0,
};

/// From a client to a server.
enum class ZServMessage : int {
    ZSERV_MSG_CONFIG_CHANGED = 115,
    ZSERV_MSG_NEW_PROJECT = 119,
    ZSERV_MSG_START_PROJECT = 120,
    ZSERV_MSG_STOP_PROJECT = 121,
    ZSERV_MSG_UPDATE_PROJECT = 122,
    ZSERV_MSG_CLOSE_PROJECT = 129,
    ZSERV_MSG_DEVICE_CONFIG_CHANGED = 132,
    ZSERV_MSG_SUSPEND_DEVICE = 133,
    ZSERV_MSG_QUERY_DEVICE_INFO = 134,
    ZSERV_MSG_RESUME_DEVICE = 135,
    ZSERV_MSG_LOCK_DEVICE = 136,
    ZSERV_MSG_PAUSE_PROJECT = 137,
    ZSERV_MSG_START_PROJECT_LIST = 138,
    ZSERV_MSG_CLOSE_IDLE_PROJECTS = 139,
    ZSERV_MSG_SET_PROJECT_PATH = 140,
    ZSERV_MSG_UPDATE_DATA_FILE_INFO = 141,
    ZSERV_MSG_DELETE_DATA = 142,
    ZSERV_MSG_SELECT_PRINTER = 143,
    ZSERV_MSG_FILL_GAPS = 144,
    ZSERV_MSG_PROGRAM_SETTINGS = 145,
    ZSERV_MSG_RELOAD_USERS = 146,
    ZSERV_MSG_WINDOW_LAYOUTS = 148,
    ZSERV_MSG_ACKNOWLEDGE_HISTORY_ALARM = 154,
    ZSERV_MSG_CHANGE_ALARM_COMMENT = 155,
    ZSERV_MSG_UPDATE_DEVICES = 157,
    ZSERV_MSG_SET_MANUAL_SAVING = 158,
    ZSERV_MSG_REMOVE_REFERENCE_DATA = 160,
    ZSERV_MSG_DOWNLOAD_DEVICE_FILES = 161,
};

/// From a server to its clients.
enum class ZClientMessage : int {
    ZCLIENT_MSG_CONFIG_CHANGED = 1,
    ZCLIENT_MSG_FILE_CHANGED = 3,
    ZCLIENT_MSG_START_TIME = 4,
    ZCLIENT_MSG_RESET_HISTORY = 5,
    ZCLIENT_MSG_OPEN_PROJECT = 9,
    ZCLIENT_MSG_CLOSE_PROJECT = 10,
    ZCLIENT_MSG_DA_MESSAGE = 14,
    ZCLIENT_MSG_START_RESULT = 21,
    ZCLIENT_MSG_STOP_RESULT = 22,
    ZCLIENT_MSG_CONFIG_RESULT = 23,
    ZCLIENT_MSG_EVENT_LOG = 25,
    ZCLIENT_MSG_MEASUREMENT_STOPPED = 26,
    ZCLIENT_MSG_SET_DOCUMENT_FLAG = 27,
    ZCLIENT_MSG_FILE_RESULT = 28, ///< also: the project has joined the running ones
    ZCLIENT_MSG_DEVICE_RESULT = 29,
    ZCLIENT_MSG_CHANNEL_TEXTS = 30,
    ZCLIENT_MSG_SESSION_RESULT = 31,
    ZCLIENT_MSG_DOWNLOAD_RESULT = 33,
    ZCLIENT_MSG_LOAD_RESULT = 34,
    ZCLIENT_MSG_ALARM_LEVEL = 35,
    ZCLIENT_MSG_SERVICE_CHANGED = 132,
};

using enum ZServMessage;
using enum ZClientMessage;

/// What goes with a message in either direction.
struct RemotePayload {
    QUuid projectGuid = {}; ///< as the server knows the project
    int value = 0;
    int extra = 0;
    QByteArray text = {}; ///< in the code page; the transport adds the closing zero byte
};
