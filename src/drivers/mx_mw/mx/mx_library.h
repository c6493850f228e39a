/* What two libraries in the program's folder offer, through which it talks to MX100 units: "daqmx.so" measures with a
 * unit and sets it up, "daqmxinitcomm.so" finds units in the network and gives them addresses. This header is plain C.
 *
 * Functions with a result give 0 for success. Those of one unit are never called by two threads at once. They may wait,
 * but no longer than the unit's time-out. Texts are in the Windows code page and end with a zero. */
#ifndef ZELK_MX_LIBRARY_H
#define ZELK_MX_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ZELK_MX_INTERFACE = 1, /* the version of this header */
    ZELK_MX_SLOTS = 6,
    ZELK_MX_CHANNELS = 60, /* channel n is entry n - 1 of every table */
    ZELK_MX_FIFOS = 3,
    ZELK_MX_ALARMS = 2,
    ZELK_MX_TEXT = 64
};

/* Results that mean more than a failure. */
enum {
    ZELK_MX_CONNECTION_LOST = 1,
    ZELK_MX_NOT_CONNECTED = 2,
    ZELK_MX_IN_USE = 6 /* of open: another program has the unit */
};

typedef struct ZelkMxUnit ZelkMxUnit;

typedef struct ZelkMxModule {
    uint32_t code; /* 0xFF00: the slot belongs to the module before it */
    int32_t channels;
    int32_t fifo;     /* 0 to 2 */
    int32_t interval; /* milliseconds; 0 for a module that does not measure */
} ZelkMxModule;

typedef struct ZelkMxAlarm {
    int32_t type; /* 0: none, 1: high, 2: low */
    int32_t on;
    int32_t off;
} ZelkMxAlarm;

typedef struct ZelkMxChannel {
    int32_t exists;
    int32_t valid; /* 0: skipped */
    int32_t attribute;
    int32_t kind;
    int32_t range;
    int32_t decimals;
    int32_t scaled;
    int32_t burnout;
    int32_t filter;
    int32_t reference;
    int32_t externalJunction;
    int32_t junctionVoltage;
    int32_t spanLow;
    int32_t spanHigh;
    int32_t scaleLow;
    int32_t scaleHigh;
    int32_t deEnergize;
    int32_t hold;
    ZelkMxAlarm alarms[ZELK_MX_ALARMS];
    uint8_t relayOf[ZELK_MX_ALARMS][ZELK_MX_CHANNELS]; /* of a relay: the alarms that switch it */
    char unit[ZELK_MX_TEXT];
    char comment[ZELK_MX_TEXT];
    char tag[ZELK_MX_TEXT];
} ZelkMxChannel;

/* What an analog output does when the unit starts or has a fault. */
typedef struct ZelkMxOutput {
    int32_t powerOnChoice;
    int32_t errorChoice;
    int32_t preset;
} ZelkMxOutput;

typedef struct ZelkMxConfig {
    uint32_t options; /* bit 0: dual save */
    uint32_t style;   /* the firmware in the upper half */
    char serial[ZELK_MX_TEXT];
    int32_t temperatureUnit; /* 0: Celsius */
    int32_t cardWriteMode;   /* 0: once, 1: cyclic */
    int32_t cardTimeout;     /* seconds */
    ZelkMxModule modules[ZELK_MX_SLOTS];
    ZelkMxChannel channels[ZELK_MX_CHANNELS];
    ZelkMxOutput outputs[ZELK_MX_CHANNELS]; /* set by setOutputs, not by setConfig */
} ZelkMxConfig;

typedef struct ZelkMxStatus {
    int32_t unit; /* 3 and 4: it measures */
    int32_t fifos;
    int32_t intervals[ZELK_MX_FIFOS]; /* milliseconds */
    int64_t time;                     /* seconds since 1970 UTC */
    int32_t card;                     /* bit 0: present, bit 1: usable */
    int32_t cardSize;                 /* KiB */
    int32_t cardFree;
} ZelkMxStatus;

typedef struct ZelkMxTime {
    int64_t number; /* of the scan */
    int64_t seconds;
    int32_t milliseconds;
    int32_t isLast;
} ZelkMxTime;

typedef struct ZelkMxValue {
    int64_t number; /* of the scan */
    int32_t channel;
    int32_t status; /* 1: valid, 0x7FFF: above the range, 0x8001: below it, 0x8002: none */
    int32_t raw;    /* the 16 bits that were measured */
    double value;
    int32_t alarms[ZELK_MX_ALARMS]; /* the types that are on */
    int32_t isLast;
} ZelkMxValue;

