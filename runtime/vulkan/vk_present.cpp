// Shows the Vulkan renderer's finished pictures in the window, with what the host draws over them.
#include "runtime/vulkan/vk_local.h"

#include "common/json.h"
#include "common/png.h"
#include "platform/clock.h"
#include "runtime/present/display_fit.h"
#include "runtime/present/screenshot_queue.h"
#include "runtime/present/video_telemetry.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/osd.h"

#include <SDL3/SDL.h>
#include <cmath>

namespace {

struct Box { // in window pixels
    int x, y, w, h;
};

// A picture from memory, and the image that it was uploaded to.
struct Picture {
    VulkanImage image;
    VkDescriptorSet set;
    int w, h;
};
Picture s_movie, s_text, s_bar, s_rewind, s_menu;

struct Shown {
    enum { NOTHING, BLANK, VRAM, WIDE, MEMORY } kind;
    int x, y, w, h;
    ScreenPart part;
    bool smooth, is_43;
};
Shown s_last;
VkDescriptorSet s_scene[FRAMES_IN_FLIGHT]; // the picture that the guest shows

VkPerfRecord s_perf_ring[256];
u32 s_perf_head;

// --- Pictures from memory ---

bool send(Picture& p, const u32* pixels, int w, int h) {
    if (!p.image.image || p.w != w || p.h != h) {
        if (p.image.image) vk_submit_and_wait();
        destroy_image(p.image);
        constexpr VkImageUsageFlags USAGE = VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_SAMPLED_BIT;
        if (!make_image(VK_FORMAT_B8G8R8A8_UNORM, u32(w), u32(h), USAGE, VK_IMAGE_ASPECT_COLOR_BIT, &p.image)) {
            destroy_image(p.image);
            return false;
        }
        if (!p.set) p.set = make_image_set(nullptr, nullptr);
        if (p.set) point_set_at(p.set, p.image.view, g_vktargets.linear);
        p.w = w, p.h = h;
    }
    const Staging staging = make_staging(VkDeviceSize(w) * VkDeviceSize(h) * 4);
    if (!staging.map || !p.set) return false;
    std::copy_n(pixels, size_t(w) * size_t(h), static_cast<u32*>(staging.map));
    VkBufferImageCopy region = {};
    region.bufferOffset = staging.offset;
    region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.imageExtent = {u32(w), u32(h), 1};
    img_to(p.image, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdCopyBufferToImage(vk_commands(), staging.buffer, p.image.image, p.image.layout, 1, &region);
    img_to(p.image, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    return true;
}

// --- Drawing in the window ---

struct Part {
    float left = 0, top = 0, right = 1, bottom = 1;
};

void draw(VkDescriptorSet set, const Part& part, const Box& to, bool overlay, float gain = 1) {
    const VkCommandBuffer cb = vk_commands();
    const VkViewport viewport = {float(to.x), float(to.y), float(to.w), float(to.h), 0, 1};
    const VramRect inside =
        vram_rect(to.x, to.y, to.w, to.h).clipped(vram_rect(0, 0, int(g_vk.extent.width), int(g_vk.extent.height)));
    if (!inside.valid()) return;
    const VkRect2D scissor = {{inside.x0, inside.y0}, {u32(inside.width()), u32(inside.height())}};
    p_vkCmdBindPipeline(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, g_vk.present_pipelines[overlay]);
    p_vkCmdSetViewport(cb, 0, 1, &viewport);
    p_vkCmdSetScissor(cb, 0, 1, &scissor);
    p_vkCmdBindDescriptorSets(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, g_vktargets.present_layout, 0, 1, &set, 0, nullptr);
    const struct {
        Part part;
        float gain;
    } push = {part, gain};
    p_vkCmdPushConstants(cb, g_vktargets.present_layout, VK_SHADER_STAGE_VERTEX_BIT | VK_SHADER_STAGE_FRAGMENT_BIT, 0,
                         sizeof push, &push);
    p_vkCmdDraw(cb, 3, 1, 0, 0);
}

Box letterbox(int num, int den, ScreenPart part) {
    const int w = int(g_vk.extent.width), h = int(g_vk.extent.height);
    const WindowRect r = display_fit_part(display_fit(w, h, num, den), part);
    return {r.x, h - r.y - r.h, r.w, r.h};
}

// --- Overlays: sent before the pass that draws them begins ---

struct Overlay {
    Picture* picture;
    Box to;
};

std::vector<Overlay> send_overlays() {
    std::vector<Overlay> overlays;
    const int w = int(g_vk.extent.width), h = int(g_vk.extent.height);
    const auto add = [&](Picture& p, const u32* pixels, int pw, int ph, const Box& to) {
        if (pixels && pw > 0 && ph > 0 && send(p, pixels, pw, ph)) overlays.push_back({&p, to});
    };
    const auto [rewind, menu, slide] = psx_host_overlay_images(w, h, true);
    const int high = std::max(h * rewind.h / 480, 8), visible = int(std::lround(float(high) * slide));
    add(s_rewind, rewind.pixels, rewind.w, rewind.h, {0, h - visible, w, high});
    add(s_menu, menu.pixels, menu.w, menu.h, {0, 0, w, h});

    static OsdImage s_text_image, s_bar_image;
    const auto [scale, margin, room] = host_osd_layout(w, h);
    if (host_osd_image(s_text_image, room))
        add(s_text, s_text_image.pixels, s_text_image.width, s_text_image.height,
            {margin, margin, s_text_image.width * scale, s_text_image.height * scale});
    if (host_osd_volume_image(s_bar_image)) {
        const int bw = s_bar_image.width * scale, bh = s_bar_image.height * scale;
        add(s_bar, s_bar_image.pixels, s_bar_image.width, s_bar_image.height,
            {std::max(w - margin - bw, margin), std::max((h - bh) / 2, margin), bw, bh});
    }
    return overlays;
}

// --- One picture ---

void renew_swapchain() {
    vk_submit_and_wait();
    release_swapchain();
    create_swapchain();
}

// Returns true if the window's size has changed. Not every driver reports this itself.
bool window_has_changed() {
    int w = 0, h = 0;
    SDL_GetWindowSizeInPixels(g_vk.window, &w, &h);
    return w != g_vk.window_w || h != g_vk.window_h;
}

// Returns the index of the image to draw into, or -1 if there is none for now.
int acquire() {
    if (g_vk.swapchain && window_has_changed()) renew_swapchain();
    if (!g_vk.swapchain && (!create_swapchain() || !g_vk.swapchain)) return -1;
    vk_commands();
    u32 index = 0;
    const u64 start = monotonic_ns();
    const VkResult result =
        p_vkAcquireNextImageKHR(g_vk.device, g_vk.swapchain, UINT64_MAX, vk_frame().acquired, VK_NULL_HANDLE, &index);
    g_vk.perf.acquire_us += u32((monotonic_ns() - start) / 1000);
    if (result == VK_SUCCESS || result == VK_SUBOPTIMAL_KHR) return int(index);
    if (result == VK_ERROR_OUT_OF_DATE_KHR) renew_swapchain();
    return -1;
}

void push_perf() {
    g_vk.perf.f = s_perf_head;
    g_vk.perf.qpc = monotonic_ns();
    s_perf_ring[s_perf_head++ % 256] = g_vk.perf;
    g_vk.perf = {};
}

Staging copy_window(u32 index) {
    const Staging to = make_staging(VkDeviceSize(g_vk.extent.width) * g_vk.extent.height * 4);
    if (!to.map) return {};
    VulkanImage window = {g_vk.images[index].image, nullptr, nullptr, VK_IMAGE_LAYOUT_PRESENT_SRC_KHR};
    VkBufferImageCopy region = {};
    region.bufferOffset = to.offset;
    region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.imageExtent = {g_vk.extent.width, g_vk.extent.height, 1};
    img_to(window, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    p_vkCmdCopyImageToBuffer(vk_commands(), window.image, window.layout, to.buffer, 1, &region);
    img_to(window, VK_IMAGE_LAYOUT_PRESENT_SRC_KHR);
    return to;
}

void write_screenshot(const char* path, const Staging& from) {
    if (!from.map) return present_shot_done(0);
    p_vkQueueWaitIdle(g_vk.queue);
    const size_t pixels = size_t(g_vk.extent.width) * g_vk.extent.height;
    std::vector<u8> rgb(pixels * 3);
    const bool bgr = g_vk.format == VK_FORMAT_B8G8R8A8_UNORM || g_vk.format == VK_FORMAT_B8G8R8A8_SRGB;
    const u8* p = static_cast<const u8*>(from.map);
    for (size_t i = 0; i < pixels; i++)
        for (size_t c = 0; c < 3; c++) rgb[3 * i + c] = p[4 * i + (bgr ? 2 - c : c)];
    present_shot_done(png_write(path, g_vk.extent.width, g_vk.extent.height, 3, rgb.data()));
}

void finish(u32 index) {
    char path[SHOT_PATH_BYTES];
    const bool shot = present_shot_take(path, sizeof path);
    const Staging copy = shot ? copy_window(index) : Staging{};
    FrameSlot& frame = vk_frame();
    p_vkEndCommandBuffer(vk_commands());
    const VkPipelineStageFlags stage = VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT;
    auto submit = vk_info<VkSubmitInfo>(VK_STRUCTURE_TYPE_SUBMIT_INFO);
    submit.waitSemaphoreCount = submit.signalSemaphoreCount = submit.commandBufferCount = 1;
    submit.pWaitSemaphores = &frame.acquired;
    submit.pWaitDstStageMask = &stage;
    submit.pCommandBuffers = &frame.commands;
    submit.pSignalSemaphores = &g_vk.images[index].rendered;
    p_vkResetFences(g_vk.device, 1, &frame.done);
    p_vkQueueSubmit(g_vk.queue, 1, &submit, frame.done);
    g_vk.perf.submit++;
    if (shot) write_screenshot(path, copy);

    psx_video_telemetry_compose(VIDEO_VULKAN, g_vk.scale, 0, 0, int(g_vk.extent.width), int(g_vk.extent.height), 0, 0);
    auto present = vk_info<VkPresentInfoKHR>(VK_STRUCTURE_TYPE_PRESENT_INFO_KHR);
    present.waitSemaphoreCount = present.swapchainCount = 1;
    present.pWaitSemaphores = &g_vk.images[index].rendered;
    present.pSwapchains = &g_vk.swapchain;
    present.pImageIndices = &index;
    const u64 start = monotonic_ns();
    const VkResult result = p_vkQueuePresentKHR(g_vk.queue, &present);
    g_vk.perf.present_us += u32((monotonic_ns() - start) / 1000);
    psx_video_telemetry_present(result == VK_SUCCESS || result == VK_SUBOPTIMAL_KHR);
    g_vk.frame++;
    g_vk.is_open = false;
    push_perf();
}

void show(const Shown& s) {
    if (s.kind != Shown::MEMORY) vk_flush_cpu_upload(); // movies are shown from memory, so their uploads to VRAM can wait
    flush_batches();
    const std::vector<Overlay> overlays = send_overlays();
    Surface* surface = s.kind == Shown::VRAM ? &g_vktargets.vram : nullptr;
    if (s.kind == Shown::WIDE) surface = wide_picture(s.x, s.y, s.h);
    const int index = acquire();
    if (index < 0) return vk_submit_and_wait(); // otherwise the recorded commands would pile up
    VulkanImage* picture = surface ? &surface->color : s.kind == Shown::MEMORY ? &s_movie.image : nullptr;
    VkDescriptorSet& scene = s_scene[g_vk.frame % FRAMES_IN_FLIGHT];
    if (!scene) scene = make_image_set(nullptr, nullptr);
    if (picture && scene) {
        point_set_at(scene, picture->view, s.smooth ? g_vktargets.linear : g_vktargets.nearest);
        img_to(*picture, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    }
    Box box = letterbox(s.is_43 ? 4 : g_vk.aspect_num, s.is_43 ? 3 : g_vk.aspect_den, s.part);
    if (s.kind == Shown::WIDE && wide_width() == VRAM_W) { // the widest surface possible may be narrower than requested
        const int core = wide_width() - 2 * wide_margin();
        box = letterbox(4 * wide_width(), 3 * (core > 0 ? core : wide_width()), s.part);
    }

    auto info = vk_info<VkRenderPassBeginInfo>(VK_STRUCTURE_TYPE_RENDER_PASS_BEGIN_INFO);
    const VkClearValue black = {{{0, 0, 0, 1}}};
    info.renderPass = g_vk.present_pass;
    info.framebuffer = g_vk.images[u32(index)].framebuffer;
    info.renderArea.extent = g_vk.extent;
    info.clearValueCount = 1;
    info.pClearValues = &black;
    p_vkCmdBeginRenderPass(vk_commands(), &info, VK_SUBPASS_CONTENTS_INLINE);
    if (picture && scene) {
        Part part;
        if (surface) {
            const float columns = float(surface->columns), rows = VRAM_H;
            part = {float(s.x) / columns, float(s.y) / rows, float(s.x + s.w) / columns, float(s.y + s.h) / rows};
            if (s.kind == Shown::WIDE) part.left = 0, part.right = 1;
        }
        draw(scene, part, box, false, surface ? 1 / (31 * color_step()) : 1);
    }
    for (const Overlay& overlay : overlays) draw(overlay.picture->set, {}, overlay.to, true);
    p_vkCmdEndRenderPass(vk_commands());
    host_osd_present_done();
    s_last = s;
    finish(u32(index));
}

} // namespace

int vk_renderer_present_vram(int x, int y, int w, int h, ScreenPart part, int smooth, int force_4_3) {
    if (!g_vk.ready) return 0;
    show({Shown::VRAM, x, y, w, h, part, smooth != 0, force_4_3 != 0});
    return 1;
}

int vk_renderer_present_wide(int base_x, int y, int h, ScreenPart part, int smooth) {
    if (!g_vk.ready || !wide_surface_of(base_x)) return 0;
    show({Shown::WIDE, base_x, y, 0, h, part, smooth != 0, false});
    return 1;
}

void vk_renderer_present_cpu(const u32* pixels, int w, int h, ScreenPart part, int smooth, int force_4_3) {
    if (!g_vk.ready) return;
    if (!pixels || w <= 0 || h <= 0 || !send(s_movie, pixels, w, h)) return vk_renderer_present_blank();
    show({Shown::MEMORY, 0, 0, w, h, part, smooth != 0, force_4_3 != 0});
}

void vk_renderer_present_blank() {
    if (g_vk.ready) show({Shown::BLANK, 0, 0, 0, 0, {}, false, false});
}

int vk_renderer_present_again() {
    if (!g_vk.ready || s_last.kind == Shown::NOTHING || s_last.kind == Shown::BLANK) return 0;
    show(s_last);
    return 1;
}

void present_free_pictures() {
    for (Picture* p : {&s_movie, &s_text, &s_bar, &s_rewind, &s_menu}) {
        destroy_image(p->image);
        *p = {};
    }
    std::fill_n(s_scene, FRAMES_IN_FLIGHT, VkDescriptorSet{});
    s_last = {};
}

int vk_perf_json(char* text, int size, u32 max_frames) {
    const u32 count = std::min({s_perf_head, max_frames, 256u});
    JsonText json(text, size_t(size));
    json.raw("[");
    for (u32 i = 0; i < count && int(json.length()) < size - 256; i++) {
        const VkPerfRecord& r = s_perf_ring[(s_perf_head - count + i) % 256];
        json.format("%s{\"f\":%u,\"qpc\":%llu,\"wait_us\":%u,\"acquire_us\":%u,\"present_us\":%u,\"alloc\":%u,\"alloc_kb\":%u,"
                    "\"oneshot\":%u,\"submit\":%u,\"sync\":%u,\"pack\":%u,\"blit\":%u,\"upload\":%u,\"copy\":%u,\"geo\":%u,"
                    "\"tex\":%u,\"wide\":%u,\"wclr\":%u}",
                    i ? "," : "", r.f, (unsigned long long)r.qpc, r.wait_us, r.acquire_us, r.present_us, r.alloc, r.alloc_kb,
                    r.oneshot, r.submit, r.sync, r.pack, r.blit, r.upload, r.copy, r.geo, r.tex, r.wide, r.wclr);
    }
    json.raw("]");
    return int(json.length());
}
