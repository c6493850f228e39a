#include "drivers/w750/w750_detection.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/strings/hex_text.h"
#include "drivers/w750/w750_layout.h"
#include "drivers/w750/w750_transport.h"

#include <QtEndian>

#include <bit>
#include <span>

namespace {

// Registers of a QORN controller
constexpr int QornCodeRegister = 0xFA10;
constexpr int QornCodeMark = 750;
constexpr int QornMacRegister = 0xFA20;
// Of the others
constexpr int CodeRegister = 0x2010;
constexpr int MacRegister = 0x1031;
constexpr int ModuleTableRegister = 0x2030;
constexpr int ModuleTableRegisters = 65;
/// Controllers with a higher number have no module table.
constexpr int FirstCodeWithoutTable = 1000;

constexpr float ModuleListFromVersion = 1.29F;
constexpr float SettingsFromVersion = 1.39F;
constexpr float ModuleUseFromVersion = 1.49F;

constexpr int IdentityRegisters = 256;
constexpr double IdentityTimeout = 2;
constexpr int IdentityHeaderSize = 10;

// Registers of power modules
constexpr int TypeRegister = 30;
constexpr int CurrentRangeRegister = 28;

bool CanRunQorn(int controllerCode)
{
    return controllerCode == 0 || controllerCode == 880 || controllerCode == 881 || W750IsPfc(controllerCode);
}

int WordAt(QByteArrayView bytes, int word)
{
    return qFromBigEndian<quint16>(bytes.data() + 2 * word);
}

constexpr int RoundUpToEven(int size)
{
    return size + size % 2;
}

QByteArray SwapBytePairs(QByteArrayView bytes)
{
    QByteArray swapped = bytes.toByteArray();
    for (qsizetype i = 0; i + 1 < swapped.size(); i += 2)
        std::swap(swapped[i], swapped[i + 1]);
    return swapped;
}

// The answer to the question for the QORN program

/// Its own recording settings.
void ReadRecordingSettings(QByteArrayView block, QORNIdentity& identity)
{
    constexpr int TextPosition = 12;
    if (block.size() < TextPosition)
        return;
    identity.markerCount = qFromLittleEndian<quint16>(block.data());
    identity.sampleInterval = std::bit_cast<float>(qFromLittleEndian<quint32>(block.data() + 2));
    identity.lowDiskMode = static_cast<quint8>(block[6]);
    identity.fileHours = static_cast<quint8>(block[7]);
    identity.ftpEnabled = block[8] != 0;
    identity.ftpPort = qFromLittleEndian<quint16>(block.data() + 10);
    TextCursor lines(block.sliced(TextPosition));
    identity.ftpServer = lines.TakeText();
    identity.ftpDirectory = lines.TakeText();
}

void ReadIdentity(QByteArrayView answer, QORNIdentity& identity, W750DeviceInfo& settings)
{
    const auto byteAt = [&answer](int position) {
        return position < answer.size() ? static_cast<quint8>(answer[position]) : 0;
    };
    identity.version = static_cast<float>(byteAt(5)) / 10;
    identity.backupActive = byteAt(6) != 0;
    const int modules = byteAt(8);
    const int identifiers = RoundUpToEven(IdentityHeaderSize + modules);
    const int recording = RoundUpToEven(identifiers + 2 * modules);

    settings.qornVersion = identity.version;
    settings.qornModuleVariants.clear();
    settings.qornModuleIds.clear();
    for (int i = 0; i < modules; ++i) {
        settings.qornModuleVariants.push_back(byteAt(IdentityHeaderSize + (i ^ 1)));
        if (identity.version >= ModuleListFromVersion)
            settings.qornModuleIds.push_back(byteAt(identifiers + 2 * i) | byteAt(identifiers + 2 * i + 1) << 8);
    }
    if (identity.version < SettingsFromVersion)
        return;
    identity.usesModules = identity.version <= ModuleUseFromVersion || (byteAt(7) & 1) != 0;
    if (recording < answer.size())
        ReadRecordingSettings(SwapBytePairs(answer.sliced(recording)), identity);
}

// The row of modules

struct Controller {
    int code = 0;
    bool hasQorn = false;
    bool usesModules = true;
};

void ReadControllerCode(int index, W750DeviceInfo& settings, Controller& controller)
{
    if (settings.variant == W750Map::Qorn) {
        const std::optional<QByteArray> words = W750ReadInputRegisters(index, QornCodeRegister, 4);
        if (words && WordAt(*words, 0) == QornCodeMark)
            settings.controllerCode = controller.code = WordAt(*words, 1);
    } else if (const std::optional<QByteArray> words = W750ReadInputRegisters(index, CodeRegister, 5)) {
        controller.code = WordAt(*words, 2);
        if (W750IsPfc(controller.code))
            settings.controllerCode = controller.code;
    }
}

void ReadMacAddress(int index, W750DeviceInfo& settings)
{
    const int start = settings.variant == W750Map::Qorn ? QornMacRegister : MacRegister;
    if (const std::optional<QByteArray> address = W750ReadInputRegisters(index, start, 3))
        settings.macAddress = QString::fromLatin1(BytesToHex(*address));
}

bool ReadModuleTable(int index, W750DeviceInfo& settings, const Controller& controller)
{
    const std::optional<QByteArray> table =
        W750ReadInputRegisters(index, ModuleTableRegister, ModuleTableRegisters, ModuleTableRegisters);
    if (!table)
        return false;
    settings.controllerCode = WordAt(*table, 0);
    for (int word = 1; word < ModuleTableRegisters && WordAt(*table, word) != 0; ++word) {
        const int identifier = WordAt(*table, word);
        // The table has no variants, and only power modules can be asked for theirs.
        const bool tellsVariant = controller.hasQorn || identifier != W750Module::FrequencyCounter;
        settings.modules.push_back({.identifier = identifier, .present = controller.usesModules && tellsVariant});
    }
    return true;
}

/// Reads the code, the address and the modules of an open device.
bool ReadModules(int index, W750DeviceInfo& settings, Controller& controller)
{
    settings.modules.clear();
    W750DetectRegisterMap(index, settings);
    ReadControllerCode(index, settings, controller);
    if (controller.hasQorn && settings.qornVersion > ModuleListFromVersion) {
        for (const int identifier : settings.qornModuleIds)
            settings.modules.push_back({.identifier = identifier});
    }
    ReadMacAddress(index, settings);
    if (controller.code < FirstCodeWithoutTable && settings.modules.empty() &&
        !ReadModuleTable(index, settings, controller))
        return false;
    BuildModuleLayout(settings);
    return true;
}

/// A power module tells its type and its current range.
void CheckPowerModule(int index, W750ModuleInfo& module)
{
    const bool isSmall = module.identifier == W750Module::PowerMeter493;
    const auto read = [&](int moduleRegister) {
        return isSmall ? W750ReadModuleRegister(index, module.outputOffset, module.inputOffset, moduleRegister)
                       : W750Read494Register(index, module.outputOffset, module.inputOffset, moduleRegister);
    };
    const int type = read(TypeRegister).value_or(0);
    const int number = type / 10;
    const bool isLarge = number == W750Module::PowerMeter494 || number == W750Module::PowerMeter495;
    module.present = isSmall ? number == W750Module::PowerMeter493 : isLarge;
    if (!module.present || type % 10 == 0)
        return;
    if (isSmall) {
        module.variant = type % 10 == 1 ? 1 : 0;
        return;
    }
    const int range = read(CurrentRangeRegister).value_or(-1);
    module.present = range >= 0 && range <= 2;
    if (module.present)
        module.variant = range;
}

bool IsSameModule(const W750ModuleInfo& ours, const W750ModuleInfo& theirs)
{
    if (IsW750DigitalIdentifier(ours.identifier) || IsW750DigitalIdentifier(theirs.identifier))
        return ours.kind == theirs.kind && ours.channelCount == theirs.channelCount;
    return ours.identifier == theirs.identifier && (!theirs.present || ours.variant == theirs.variant);
}

int AnalogWords(const W750DeviceInfo& settings)
{
    constexpr int BitsPerWord = 16;
    return settings.inputWords - (settings.digitalInputCount + BitsPerWord - 1) / BitsPerWord;
}

QornDetection AskForQorn(int index, W750DeviceInfo& settings)
{
    W750DetectRegisterMap(index, settings);
    if (settings.controllerCode == 0) {
        W750DeviceInfo found;
        Controller controller;
        ReadModules(index, found, controller);
        settings.controllerCode = found.controllerCode;
        settings.macAddress = found.macAddress;
    }
    if (!CanRunQorn(settings.controllerCode))
        return {};
    const QornAnswer answer = W750RunCommand(index, settings, W750BuildAccessCommand(QornCommand::Identify, settings),
                                             IdentityRegisters, IdentityTimeout);
    if (answer.IsError())
        return {.errorCode = answer.code};
    if (answer.code == QornAnswer::None) {
        const bool isExpected = settings.variant == W750Map::Qorn || settings.qornVersion > 0;
        return {.isSilent = isExpected || !W750ReadInputRegisters(index, 0, 1)};
    }
    if (!answer.bytes.sliced(1).startsWith("QORN"))
        return {};
    QornDetection detection{.found = true};
    ReadIdentity(answer.bytes, detection.identity, settings);
    return detection;
}

} // namespace

