// What the Vulkan renderer's files share.
#pragma once

#include "runtime/gpu/gpu.h"
#include "runtime/vulkan/vk_functions.h"
#include "runtime/vulkan/vk_renderer.h"

#include <algorithm>
#include <vector>

constexpr u32 FRAMES_IN_FLIGHT = 2, MAX_SCALE_VK = 4;

// --- Memory (vk_memory.cpp) ---

struct VulkanImage {
    VkImage image;
    VkDeviceMemory memory;
    VkImageView view;
    VkImageLayout layout;
};
struct VulkanBuffer {
    VkBuffer buffer;
    VkDeviceMemory memory;
    void* map;
    VkDeviceSize size;
};
int make_image(VkFormat format, u32 width, u32 height, VkImageUsageFlags usage, VkImageAspectFlags aspect, VulkanImage* out);
void destroy_image(VulkanImage& image);
int create_buffer_mapped(VkDeviceSize size, VkBufferUsageFlags usage, VulkanBuffer* out);
void destroy_buffer(VulkanBuffer& buffer);
// Memory for copies to the card; it comes back by itself when the frame that used it is done. Null: none left.
VulkanBuffer* make_staging(VkDeviceSize size);
void staging_release(struct FrameSlot& frame);
void staging_free_all();

struct Rect { // VRAM pixels, inclusive
    int x0, y0, x1, y1;
    bool empty() const { return x1 < x0 || y1 < y0; }
    int w() const { return x1 - x0 + 1; }
    int h() const { return y1 - y0 + 1; }
    bool meets(const Rect& o) const { return x0 <= o.x1 && o.x0 <= x1 && y0 <= o.y1 && o.y0 <= y1; }
    bool contains(const Rect& o) const { return x0 <= o.x0 && y0 <= o.y0 && x1 >= o.x1 && y1 >= o.y1; }
    Rect with(const Rect& o) const {
        if (empty()) return o;
        return {std::min(x0, o.x0), std::min(y0, o.y0), std::max(x1, o.x1), std::max(y1, o.y1)};
    }
    Rect clipped(const Rect& o) const {
        return {std::max(x0, o.x0), std::max(y0, o.y0), std::min(x1, o.x1), std::min(y1, o.y1)};
    }
};
constexpr Rect ALL_OF_VRAM = {0, 0, int(VRAM_WIDTH) - 1, int(VRAM_HEIGHT) - 1}, NOWHERE = {0, 0, -1, -1};

// --- The device (vk_device.cpp) ---

struct FrameSlot {
    VkCommandPool pool;
    VkCommandBuffer commands;
    VkSemaphore acquired;
    VkFence done;
    std::vector<VulkanBuffer*> staging;
};

struct SwapchainImage {
    VkImage image;
    VkImageView view;
    VkFramebuffer framebuffer;
    VkSemaphore rendered; // the display may wait for it longer than a frame's slot is in use
};

// One frame's figures, as vk_perf_json tells them.
struct VkPerfRecord {
    u32 f, reserved;
    u64 qpc;
    u32 wait_us, acquire_us, present_us, alloc, alloc_kb, oneshot, submit, sync, pack, blit, upload, copy, geo, tex, wide, wclr;
};
static_assert(sizeof(VkPerfRecord) == 80);

struct Vulkan {
    SDL_Window* window;
    VkInstance instance;
    VkSurfaceKHR surface;
    VkPhysicalDevice physical;
    u32 queue_family;
    VkPhysicalDeviceMemoryProperties memory;
    VkDevice device;
    VkQueue queue;
    FrameSlot frames[FRAMES_IN_FLIGHT];
    u32 frame;    // frames submitted
    bool is_open; // the slot's commands are being recorded

    VkSwapchainKHR swapchain;
    VkFormat format;
    VkExtent2D extent;
    int window_w, window_h; // when it was made
    std::vector<SwapchainImage> images;
    VkRenderPass present_pass;
    VkPipeline present_pipeline;

    int present_mode = 1; // as asked for: 0 doesn't wait
    int aspect_num = 4, aspect_den = 3;
    int scale = 1;
    bool ready; // everything below exists too
    VkPerfRecord perf;
};
extern Vulkan g_vk;

bool vk_failed(const char* what); // says so; false
FrameSlot& vk_frame();
VkCommandBuffer vk_commands(); // what this frame's work is recorded into
void vk_submit_and_wait();     // when something has run out in the middle of a frame
void img_to(VulkanImage& image, VkImageLayout layout);
bool create_swapchain();
void release_swapchain();

