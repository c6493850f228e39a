/* A plug-in library that notes how long after its time each scan starts. It is asked when one falls due, and hears the
 * scan's time at its end. The file "lateness.txt" in the working folder gets a line for each: its time, and how many
 * seconds later it started. */

#include "features/plugins/custom_library.h"

#include <math.h>
#include <stdio.h>
#include <time.h>

static FILE* file;
static double started;

static double Now(void)
{
    struct timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return (double)now.tv_sec + now.tv_nsec / 1e9;
}

int32_t DLLStartupInfo(ZELK_ARGUMENTS)
{
    char path[4096];
    (void)values;
    (void)requests;
    snprintf(path, sizeof path, "%s/lateness.txt", texts[0]);
    file = fopen(path, "w");
    return 0;
}

int32_t DLLAllowScan(ZELK_ARGUMENTS)
{
    (void)texts;
    (void)values;
    (void)requests;
    started = Now();
    return 0;
}

int32_t ScanComplete(const char** texts, intptr_t* values, const ZelkScanHeader* header, ZelkValue* channels,
                     uint32_t* requests)
{
    /* The program's clock is whole seconds away from UTC. */
    const double late = started - header->time;
    (void)texts;
    (void)values;
    (void)channels;
    (void)requests;
    if (file)
        fprintf(file, "%.3f %.6f\n", header->time, late - round(late));
    return 0;
}

void Cleanup(void)
{
    if (file)
        fclose(file);
    file = NULL;
}
