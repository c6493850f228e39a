#include "common/format.h"
#include "common/strings/stored_text.h"
#include "engine/devices/config/config_keys.h"
#include "engine/devices/config/config_text.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/ports/xcom.h"
#include "engine/settings/stored_lines.h"

namespace {

constexpr double ConfigVersion = 9;
constexpr int SectionRuleLength = 63;
constexpr int DeviceRuleLength = 53;

// What follows a value.
constexpr char Lf[] = "\n";
constexpr char CrLf[] = "\r\n";
constexpr char EmptyLine[] = "\r\n\r\n";

class ItemWriter {
public:
    void Line(QByteArrayView line, const char* end = CrLf) { m_text.append(line).append(end); }

    void Text(QByteArrayView key, const QString& value, const char* end = EmptyLine)
    {
        Line(key);
        Line(OneLine(value), end);
    }

    template <class T>
    void Number(QByteArrayView key, T value, const char* end = EmptyLine)
    {
        Text(key, QString::number(static_cast<int>(value)), end);
    }

    const QByteArray& Result() const { return m_text; }

private:
    QByteArray m_text;
};

void WriteHead(ItemWriter& out)
{
    const DeviceManagerSettings& settings = TheDeviceManagerSettings();
    out.Line(CfgKey::Header, EmptyLine);
    out.Text(CfgKey::Version, Format("%g", ConfigVersion), "\r\n\n");
    out.Text(CfgKey::Directories, settings.configDirectory);
    out.Line(CfgKey::BlockEnd);
    out.Number(CfgKey::MultiMode, settings.projectMultiMode.load());
    out.Text(CfgKey::Settings, Format("%d,0,0,0,0", settings.rmsGatewayPort.load()));
}

void WriteSerialPorts(ItemWriter& out)
{
    out.Line(CfgKey::Interfaces, EmptyLine);
    for (int number = 1; number <= ComPortCount; ++number) {
        const LineSettings& line = FindComPort(number)->Settings();
        out.Text(FormatBytes("%s%d:", CfgKey::Com, number),
                 Format("%d,%d,%d,%d,0", line.baudRate, line.parity, line.dataBits, line.stopBits), CrLf);
        out.Number(CfgKey::Handshake, line.handshake);
    }
    out.Line(QByteArray(SectionRuleLength, '*'), EmptyLine);
}

void WriteInterfaceItems(ItemWriter& out, const DeviceInterfaceData& device)
{
    out.Text(CfgKey::Device, GetDeviceTypeName(device.type));
    out.Number(CfgKey::Active, device.active);
    out.Number(CfgKey::Specifier, device.specifier);
    // Before the two keys that end in it, since the reader takes the first match.
    out.Number(CfgKey::Address, device.address);
    out.Text(CfgKey::NetAddress, device.netAddress);
    out.Text(CfgKey::PortType, GetInterfaceTypeName(device.interfaceType));
    out.Number(CfgKey::GpibBoard, device.gpibBoard, CrLf);
    out.Number(CfgKey::Protocol, device.protocol);
    out.Number(CfgKey::SecAddress, device.secAddress);
    out.Number(CfgKey::Channels, device.channels);
}

void WriteOptionItems(ItemWriter& out, const DeviceInterfaceData& device)
{
    const DeviceCommonSettings& autoRun = device.autoRun;
    out.Text(CfgKey::Comment, device.comment.left(DeviceSettings::MaxCommentLength), CrLf);
    out.Text(CfgKey::ErrorHandling, Format("%lf,%d,%d,%d,%d", device.timeout.load(), device.retries, device.errorMode,
                                           device.errorOption4, device.errorOption5));
    out.Text(CfgKey::LockedSetup, device.lockedSetup, Lf);
    out.Text(CfgKey::Serial, device.serial, Lf);
    out.Number(CfgKey::Trigger, device.trigger, Lf);
    out.Number(CfgKey::Suspend, device.EffectiveSuspendMode(), Lf);
    out.Text(CfgKey::SendOptions, device.sendOptions, Lf);
    out.Line(FormatBytes("%d,0", device.sendOptionsValue), Lf);
    out.Text(CfgKey::AutoRun,
             Format("%d,%d,%g,%d,%d", autoRun.autoRunMode, autoRun.runsWithoutProject, autoRun.autoRunInterval,
                    autoRun.singleProject, autoRun.openOnDemand.load()),
             Lf);
    out.Text(CfgKey::UsbId, device.usbId, CrLf);
}

/// In the texts of a driver, such as the commands that a user writes.
void DisguiseKeys(QByteArray& local)
{
    for (const QByteArrayView key : {QByteArrayView(LocalConfigKey), QByteArrayView(CfgKey::DeviceEnd)}) {
        for (qsizetype at = 0; (at = local.indexOf(key, at + 1)) >= 0;)
            EscapeStoredLetter(local, at + 1);
    }
}

void WriteDevice(ItemWriter& out, int index)
{
    WriteInterfaceItems(out, GetDevice(index));
    WriteOptionItems(out, GetDevice(index));
    QByteArray local = FormatDeviceLocalConfig(index);
    DisguiseKeys(local);
    out.Line(local, local.isEmpty() || local.endsWith('\n') ? "" : CrLf);
    out.Line(CfgKey::DeviceEnd, EmptyLine);
    out.Line(QByteArray(DeviceRuleLength, '+'), EmptyLine);
}

} // namespace

QByteArray FormatDeviceConfiguration()
{
    ItemWriter out;
    WriteHead(out);
    WriteSerialPorts(out);
    out.Line(CfgKey::Devices, EmptyLine);
    for (int index = 0; index < DeviceCount(); ++index)
        WriteDevice(out, index);
    return out.Result();
}
