/* What the plug-in library ("custom/custom.so" in the program's folder) may export. Every entry is optional.
 * This header is plain C.
 *
 * An entry gets `texts` (UTF-8, or addresses where that is said), `values` and a word for requests. Both arrays have at
 * least ten places; those not named are 0. The program owns what they point to. To give a text back, replace the
 * pointer by one to static storage: the program copies it when the call has returned. Unless said otherwise, a result
 * of 0 means "not handled", and nothing that the entry has left is looked at.
 *
 * Entries run on the thread of their event, and the program takes no lock for them. Those of the measurement thread
 * must return quickly.
 *
 * Words used below:
 *   path      the project file; empty without a project
 *   guid      the address of the 16 bytes of the project's GUID, its first three fields little-endian
 *   mode      the project's custom mode
 *   channels  its number of channels
 *   unit      two values: 1 when the project belongs to a batch unit, and that unit's index
 *   origin    0 for a local project, 5 for a server's, 6 for a batch file
 *   restore   the batch file that waits in the alternative folder, or NULL
 *   printers  "0,0,0,0,0\n": projects have no printers of their own
 *   device    three values: type, specifier and index in the device table
 *   time      a double: local seconds since 1970, plus five hours
 *   [R]       the requests are carried out after a result other than 0
 *   [J]       the word is the project's job word: bits set in it become jobs, whatever the result
 *   [J0]      the same, but the word starts at 0, so that none of the project's jobs can be taken from it
 */
#ifndef ZELK_CUSTOM_LIBRARY_H
#define ZELK_CUSTOM_LIBRARY_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Any other bit becomes a job of the call's project. */
enum ZelkRequest {
    ZELK_SAVE_PROJECT = 0x80,
    ZELK_CALL_TEMPLATE = 0x8000, /* later, on the thread of the windows, with values[0] */
    ZELK_NEW_PROJECT = 0x20000,
    ZELK_START_PROJECT = 0x80000,  /* the open one named by texts[0], with the start flags values[0] */
    ZELK_CLOSE_PROGRAM = 0x100000, /* without the question */
    ZELK_DISCARD_SCAN = 0x400000   /* DLLGetData: in every running project that uses the device */
};

enum ZelkNewProjectFlag {
    /* NewProject */
    ZELK_TEMPLATE_CHOICE = 0x200,
    ZELK_TEMPLATE_BATCH_FILE = 0x400, /* named by texts[0] */
    ZELK_TEMPLATE_NO_EMPTY_PROJECT = 0x800,
    ZELK_TEMPLATE_PROJECT_FILE = 0x4000, /* named by texts[0] */
    /* NewProjectCreated */
    ZELK_ASK_FOR_NAME = 0x10000, /* DefineProjectName follows */
    ZELK_KEEP_PROJECT = 0x40000  /* no configuration window */
};

enum {
    ZELK_BUFFER_SIZE = 261, /* of a "buffer" among the texts */
    ZELK_LIST_SIZE = 256,
    ZELK_BATCH_FIELDS = 50,
    ZELK_LIST_OF_FILES = 0x10 /* MakeBatchFile */
};

/* Texts in and out. Replace a pointer, or append one and count it. */
typedef struct ZelkList {
    int32_t count;
    const char* items[ZELK_LIST_SIZE];
} ZelkList;

#pragma pack(push, 1)
typedef struct ZelkScanHeader {
    uint8_t flags; /* 1: the first scan of a measurement, 2: the first after a pause */
    double time;
} ZelkScanHeader;

typedef struct ZelkValue {
    uint8_t status; /* the low four bits are 0 for a valid value */
    float value;
} ZelkValue;
#pragma pack(pop)

typedef struct ZelkHardwareInfo {
    int32_t width, height, bytesPerValue, valueEncoding;
    float lowerLimit, upperLimit, calibrationStep, calibrationBase, tableFactor, tableOffset;
} ZelkHardwareInfo;

#ifndef ZELK_TYPES_ONLY /* the program itself has other uses for these names */

#define ZELK_ARGUMENTS const char **texts, intptr_t *values, uint32_t *requests
typedef int32_t ZelkEntry(ZELK_ARGUMENTS);

