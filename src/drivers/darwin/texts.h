#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text DarwinNoModule{1411, "No module"};
inline constexpr Text DarwinDU100x10{1412, "DU100/10\n\nUniversal input module\n10 channels"};
inline constexpr Text DarwinDU100x20{1413, "DU100/20\n\nUniversal input module\n20 channels"};
inline constexpr Text DarwinDU100x30{1414, "DU100/30\n\nUniversal input module\n30 channels"};
inline constexpr Text DarwinDU200x10{1415, "DU200/10\n\nDCV/TC input module\n10 channels"};
inline constexpr Text DarwinDU200x20{1416, "DU200/20\n\nDCV/TC input module\n20 channels"};
inline constexpr Text DarwinDU200x30{1417, "DU200/30\n\nDCV/TC input module\n30 channels"};
inline constexpr Text DarwinDU300{1418, "DU300\n\nmA input module"};
inline constexpr Text DarwinDU400x1p{1419, "DU400/1p\n\nPower input module\nSingle phase"};
inline constexpr Text DarwinDU400x3p{1420, "DU400/3p\n\nPower input module\nThree phases"};
inline constexpr Text DarwinDU500x120{1421, "DU500/120\n\nStrain input module\n120 Ohm"};
inline constexpr Text DarwinDU500x350{1422, "DU500/350\n\nStrain input module\n350 Ohm"};
inline constexpr Text DarwinDU500xEXT{1423, "DU500/EXT\n\nStrain input module\nExtern"};
inline constexpr Text DarwinDU600{1424, "DU600\n\nPulse input module"};
inline constexpr Text DarwinDT100{1425, "DT100\n\nDI/DO module"};
inline constexpr Text DarwinDT200x4{1426, "DT200/4\n\nAlarm output module\n4 channels"};
inline constexpr Text DarwinDT200x10{1427, "DT200/10\n\nAlarm output module\n10 channels"};
inline constexpr Text DarwinMainUnit{1429, "Main unit"};
inline constexpr Text DarwinModuleConfiguration{1430, "Module configuration"};
inline constexpr Text DarwinSubunit{1431, "Subunit"};
inline constexpr Text DarwinSelectAddress{1432, "Select new address of this subunit"};
inline constexpr Text DarwinDifferentConfiguration{
    1433, "ZELK has a different configuration!\nReceive and use DARWIN settings?"};
inline constexpr Text DarwinConfigurationsAreEqual{1435, "Configurations (ZELK/Darwin) are equal."};
inline constexpr Text DarwinDT300xGPIB{1436, "DT300/GPIB\n\nCommunication module"};
inline constexpr Text DarwinDT300xRS232{1437, "DT300/RS232\n\nCommunication module"};
inline constexpr Text DarwinDT300xRS422A{1438, "DT300/RS422A\n\nCommunication module"};
inline constexpr Text DarwinReconstructing{1439, "Reconstructing DARWIN system! Please wait..."};
inline constexpr Text DarwinDT300xEthernet{1563, "DT300/Ethernet\n\nCommunication module"};
inline constexpr Text NoChannelsDefined{1585, "No channels defined!"};
inline constexpr Text SubunitsWithSameAddress{1586, "Two subunits are using the same address!"};
inline constexpr Text SelectMemoryFile{1635, "Select file"};
inline constexpr Text DarwinDU700{1723, "DU700\n\nDigital\ninput module\n10 channels"};
inline constexpr Text DarwinSetupProgramNotFound{1841, "Darwin setup program not found: "};
inline constexpr Text OldSetupFormat{1842, "Unsupported old setup format!"};
inline constexpr Text DarwinSetupNotSent{
    2102, "The setup couldn`t be sent correctly!\nPossible reason: Any active computation or memory sampling must be "
          "stopped before setups can be changed!"};
inline constexpr Text AlarmTransmissionChanged{2280, "Alarm transmission: %s (%s)"};
inline constexpr Text DarwinMathChannelsChanged{2281, "Math channels: %d (%d)"};
inline constexpr Text DarwinDT500x11{2648, "DT500-11\n\nRetransmission module (V)\n10 channels"};
inline constexpr Text DarwinDT500x21{2649, "DT500-21\n\nRetransmission module (mA)\n2 channels"};
inline constexpr Text SelectUsedOutputs{2656, "Select outputs to be used in ZELK"};
inline constexpr Text TopicDarwin{3449, "Darwin"};
} // namespace text
