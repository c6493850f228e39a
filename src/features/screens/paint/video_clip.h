#pragma once

#include <QImage>

#include <chrono>
#include <memory>
#include <optional>

/// The pictures of an AVI file, one after the other and round again. Sound is ignored. One thread at a time.
class VideoClip {
public:
    /// From `content` unless that is empty, else from the file. Null when that is no AVI with a first picture.
    /// With `transparent` the colour of that picture's top left pixel is left out of all.
    static std::unique_ptr<VideoClip> Open(const QString& file, const QByteArray& content, bool transparent);
    ~VideoClip();

    const QImage& Frame() const { return m_frame; }
    std::chrono::milliseconds FrameTime() const;
    void NextFrame();
    void Rewind();

private:
    class Decoder;

    VideoClip();
    bool TakeFrame();

    std::unique_ptr<Decoder> m_decoder;
    QImage m_frame;
    std::optional<QRgb> m_keyColor;
};