QornDetection DetectQornController(int index, W750DeviceInfo& settings)
{
    QornDetection detection = AskForQorn(index, settings);
    // While it is silent, the next question expects the program too.
    if (!detection.IsCertain())
        settings.variant = W750Map::Unknown;
    else if (!detection.found)
        settings.qornVersion = 0;
    return detection;
}

bool ListsW750Modules(const W750DeviceInfo& found)
{
    return found.isQorn || !W750IsPfc(found.controllerCode);
}

bool IsEquippedAsConfigured(const W750DeviceInfo& configured, const W750DeviceInfo& found)
{
    return configured.markersOnly || !ListsW750Modules(found) ||
           std::ranges::equal(configured.modules, found.modules, IsSameModule);
}

bool KeepsModulesInPlace(const W750DeviceInfo& configured, const W750DeviceInfo& found)
{
    if (IsEquippedAsConfigured(configured, found))
        return true;
    const std::size_t count = configured.modules.size();
    if (found.modules.size() < count ||
        !std::ranges::equal(configured.modules, std::span(found.modules).first(count), IsSameModule))
        return false;
    // The digital ones lie behind all others, and in a QORN controller each kind lies behind the one before.
    return !configured.isQorn && (configured.digitalInputCount == 0 || AnalogWords(configured) == AnalogWords(found)) &&
           (configured.digitalOutputCount == 0 || configured.outputWords == found.outputWords);
}

W750ModuleListResult ReadModuleList(int index, W750DeviceInfo& settings)
{
    const QornDetection detection = DetectQornController(index, settings);
    settings.isQorn = detection.found;
    if (!detection.IsCertain())
        return {.errorCode = detection.errorCode};
    Controller controller{.hasQorn = detection.found, .usesModules = detection.identity.usesModules};
    if (!ReadModules(index, settings, controller))
        return {};
    if (controller.hasQorn && settings.modules.size() == settings.qornModuleVariants.size()) {
        for (std::size_t i = 0; i < settings.modules.size(); ++i)
            settings.modules[i].variant = settings.qornModuleVariants[i];
        BuildModuleLayout(settings);
    }
    for (W750ModuleInfo& module : settings.modules) {
        if (!controller.hasQorn && controller.code < FirstCodeWithoutTable && module.IsPowerMeter())
            CheckPowerModule(index, module);
    }
    return {.succeeded = true};
}
