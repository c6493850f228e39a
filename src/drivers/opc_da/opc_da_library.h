/* What a library "OPCDA.so" in the program's folder exports, so that devices can read and write the items of OPC DA
 * servers. This header is plain C.
 *
 * Texts are UTF-8 with a closing zero byte. What a call or a callback is given is valid only until it returns. A result
 * is the server's own: 0 or another positive number for a success, a negative one for a failure. Calls may wait for the
 * server. They come from several threads, but those for one server never overlap. Callbacks may come on any thread, and
 * call nothing here. */
#ifndef ZELK_OPC_DA_LIBRARY_H
#define ZELK_OPC_DA_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ZELK_OPC_VERSION = 1,
    ZELK_OPC_CLASS_ID_SIZE = 16
};

/* Results that the program tells apart. */
enum {
    ZELK_OPC_OK = 0,
    ZELK_OPC_SOME_FAILED = 1,
    ZELK_OPC_OTHER_RATE = 0x4000D
};

/* The state of a server that can be used. */
enum {
    ZELK_OPC_RUNNING = 1
};

enum ZelkOpcList {
    ZELK_OPC_REGISTERED, /* the classes of this computer that have a subkey "OPC" */
    ZELK_OPC_LOCAL,      /* this computer's category of DA 1.0 servers */
    ZELK_OPC_REMOTE      /* another computer's category of DA 2.0 servers, by its enumerator */
};

typedef struct ZelkOpcServerInfo {
    const char* prog_id;
    const char* description;                  /* null: the program shows `prog_id` */
    uint8_t class_id[ZELK_OPC_CLASS_ID_SIZE]; /* as it lies in memory there; all 0: `find_class` knows it */
} ZelkOpcServerInfo;

enum ZelkOpcKind {
    ZELK_OPC_OTHER,   /* a type without a number, or none; asked for: the item's own type */
    ZELK_OPC_INTEGER, /* of any width; an unsigned one that is too large for it comes as `real` */
    ZELK_OPC_BOOLEAN, /* `integer` is not 0 when it is true */
    ZELK_OPC_REAL,
    ZELK_OPC_TEXT
};

typedef struct ZelkOpcValue {
    int32_t kind;
    int64_t integer;
    double real;
    const char* text;
} ZelkOpcValue;

typedef struct ZelkOpcItem {
    const char* id;
    uint32_t client_handle; /* comes back with every value and result */
    int32_t kind;           /* the type to exchange it in: OTHER, REAL or TEXT */
} ZelkOpcItem;

typedef struct ZelkOpcItemState {
    uint32_t client_handle;
    int32_t error; /* 0: none */
    uint16_t quality;
    ZelkOpcValue value;
} ZelkOpcItemState;

typedef struct ZelkOpcItemResult {
    uint32_t client_handle;
    int32_t error;
} ZelkOpcItemResult;

/* Who is told about a group's values. Each call answers one request, with all of its items. */
typedef struct ZelkOpcSink {
    void* context;
    void (*values_read)(void* context, uint32_t transaction, const ZelkOpcItemState* items, int32_t count);
    void (*values_written)(void* context, uint32_t transaction, const ZelkOpcItemResult* items, int32_t count);
} ZelkOpcSink;

typedef struct ZelkOpcServer ZelkOpcServer;
typedef struct ZelkOpcGroup ZelkOpcGroup;

typedef struct ZelkOpcLibrary {
    /* Calls `found` for each server. `computer` is null for this one. */
    int32_t (*list_servers)(int32_t list, const char* computer,
                            void (*found)(void* context, const ZelkOpcServerInfo* server), void* context);
    int32_t (*find_class)(const char* prog_id, uint8_t* class_id);

    /* Null after a failure. */
    ZelkOpcServer* (*create_server)(const uint8_t* class_id, const char* computer, int32_t* result);
    void (*release_server)(ZelkOpcServer* server);
    int32_t (*get_state)(ZelkOpcServer* server, int32_t* state);
    /* Calls `shut_down` when the server asks its clients to leave. No call runs after `release_server`. */
    int32_t (*watch_shutdown)(ZelkOpcServer* server, void (*shut_down)(void* context), void* context);

    /* The address space. A server without one fails `can_browse`. */
    int32_t (*can_browse)(ZelkOpcServer* server);
    /* Down into that branch; null: up. */
    int32_t (*change_position)(ZelkOpcServer* server, const char* branch);
    /* Calls `found` for each branch, or for each leaf with its whole item ID. */
    int32_t (*browse)(ZelkOpcServer* server, int32_t leaves,
                      void (*found)(void* context, const char* name, const char* item_id), void* context);

    /* An active group. Null after a failure. */
    ZelkOpcGroup* (*add_group)(ZelkOpcServer* server, const char* name, int32_t update_milliseconds, int32_t* result);
    /* No callback for the group runs afterwards. */
    void (*remove_group)(ZelkOpcGroup* group);
    /* Gives each item a handle or an error. */
    int32_t (*add_items)(ZelkOpcGroup* group, const ZelkOpcItem* items, int32_t count, uint32_t* handles,
                         int32_t* errors);

    /* From the server's cache; tells `sink` before it returns. */
    int32_t (*read)(ZelkOpcGroup* group, const uint32_t* handles, int32_t count, uint32_t transaction,
                    const ZelkOpcSink* sink);
    int32_t (*write)(ZelkOpcGroup* group, const uint32_t* handles, const ZelkOpcValue* values, int32_t count,
                     uint32_t transaction, const ZelkOpcSink* sink);

    /* Fails when the group cannot exchange values while the program goes on. Otherwise the next two tell `sink` later;
     * `cancel_id` is for `cancel`. */
    int32_t (*advise)(ZelkOpcGroup* group, const ZelkOpcSink* sink);
    int32_t (*begin_read)(ZelkOpcGroup* group, const uint32_t* handles, int32_t count, uint32_t transaction,
                          uint32_t* cancel_id);
    int32_t (*begin_write)(ZelkOpcGroup* group, const uint32_t* handles, const ZelkOpcValue* values, int32_t count,
                           uint32_t transaction, uint32_t* cancel_id);
    int32_t (*cancel)(ZelkOpcGroup* group, uint32_t cancel_id);
} ZelkOpcLibrary;

/* The library's one entry. Null when it does not speak this version. */
const ZelkOpcLibrary* ZelkOpcDa(int32_t version);

#ifdef __cplusplus
}
#endif

#endif
