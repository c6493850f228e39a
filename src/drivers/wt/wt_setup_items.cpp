#include "drivers/wt/wt_setup_items.h"

#include "common/strings/characters.h"
#include "drivers/wt/wt_models.h"
#include "drivers/wt/wt_setup.h"
#include "engine/devices/table/device_types.h"

namespace {

using enum DeviceType;

const QString NoFunction = "NONE";
constexpr int HighestOrderOfWT1600 = 100;
constexpr int HighestOrderOfWT5000 = 500;

/// "F#20" stands for F1 to F20.
QStringList Names(const char* list)
{
    QStringList names;
    for (const QString& name : QString(list).split(' ', Qt::SkipEmptyParts)) {
        const QString stem = name.section('#', 0, 0);
        const int count = name.section('#', 1).toInt();
        for (int number = 1; number <= count; ++number)
            names += stem + QString::number(number);
        if (count == 0)
            names += name;
    }
    return names;
}

QStringList StandardFunctions(DeviceType family)
{
    switch (family) {
    case WT1600:
        return Names("NONE URMS UMN UDC UAC IRMS IMN IDC IAC P S Q LAMB PHI FU FI UPP UMP IPP IMP CFU CFI FFU FFI Z RS "
                     "XS RP XP PC TIME WH WHP WHM AH AHP AHM ETA SETA F#4 DURMS DUMN DUDC DUAC DIRMS DIMN DIDC DIAC "
                     "SPE TORQ SYNC SLIP PM MAET MBET");
    case WT3000:
        return Names("NONE U I P S Q LAMB PHI FU FI UPP UMP IPP IMP CFU CFI PC TIME WH WHP WHM AH AHP AHM WS WQ ETA#4 "
                     "F#20 PHIU PHII Z RS XS RP XP UHDF IHDF PHDF UTHD ITHD PTHD UTHF ITHF UTIF ITIF HVF HCF PHI_U1U2 "
                     "PHI_U1U3 PHI_U1I1 PHI_U1I2 PHI_U1I3 DELTA#4 SPE TORQ SYNC SLIP PM");
    case WT500:
        return Names("NONE URMS UMN UDC URMN UAC IRMS IMN IDC IRMN IAC P S Q LAMB PHI FU FI UPP UMP IPP IMP CFU CFI "
                     "TIME WH WHP WHM AH AHP AHM WS WQ ETA#2 F#8 UK IK PK SK QK LAMBDAK PHIK PHIU PHII UHDF IHDF PHDF "
                     "UTHD ITHD PTHD PHI_U1U2 PHI_U1U3 PHIU1I1 PHIU1I2 PHIU1I3 DELTA#4 SPE TORQ SYNC SLIP PM");
    case WT1800:
        return Names("NONE URMS UMN UDC URMN UAC IRMS IMN IDC IRMN IAC P S Q LAMB PHI FU FI UPP UMP IPP IMP CFU CFI PC "
                     "PPP PMP TIME WH WHP WHM AH AHP AHM WS WQ ETA#4 F#20 EV#8 UK IK PK SK QK LAMBDAK PHIK PHIU PHII "
                     "UHDF IHDF PHDF UTHD ITHD PTHD UTHF ITHF UTIF ITIF HVF HCF KFAC PHI_U1U2 PHI_U1U3 PHIU1I1 "
                     "PHIU1I2 PHIU1I3 DU#3 DUS DI DP#3 DPS FPLL#2 SPE TORQ SYNC SLIP PM");
    case WT5000:
        return Names("NONE URMS UMN UDC URMN UAC IRMS IMN IDC IRMN IAC P S Q LAMB PHI FU FI UPP UMP IPP IMP CFU CFI PC "
                     "PPP PMP F2U F2I UFND IFND PFND SFND QFND LAMBDAFND PHIFND ITIM WH WHP WHM AH AHP AHM WS WQ "
                     "ETA#4 F#20 EV#8 UK IK PK SK QK LAMBDAK PHIK PHIU PHII Z RS XS RP UHDF IHDF PHDF UTHD ITHD PTHD "
                     "UTHF ITHF UTIF ITIF HVF HCF KFAC PHI_U1U2 PHI_U1U3 PHIU1I1 PHIU1I2 PHIU1I3 FPLL#2 DU#3 DUS DI "
                     "DP#3 DPS SPE TORQ SYNC SLIP PM");
    default:
        return Names("NONE U I P S Q LAMB PHI FU FI UPP UMP IPP IMP PPP PMP TIME WH WHP WHM AH AHP AHM MATH UTHD ITHD");
    }
}

/// The WT1800 and the WT5000 tell no names for these.
QStringList ListFunctions(DeviceType family)
{
    switch (family) {
    case WT1600:
        return Names("NONE U I P S Q LAMB PHI PHIU PHII FU FI Z RS XS RP XP UHDF IHDF PHDF UTHD ITHD PTHD UTHF ITHF "
                     "UTIF ITIF PHI_U1U2 PHI_U1U3 PHI_U1I1 PHI_U1I2 PHI_U1I3 F#4");
    case WT3000:
    case WT500:
        return Names("NONE U I P S Q LAMB PHI PHIU PHII Z RS XS RP XP UHDF IHDF PHDF");
    case WT330:
        return Names("NONE U I P UHDF IHDF PHDF PHIU PHII");
    default:
        return {};
    }
}

QStringList Elements(DeviceType family)
{
    if (family == WT3000 || family == WT500)
        return Names("1 2 3 4 SIGMA SIGMB");
    if (family == WT330)
        return Names("1 2 3 SIGMA");
    return Names(family == WT5000 ? "1 2 3 4 5 6 7 SIGMA SIGMB SIGMC" : "1 2 3 4 5 6 SIGMA SIGMB SIGMC");
}

bool HasElement(const QString& function)
{
    const bool isFormula = function.size() > 1 && function.startsWith('F') && function[1].isDigit();
    return !function.isEmpty() && function != NoFunction && !isFormula && !function.startsWith("ETA") &&
           !function.startsWith("EV") && !function.contains("DELTA");
}

/// "LAMBda,1,TOT"
WTSetupItemInfo ParseItem(const QByteArray& text)
{
    const QStringList parts = QString::fromLatin1(text).split(',');
    WTSetupItemInfo item{.original = text};
    for (const QChar character : parts.front()) {
        if (character.isLower())
            break;
        item.function += character;
    }
    item.element = parts.value(1) == "SIGM" ? "SIGMA" : parts.value(1);
    item.order = parts.value(2);
    return item;
}

QByteArray FormatItem(const WTSetupItemInfo& item)
{
    if (!item.original.isEmpty())
        return item.original;
    QStringList parts{item.function};
    if (!item.element.isEmpty())
        parts += item.element;
    if (!item.order.isEmpty())
        parts += item.order;
    return parts.join(',').toLatin1();
}

/// What is chosen stays when it is offered still.
QString Kept(const QString& choice, const QStringList& offered)
{
    return offered.isEmpty() || offered.contains(choice) ? (offered.isEmpty() ? QString() : choice) : offered.front();
}

} // namespace

