#pragma once

// The choice of items in a setup file of the newer models, as the editor changes it. Any thread.

#include "engine/devices/table/device_id.h"

#include <QByteArray>
#include <QStringList>

#include <vector>

/// One item. Empty texts: it has no element, or no order.
struct WTSetupItemInfo {
    QString function;
    QString element;
    QString order;
    /// As in the file. An edit clears it; until then the item is written back as it was, though no list has its names.
    QByteArray original;
};

class WTItemSetupFile {
public:
    /// `data` is what stands behind the header.
    WTItemSetupFile(DeviceType type, QByteArray data);

    QByteArray Data() const;
    bool IsList() const { return m_isList; }
    const std::vector<WTSetupItemInfo>& Items() const { return m_items; }

    // What can be chosen. Empty when there is nothing to choose.
    QStringList Functions() const;
    QStringList ElementsFor(const QString& function) const;
    bool HasOrders() const;
    QStringList OrdersFor(const QString& function) const;

    void SetFunction(int item, const QString& function);
    void SetElement(int item, const QString& element);
    void SetOrder(int item, const QString& order);

private:
    const DeviceType m_type;
    bool m_isList = false;
    std::vector<WTSetupItemInfo> m_items;
};