/* The program. On the thread of the windows. */

/* The QApplication, the main QWidget and the folder of the executable. */
void Startup(void* application, void* mainWindow, const char* programFolder);
void Cleanup(void);
ZelkEntry DLLStartupInfo; /* texts: working folder */
ZelkEntry ZELKLogin;      /* [R] after the login at the start. texts: user name, user ID */
ZelkEntry Template;       /* [R] texts: project folder, template folder; values: the number asked with */
ZelkEntry IndicatorText;  /* texts: buffer for the status bar */
ZelkEntry CTStart;        /* [R] the toolbar's "Start", for the active project */
int32_t CTStartEnable(ZELK_ARGUMENTS, int32_t* enable);    /* [R] */
int32_t AppendExtrasMenu(ZELK_ARGUMENTS, ZelkList* items); /* texts: buffer to work in. Ten items at most. */
/* [J0] texts: path, guid, batch text; values: mode, unit, the unit's number or 3, channels, origin */
int32_t ExtrasMenuItem(ZELK_ARGUMENTS, int32_t item);
/* [R] texts: path, guid; values: mode, unit, origin, item. Out: values[0] enables it. */
ZelkEntry DLLExtrasEnableMenuItem;

/* Projects. */

/* texts: session name, input mask, batch database, project folder, template folder; values: batch unit or -1.
 * Out: the template flags in `requests`. 0 vetoes. */
ZelkEntry NewProject;
/* [R] texts: path, session name, input mask, project folder, guid, restore; values: mode, unit, channels. 0 vetoes. */
ZelkEntry NewProjectCreated;
/* [R] texts: path, input mask, project folder; values: mode, unit. Out: texts[0] is the new path; an open project of
 * that path is closed. */
int32_t DefineProjectName(ZELK_ARGUMENTS, int32_t reserved);
/* texts: path, restore, guid, printers; values: mode, channels. The requests are carried out whatever the result. */
ZelkEntry ProjectLoaded;
/* [J] texts: path; values: mode, channels, 1 for a new project, batch number. 0 vetoes. */
ZelkEntry CheckProjectConfiguration;
ZelkEntry ProjectConfigurationChanged; /* [J] texts: path; values: mode, 1 for a new project, channels */
/* texts: path; values: mode, button 0 or 1. Out: texts[0] is its caption. Needs bit 1 of Tron's SetProjectOptions. */
int32_t PC_AddCustomButtons(ZELK_ARGUMENTS, int32_t* reserved);
/* [J] texts: path, int32_t[channels] with 1 for a marked one, restore; values: mode, button, origin, batch number,
 * channels */
ZelkEntry PC_CustomFunction;
ZelkEntry PC_ChannelAdded; /* [J] texts: path; values: mode, number of the first, count */
/* [J] texts: path, guid, printers, batch text; values: mode, 1 when there are recorded data, channels. 0 vetoes. */
ZelkEntry PrepareMeasurement;
/* [J] texts: path, data file, guid, double* scan interval; values: mode, channels, unit, whole seconds of the interval,
 * 1 for a reference run, 1 for a test run */
ZelkEntry ProjectStarted;
ZelkEntry ProjectStopped;   /* [R] texts: path, data file, guid; values: mode, channels */
ZelkEntry OnlineRecordName; /* texts: path, guid, buffer with the data file's name part; values: mode */
/* texts: path, new file, old file, guid; values: mode. Not 0: the name is built again. Measurement thread. */
ZelkEntry AutoFileCreated;
ZelkEntry DAFCreated; /* [J] texts: path, guid; values: mode */
ZelkEntry AddEvent;   /* texts: path, text, user name, user ID; values: mode, whole seconds of the time */

/* Batches. */

/* texts: path; values: mode. With ZELK_LIST_OF_FILES in `requests` the files are packed too; other bits become jobs. */
int32_t MakeBatchFile(ZELK_ARGUMENTS, ZelkList* files);
/* [J] texts: path, session name, batch database, batch folder; values: mode, 1 when it belongs to a unit */
int32_t InitBatchDirectory(ZELK_ARGUMENTS, const char** batchName, const char** batchFile, ZelkList* captions,
                           ZelkList* inputs);