WTItemSetupFile::WTItemSetupFile(DeviceType type, QByteArray data)
    : m_type(GetDeviceFamily(type)), m_isList(data.startsWith(WTListMarker))
{
    if (m_isList)
        data.remove(0, WTListMarker.size());
    for (const QByteArray& line : data.split('\n')) {
        if (const QByteArray text = line.trimmed(); !text.isEmpty())
            m_items.push_back(ParseItem(text.mid(text.indexOf(' ') + 1)));
    }
}

QByteArray WTItemSetupFile::Data() const
{
    QByteArray data = m_isList ? WTListMarker.toByteArray() : QByteArray();
    for (int number = 1; const WTSetupItemInfo& item : m_items)
        data += "ITEM" + QByteArray::number(number++) + ' ' + FormatItem(item) + '\n';
    return data;
}

QStringList WTItemSetupFile::Functions() const
{
    return m_isList ? ListFunctions(m_type) : StandardFunctions(m_type);
}

QStringList WTItemSetupFile::ElementsFor(const QString& function) const
{
    if (!HasElement(function))
        return {};
    const bool isDifference = function.startsWith("DU") || function.startsWith("DP");
    const QStringList elements = Elements(m_type);
    return isDifference && (m_type == WT1800 || m_type == WT5000) ? elements.filter("SIGM") : elements;
}

bool WTItemSetupFile::HasOrders() const
{
    return m_type == WT5000 || (m_type == WT1600 && m_isList);
}

QStringList WTItemSetupFile::OrdersFor(const QString& function) const
{
    static const QStringList withOrder = Names("UK IK PK SK QK LAMBDAK PHIK PHIU PHII Z RS XS RP UHDF IHDF PHDF");
    if (!HasOrders() || !HasElement(function) || (m_type == WT5000 && !withOrder.contains(function)))
        return {};
    QStringList orders{"TOT", "DC"};
    const int highest = m_type == WT5000 ? HighestOrderOfWT5000 : HighestOrderOfWT1600;
    for (int order = 1; order <= highest; ++order)
        orders += QString::number(order);
    return orders;
}

void WTItemSetupFile::SetFunction(int item, const QString& function)
{
    WTSetupItemInfo& changed = m_items.at(item);
    if (changed.function == function)
        return;
    changed = {.function = function,
               .element = Kept(changed.element, ElementsFor(function)),
               .order = Kept(changed.order, OrdersFor(function))};
}

void WTItemSetupFile::SetElement(int item, const QString& element)
{
    WTSetupItemInfo& changed = m_items.at(item);
    if (changed.element == element || !ElementsFor(changed.function).contains(element))
        return;
    changed.element = element;
    changed.original.clear();
}

void WTItemSetupFile::SetOrder(int item, const QString& order)
{
    WTSetupItemInfo& changed = m_items.at(item);
    if (changed.order == order || !OrdersFor(changed.function).contains(order))
        return;
    changed.order = order;
    changed.original.clear();
}
