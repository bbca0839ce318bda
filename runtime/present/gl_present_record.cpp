// Records presents for the render thread, together with the menus' current images.
#include "runtime/present/gl_present_local.h"

#include "runtime/opengl/gl_thread.h"
#include "runtime/render/render_thread.h"

#include <cstring>

// A recorded request. The pixels of both images follow in the record.
struct PresentCommand {
    PresentRequest request;
    Overlays overlays;
};

static size_t bytes_of(const OverlayImages::Image& image) {
    return image.pixels ? size_t(image.w) * size_t(image.h) * sizeof(u32) : 0;
}

bool record_present(const PresentRequest& request, const Overlays& overlays) {
    if (!gl_records()) return false;
    const size_t rewind = bytes_of(overlays.images.rewind), menu = bytes_of(overlays.images.menu);
    auto* to = static_cast<u8*>(rt_cmd_begin(RTH_PRESENT, 0, u32(sizeof(PresentCommand) + rewind + menu)));
    if (!to) return false;
    const PresentCommand command = {request, overlays};
    memcpy(to, &command, sizeof command);
    to += sizeof command;
    if (rewind) memcpy(to, overlays.images.rewind.pixels, rewind);
    if (menu) memcpy(to + rewind, overlays.images.menu.pixels, menu);
    rt_cmd_commit();
    return true;
}

PresentRequest recorded_request(const void* payload) {
    PresentCommand command;
    memcpy(&command, payload, sizeof command);
    return command.request;
}

void gl_present_replay(const void* payload) {
    PresentCommand command;
    memcpy(&command, payload, sizeof command);
    auto* pixels = reinterpret_cast<const u32*>(static_cast<const u8*>(payload) + sizeof command);
    OverlayImages& o = command.overlays.images;
    const size_t rewind = bytes_of(o.rewind) / sizeof(u32);
    if (o.rewind.pixels) o.rewind.pixels = pixels;
    if (o.menu.pixels) o.menu.pixels = pixels + rewind;
    use_overlays(command.overlays);
    present_now(command.request);
    use_overlays({command.overlays.window, {}, false}); // the record's pixels are only valid until this function returns
}
