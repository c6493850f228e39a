#pragma once

#include "gallery/exhibit.h"

// One function, in a file of its own, for each group of exhibits.

void AddControlExhibits(Exhibits& exhibits);

void AddDialogExhibits(Exhibits& exhibits);

inline Exhibits AllExhibits()
{
    Exhibits exhibits;
    AddControlExhibits(exhibits);
    AddDialogExhibits(exhibits);
    return exhibits;
}