typedef struct ZelkMxDigitalOutputs {
    uint8_t isSet[ZELK_MX_CHANNELS]; /* the program drives it */
    uint8_t isOn[ZELK_MX_CHANNELS];
} ZelkMxDigitalOutputs;

typedef struct ZelkMxAnalogOutputs {
    uint8_t isSet[ZELK_MX_CHANNELS];
    int32_t values[ZELK_MX_CHANNELS]; /* see toOutputValue */
} ZelkMxAnalogOutputs;

typedef struct ZelkMxFunctions {
    int32_t interfaceVersion; /* ZELK_MX_INTERFACE */
    int32_t version;
    int32_t revision;

    ZelkMxUnit* (*create)(void);
    void (*destroy)(ZelkMxUnit*);
    int32_t (*open)(ZelkMxUnit*, const char* address, uint32_t port);
    int32_t (*close)(ZelkMxUnit*);
    int32_t (*setTimeout)(ZelkMxUnit*, int32_t seconds);

    int32_t (*getStatus)(ZelkMxUnit*, ZelkMxStatus*);
    int32_t (*getConfig)(ZelkMxUnit*, ZelkMxConfig*);
    int32_t (*setConfig)(ZelkMxUnit*, const ZelkMxConfig*);
    int32_t (*setOutputs)(ZelkMxUnit*, const ZelkMxOutput outputs[ZELK_MX_CHANNELS]);
    int32_t (*setBackup)(ZelkMxUnit*, int32_t on);
    int32_t (*setClock)(ZelkMxUnit*); /* to the computer's */
    int32_t (*formatCard)(ZelkMxUnit*);
    int32_t (*initSystem)(ZelkMxUnit*, int32_t step); /* 2, then 1 */

    /* Each FIFO numbers its scans. */
    int32_t (*setAutoFifo)(ZelkMxUnit*, int32_t on);
    int32_t (*startFifo)(ZelkMxUnit*);
    int32_t (*stopFifo)(ZelkMxUnit*);
    int32_t (*getFifoRange)(ZelkMxUnit*, int32_t fifo, int64_t* first, int64_t* last); /* last below 0: still empty */
    /* Then all times are taken, and then all values, scan by scan. */
    int32_t (*requestScans)(ZelkMxUnit*, int32_t fifo, int64_t from, int64_t to);
    int32_t (*takeTime)(ZelkMxUnit*, ZelkMxTime*);
    int32_t (*takeValue)(ZelkMxUnit*, ZelkMxValue*);

    int32_t (*getDigitalOutputs)(ZelkMxUnit*, ZelkMxDigitalOutputs*);
    int32_t (*setDigitalOutputs)(ZelkMxUnit*, const ZelkMxDigitalOutputs*);
    int32_t (*getAnalogOutputs)(ZelkMxUnit*, ZelkMxAnalogOutputs*);
    int32_t (*setAnalogOutputs)(ZelkMxUnit*, const ZelkMxAnalogOutputs*);
    int32_t (*toOutputValue)(double value, int32_t range);

    int32_t (*sendLine)(ZelkMxUnit*, const char* line); /* which has its line end */
    int32_t (*receiveLine)(ZelkMxUnit*, char* line, int32_t size);
} ZelkMxFunctions;

/* The entry of "daqmx.so". */
const ZelkMxFunctions* ZelkMxGetFunctions(void);

/* Addresses have their first number in the most significant byte. */
typedef struct ZelkMxFoundUnit {
    char serial[ZELK_MX_TEXT];
    uint32_t address;
    uint32_t netMask;
    uint32_t gateway;
    uint32_t port;
} ZelkMxFoundUnit;

typedef struct ZelkMxSearchFunctions {
    int32_t interfaceVersion; /* ZELK_MX_INTERFACE */

    int32_t (*open)(uint32_t port);
    int32_t (*query)(void); /* asks all units to answer */
    int32_t (*takeAnswer)(ZelkMxFoundUnit*);
    /* Gives the unit that answered the address, mask, gateway and port of `wanted`. */
    int32_t (*setNetwork)(const ZelkMxFoundUnit* answer, const ZelkMxFoundUnit* wanted);
    void (*close)(void);
} ZelkMxSearchFunctions;

/* The entry of "daqmxinitcomm.so". */
const ZelkMxSearchFunctions* ZelkMxGetSearchFunctions(void);

#ifdef __cplusplus
}
#endif

#endif