/* [J] texts: path, batch database; values: mode */
int32_t ModifyBatchFileInfo(ZELK_ARGUMENTS, const char** batchText, const char** batchName, const char** batchFile,
                            const char** directory, const char** lotNumber, const char** unit, double* startTime,
                            double* endTime, int32_t* signatures, int32_t* mustBeSigned, ZelkList* names,
                            ZelkList* inputs);
/* [J] texts: path; values: mode, batch number (also out). The two names are only told. Of each of the
 * ZELK_BATCH_FIELDS flags, bit 0 means used and bit 1 must be filled. */
int32_t ModifyBatchInfo(ZELK_ARGUMENTS, const char** unitName, const char** batchName, ZelkList* captions,
                        ZelkList* inputs, int32_t* flags);
ZelkEntry BatchConfigSetA; /* [J0] texts: path, batch text; values: mode, unit, batch number, channels */
ZelkEntry ConfigBatch;     /* [J] texts: path; values: mode, two numbers of the batch manager */
/* texts: the selected entry; values: 1 for a batch. The items go to the end of the database's menu. */
int32_t BDVAppendBatchMenu(ZELK_ARGUMENTS, ZelkList* items, int32_t position);
ZelkEntry BDVMenuItem; /* texts: path, two texts of the selected entry; values: item */
/* texts: path, guid; values: mode. [R] when `moreRequests` or `requests` has ZELK_SAVE_PROJECT. */
int32_t DLLNewAutoBatch(ZELK_ARGUMENTS, int32_t* first, int32_t* second, int32_t* third, uint32_t* moreRequests);
ZelkEntry DLLOpenBatchDatabase; /* texts: its file */
ZelkEntry DLLSessionStatus;     /* texts: n status texts, session file, batch database; values: n */
ZelkEntry DLLSetAFDBDirectory;  /* texts: the directory in the database's tree (also out) */

/* The scan. Measurement thread. */

ZelkEntry DLLAllowScan; /* [R] texts: path, guid. Out: values[0] = 0 skips the scan. */
/* [R] texts: the device's records, each a time and a ZelkValue for every channel; values: index, type, specifier,
 * channels in a record, its bytes, records, bytes of alarm words for each, bytes in all */
ZelkEntry DLLDeviceInputData;
/* [R] values: index, type, specifier, channels, analog outputs, 1 while in use. Out: values[0] lines in texts[0], each
 * "device,output,integer,value". */
ZelkEntry DLLDeviceOutputData;
ZelkEntry DLLGetDataTime; /* [R] texts: path, guid; values: mode. Out: texts[0] points to the scan's time. */
/* [R] texts: path, guid, double* raw value (also out, NaN for an error); values: mode, channels, channel number.
 * Also on whichever thread reads recorded scans back. */
ZelkEntry DLLModifyChannelRawData;
/* [J] texts: path, guid, time*; values: mode, channels. The channels' values (also out, NaN for an error) go to the
 * online windows. */
int32_t ScanComplete(const char** texts, intptr_t* values, const ZelkScanHeader* header, ZelkValue* channels,
                     uint32_t* requests);
/* For each level that is on or in alarm. texts: path, guid; values: mode, channel number, level from 0, alarm type,
 * 1 while the alarm is delayed or 2 once it was raised, 1 in alarm, 1 unacknowledged or 2 acknowledged */
ZelkEntry ChannelAlarm;
/* [R] texts: path, guid, a line "on,type,state,limit" for each level in alarm; values: mode. Out: values[0] is the
 * mask. */
ZelkEntry DLLSetAlarmMask;

/* Devices that the library serves (DV2D). On the thread that calls the driver. */

/* [R] values: device. Out: texts[0] is the serial number. */
int32_t DLLGetDeviceHardwareInfo(const char** texts, intptr_t* values, ZelkHardwareInfo* info, uint32_t* requests);
ZelkEntry DLLGetScanData; /* texts: image to fill; values: device, its bytes. Out: values[0] is 3 done or 9 error. */
/* [R] texts: image to fill, the device's comment; values: device, its bytes, three state words that are kept during a
 * poll. Out: values[0] as above, values[1] status bits, and texts[0] may point to the time of the data. */
