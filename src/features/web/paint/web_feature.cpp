#include "features/web/paint/web_feature.h"

#include "features/web/paint/page_images.h"
#include "features/web/web_server.h"

std::shared_ptr<void> RegisterWebServer()
{
    WebServer::PublishToScripts();
    return std::make_shared<WebServer>(PaintPageImage);
}