// --- Vertices (vk_draw.cpp) ---

struct FlatVertex {
    float x, y, color[4];
};
struct TexturedVertex {
    float x, y, u, v, color[4];
    i32 page_x, page_y, clut_x, clut_y;
    i32 colors, raw;
    i32 limits[4]; // lowest and highest texel
    float weight;  // 0: no perspective
};
constexpr u32 FLAT_VERTICES = 65536, TEXTURED_VERTICES = 49152; // a frame has room for

// --- What is drawn into (vk_targets.cpp) ---

enum PipelineKind { DRAW_FLAT, DRAW_TEXTURED, DRAW_BLIT, PIPELINE_KINDS };
enum MaskTest { MASK_WRITE, MASK_TEST, MASK_TEST_AND_SET, MASK_TESTS };

// The shaders' push constants.
struct DrawPush {
    float bias, shift, half_width;
    i32 pass;
    i32 box[4], window[4];
    i32 set_mask, filtered;
    float widen, center;
};

struct Surface { // VRAM at the internal scale, or a wide one
    VulkanImage color, stencil;
    VkFramebuffer framebuffer;
    int columns;      // native pixels
    bool mask_behind; // the stencil doesn't know all mask bits
};

struct Targets {
    Surface vram;
    VulkanImage raw;     // VRAM's words, for textures
    VulkanImage upload;  // 15-bit pixels as colours, on their way into the surfaces
    VulkanImage scratch; // a copy of the scaled picture
    VkRenderPass pass;
    VkSampler nearest, linear;
    VkDescriptorSetLayout one_image;
    VkDescriptorPool pool;
    VkDescriptorSet raw_set, upload_set, scratch_set;
    VkPipelineLayout draw_layout, present_layout;
    VulkanBuffer flat[FRAMES_IN_FLIGHT], textured[FRAMES_IN_FLIGHT]; // vertices
};
extern Targets g_targets;

bool create_render_targets();
void destroy_render_targets();
bool make_surface(Surface* out, int columns);
void destroy_surface(Surface& surface);
// semi: 0 opaque, 1 to 4 the console's blend modes. no_color: only the stencil changes.
VkPipeline get_pipeline(PipelineKind kind, int semi, MaskTest mask, bool no_color);
VkDescriptorSet make_image_set(VkImageView view, VkSampler sampler);
void point_set_at(VkDescriptorSet set, VkImageView view, VkSampler sampler);
bool create_present_pipeline(); // for the swapchain's format

// Between the two, batches can be drawn into the surface. `area` is in its own native pixels, and inside.
void begin_surface(Surface& surface, const Rect& area);
void end_surface();
float pixel_bias();

// --- VRAM (vk_vram.cpp) ---

void vk_vram_init(u16* vram);
void up_add(Rect rect);                           // the guest's memory changed without drawing
void up_add_transfer(int x, int y, int w, int h); // the same, around VRAM's edges
void vk_flush_cpu_upload();
void note_drawn(const Rect& rect);         // by both renderers: raw words are behind
void refresh_textures(const Rect& needed); // brings them up to date there
void refresh_mask_stencil(Surface& surface);
void draw_blit(VkDescriptorSet image, DrawPush push, bool only_mask); // a picture into the surface that is open

// --- Drawing (vk_draw.cpp) ---

void flush_batches();
void forget_vertices(); // a new frame's buffers are empty
struct DrawState {
    Rect area = ALL_OF_VRAM;
    bool semi, mask_set, mask_check, filter;
    int semi_mode;
    i32 window[4]; // texture window: mask x, y, offset x, y
    u8 red = 128, green = 128, blue = 128;
    bool raw_texture;
    // Belong to the next triangle alone.
    bool has_position, has_weight;
    float x[3], y[3], weight[3];
};
extern DrawState g_vkdraw;

// --- Wide surfaces (vk_wide.cpp) ---

struct WideTarget {
    Surface* surface;    // null: none is current
    int shift;           // from VRAM's columns to the surface's
    Rect area;           // visible, in the surface's columns
    float widen, center; // for backdrops: how much farther from the middle, which is a column of VRAM
};
WideTarget wide_target();
Surface* wide_surface_of(int base_x);
int wide_width();
int wide_margin();
void wide_free_all();

void present_free_pictures(); // vk_present.cpp
