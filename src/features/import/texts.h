#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotOverwriteSource{1303, "Cannot overwrite source file!"};
inline constexpr Text NoHeaderFile{1308, "No header file found! Load another one?"};
inline constexpr Text LoadHeaderFile{1309, "Load header file"};
inline constexpr Text ApplicationLabel{1902, "Application"};
inline constexpr Text SupervisorLabel{1903, "Supervisor"};
inline constexpr Text ManagerLabel{1904, "Manager"};
inline constexpr Text LotNumberLabel{1905, "Lot number"};
inline constexpr Text CannotReadCardDirectory{2291, "Cannot read directory"};
inline constexpr Text FileHeaderLabel{2317, "File header"};
inline constexpr Text NoImportData{2398, "No valid import data available!"};
inline constexpr Text SignatureLabel{2425, "Signature"};
inline constexpr Text DxpLibraryMissing{2458, "DXP import dll not found. Please reinstall latest ZELK version."};
inline constexpr Text CardFileCorrupt{2487, "Unable to download file! Maybe file is corrupt."};
inline constexpr Text DxAdvancedLibraryMissing{
    2962, "DX Advanced runtime DLL (DllDXADVFileAccess.dll) not found!\n"
          "Please install latest ZELK version (full installation, not servicepack)."};
inline constexpr Text GxLibraryMissing{3292,
                                       "GX/GP runtime DLL (DllGXFileAccess.dll) not found!\n"
                                       "Please install latest ZELK version (full installation, not servicepack)."};
inline constexpr Text Fx1000LibraryMissing{3319,
                                           "FX1000 runtime DLL (DllFX1KFileAccess32.dll) not found!\n"
                                           "Please install latest ZELK version (full installation, not servicepack)."};
inline constexpr Text ExportChannelNumber{3630, "Channel number"};
} // namespace text
