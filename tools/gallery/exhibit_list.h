#pragma once

#include "gallery/exhibit.h"

// One function, in a file of its own, for each group of exhibits.

void AddChartExhibits(Exhibits& exhibits);

void AddControlExhibits(Exhibits& exhibits);

void AddDialogExhibits(Exhibits& exhibits);

void AddListExhibits(Exhibits& exhibits);

void AddFrameExhibits(Exhibits& exhibits);
void AddSharedDialogExhibits(Exhibits& exhibits);

inline Exhibits AllExhibits()
{
    Exhibits exhibits;
    AddChartExhibits(exhibits);
    AddControlExhibits(exhibits);
    AddDialogExhibits(exhibits);
    AddListExhibits(exhibits);
    AddFrameExhibits(exhibits);
    AddSharedDialogExhibits(exhibits);
    return exhibits;
}