ZelkEntry DLLGetData;
ZelkEntry DLLDataComputations; /* [R] texts: image; values: its address, device, its bytes */
ZelkEntry DLLAllowDNR;         /* values: device. Out: values[0] allows it not to respond. */
/* values: device. Out: values[0] names, to whose pointers texts[0] points. Takes the place of the next entry. */
ZelkEntry DLLGetAdditionalDeviceChannels2;
int32_t DLLGetAdditionalDeviceChannels(ZELK_ARGUMENTS, ZelkList* names);                   /* values: device */
int32_t DLLGetAdditionalDeviceChannelData(ZELK_ARGUMENTS, float* data, int32_t* statuses); /* values: device, count */
ZelkEntry DLLAddDO; /* [R] values: device. Out: texts[0] names its digital outputs, one a line. */
ZelkEntry DLLSetDO; /* [R] values: device, output, state */
/* texts: int32_t[4 * zones] corners, int32_t[zones] computations, int32_t[zones] kinds; values: device, zones, width,
 * height */
ZelkEntry DLLDeviceZoneInfo;
/* [R] texts: seven floats for each zone: the bits of its four int32_t corners, its computation, 0, 0; values: device,
 * zones */
ZelkEntry DLLDV2DZoneInfo;
/* [R] values: type, specifier, columns, rows, 1 in a replay. Result: 1 computed, 2 failed, 3 skip the computation. */
int32_t DLLF2D(ZELK_ARGUMENTS, float* inputs, float* field);
/* values: columns, rows (also out), device. `image` identifies the device's field image. */
int32_t DLLF2DInfo(ZELK_ARGUMENTS, void* image);

/* Windows, scripts and other programs. */

/* texts: path, data file; values: mode. Out: values[0] = 0 leaves the file out. */
ZelkEntry DLLCheckDataFile;
/* [R] texts: QPainter*, int32_t[] numbers of the chart, their int32_t count; values: window kind, the first five of
 * those numbers, 1 when printing. Of a resource analysis (27) they are left, top, width and height. */
ZelkEntry DLLDraw;
ZelkEntry DLLDrawOptions; /* values: three options (also out) */
/* [R] values: type and specifier of the camera, 1 when printing. Out: texts[0] has the drawing commands. Pictures that
 * a measurement exports ask for them, too, from a thread of their own. */
ZelkEntry DLLTVDrawCmd;
/* texts: path or NULL, guid or NULL, float[] samples; values: mode, origin, their count. Out: texts[2] points to
 * values[0] floats, and values[1] is the number of x divisions. */
ZelkEntry DLLGetTVPInfo;
/* texts: path, guid; values: mode, 1 when cursor 2 is on. Out: values[0] shows the button, texts[0] is its caption. */
ZelkEntry DLLGetCursorButtonHandling;
ZelkEntry DLLCursorButton;   /* texts: path, guid, time* of each cursor; values: mode, button, channels */
ZelkEntry DLLScriptCommand;  /* [R] for DLLCommand. texts: path, command. Out: texts[0] is the answer. */
ZelkEntry DLLUniversalInput; /* [R] texts: the QDialog* of a script; values: n, and the ids of its n controls */
ZelkEntry DLLECS;            /* [R] texts: what a controller sent; values: its number. That server's thread. */
ZelkEntry DLLExport;         /* [R] texts: path, batch text or NULL; values: FILE* for lines to follow the header */
ZelkEntry DataToClient;      /* texts: path; values: mode. Out: texts[0] goes to the client. The server's thread. */
ZelkEntry DataFromServer;    /* texts: path, that text, guid; values: mode, a number. The client's thread. */
ZelkEntry ClientMonitoringStarted; /* texts: path, guid; values: mode, channels */
ZelkEntry ClientMonitoringStopped; /* texts: path, guid; values: mode */

#endif

#ifdef __cplusplus
}
#endif

#endif
