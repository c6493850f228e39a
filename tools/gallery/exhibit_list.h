#pragma once

#include "gallery/exhibit.h"

// One function, in a file of its own, for each group of exhibits.

void AddChartExhibits(Exhibits& exhibits);

void AddControlExhibits(Exhibits& exhibits);

void AddDialogExhibits(Exhibits& exhibits);

inline Exhibits AllExhibits()
{
    Exhibits exhibits;
    AddChartExhibits(exhibits);
    AddControlExhibits(exhibits);
    AddDialogExhibits(exhibits);
    return exhibits;
}
