#pragma once

#include "support/peers.h"
#include "support/test_devices.h"

inline constexpr double ShortTimeout = 0.05;
/// Only a failing test waits this long.
inline constexpr double LongTimeout = 10;

inline int WireToCom(int index, int comNumber, InterfaceType type = InterfaceType::COMPORT)
{
    DeviceInterfaceData& device = GetDevice(index);
    device.interfaceType = type;
    device.address = comNumber;
    device.timeout = LongTimeout;
    return index;
}

inline int WireToTcp(int index, const TcpPeer& peer)
{
    GetDevice(index).netAddress = TcpPeer::Address;
    return WireToCom(index, peer.Port(), InterfaceType::ETHERNET);
}
