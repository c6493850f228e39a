#pragma once

// The keys of the device configuration file, for its reader and its writer. The newer ones begin with the byte 0x01.

struct CfgKey {
    static constexpr char Header[] = "\001ZELK CFGFILE:";
    static constexpr char OldHeader[] = "ZELK INFO:";
    static constexpr char Version[] = "Version:";
    static constexpr char Directories[] = "DIRECTORIES:";
    static constexpr char BlockEnd[] = "#BLOCKEND";
    static constexpr char MultiMode[] = "ProjectMultiMode:";
    static constexpr char Settings[] = "\001SETTINGS:";
    static constexpr char Interfaces[] = "Interface Specification:";
    static constexpr char Com[] = "COM";
    static constexpr char Handshake[] = "Handshake:";
    static constexpr char Devices[] = "DEVICE SPECIFICATION:";

    static constexpr char Device[] = "DEVICE:";
    static constexpr char Active[] = "ACTIVE:";
    static constexpr char Specifier[] = "SPECIFIER:";
    static constexpr char Address[] = "ADDRESS:";
    static constexpr char NetAddress[] = "NETADDRESS:";
    static constexpr char PortType[] = "PORTTYPE:";
    static constexpr char GpibBoard[] = "GPIBBOARD:";
    static constexpr char Protocol[] = "PROTOCOL:";
    static constexpr char SecAddress[] = "SECADDRESS:";
    static constexpr char Channels[] = "CHANNELS:";
    static constexpr char Comment[] = "COMMENT:";
    static constexpr char ErrorHandling[] = "ERRORHANDLING:";
    static constexpr char LockedSetup[] = "\001LOCKEDSETUP:";
    static constexpr char Serial[] = "\001SERIAL:";
    static constexpr char Trigger[] = "\001TRIGGER:";
    static constexpr char Suspend[] = "\001SUSPEND:";
    static constexpr char SendOptions[] = "\001SENDOPTIONS:";
    static constexpr char AutoRun[] = "\001AUTORUN:";
    static constexpr char UsbId[] = "\001USBID:";
    static constexpr char DeviceEnd[] = "#DEVICEEND";
};
