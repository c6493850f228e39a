#pragma once

#include "engine/devices/ports/xgpib.h"
#include "platform/library.h"
#include "support/test_folder.h"

#include <QByteArray>

#include <functional>

#include <gtest/gtest.h>

/// A bus whose instruments all answer as the responder says, while it lives. A trigger comes as ESC T, and several
/// commands may come as one text. The library behind it is a stand-in.
class GpibBus {
public:
    explicit GpibBus(const std::function<QByteArray(const QByteArray&)>& answer)
        : m_responder(
              [answer](const std::string& text) { return answer(QByteArray::fromStdString(text)).toStdString(); })
    {
        const QString path = STANDIN_DIR + "/libgpib.so";
        qputenv("ZELK_GPIB_LIBRARY", path.toUtf8());
        if (m_library.Load(path) && m_library.Resolve("StandInServe", m_serve))
            m_serve(&m_responder);
        else
            ADD_FAILURE() << "no library for the bus";
    }
    GpibBus(const GpibBus&) = delete;
    GpibBus& operator=(const GpibBus&) = delete;
    ~GpibBus()
    {
        if (m_serve)
            m_serve(nullptr);
        ShutdownPorts();
    }

private:
    using Responder = std::function<std::string(const std::string&)>;

    const Responder m_responder;
    platform::Library m_library;
    void (*m_serve)(const Responder*) = nullptr;
};
