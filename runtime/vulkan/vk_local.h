// What the Vulkan renderer's files share.
#pragma once

#include "runtime/render/card_rules.h"
#include "runtime/render/card_uploads.h"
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

// Memory for copies to and from the card, valid until the current frame is done. `map` is null if there is none left.
struct Staging {
    VkBuffer buffer;
    VkDeviceSize offset;
    void* map;
};
Staging make_staging(VkDeviceSize size);
struct StagingBlock : VulkanBuffer {
    VkDeviceSize used;
};

// --- The device (vk_device.cpp) ---

struct FrameSlot {
    VkCommandPool pool;
    VkCommandBuffer commands;
    VkSemaphore acquired;
    VkFence done;
    std::vector<StagingBlock> staging;
};

struct SwapchainImage {
    VkImage image;
    VkImageView view;
    VkFramebuffer framebuffer;
    VkSemaphore rendered; // the display may wait for it longer than a frame's slot is in use
};

// One frame's figures, as in vk_perf_json.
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
    int window_w, window_h; // when the swapchain was created
    std::vector<SwapchainImage> images;
    VkRenderPass present_pass;
    VkPipeline present_pipelines[2]; // pictures, and what is drawn over them

    int present_mode = 1; // as requested; 0: without vsync
    int aspect_num = 4, aspect_den = 3;
    int scale = 1;
    bool ready; // everything was created
    VkPerfRecord perf;
};
extern Vulkan g_vk;

bool vk_failed(const char* what); // logs it and returns false
FrameSlot& vk_frame();
void vk_open();                // starts this frame, if necessary: its commands, vertices and staging can be written
VkCommandBuffer vk_commands(); // for everything except drawing into surfaces, which this ends
void vk_submit_and_wait();     // when something has run out in the middle of a frame
void img_to(VulkanImage& image, VkImageLayout layout);
bool create_swapchain();
void release_swapchain();

// --- Vertices (vk_draw.cpp) ---

struct VulkanFlatVertex {
    float x, y, color[4];
    u16 semi, dithered; // blending mode + 1, 0 opaque
};
struct VulkanTexturedVertex {
    float x, y, u, v;
    u8 color[4];
    u16 source[4]; // page and palette
    i16 limits[4]; // lowest and highest texel
    u8 kind[4];    // colors of the page, raw, blending mode + 1, dithered (bit 0) and squeezed (1)
    u32 window;    // texture window, in the format of the console's command
    float weight;  // 0: no perspective
};
constexpr u32 VERTICES = 65536; // of each kind, per frame

// --- What is drawn into (vk_targets.cpp) ---

enum PipelineKind { DRAW_FLAT, DRAW_TEXTURED, DRAW_FILTERED, DRAW_WORDS, DRAW_COPY, DRAW_REPEATED_COPY, PIPELINE_KINDS };

// The shaders' push constants.
struct DrawPush {
    float bias_x, bias_y, shift, half_width;
    i32 box[4];
    std::array<float, 4> repeat;
    i32 source_x, source_y, scale;
    i32 pass, set_mask, check_mask, accurate;
    float widen, center;
};

struct Surface { // VRAM at the internal scale, or a wide one
    VulkanImage color, stencil;
    VkFramebuffer framebuffer;
    int columns;            // native pixels
    VramRect mask_outdated; // the stencil lacks mask bits there
};

struct Targets {
    Surface vram;
    VulkanImage raw;     // VRAM's words, for textures, and below them what CardUploads puts aside
    VulkanImage scratch; // a copy of the scaled picture
    VkRenderPass pass;
    VkSampler nearest, linear;
    VkDescriptorSetLayout one_image;
    VkDescriptorPool pool;
    VkDescriptorSet raw_set, scratch_set;
    VkPipelineLayout draw_layout, present_layout;
    VulkanBuffer flat[FRAMES_IN_FLIGHT], textured[FRAMES_IN_FLIGHT]; // vertices
};
extern Targets g_vktargets;

bool create_render_targets();
void destroy_render_targets();
bool make_surface(Surface* out, int columns);
void destroy_surface(Surface& surface);
VkDescriptorSet make_image_set(VkImageView view, VkSampler sampler);
void point_set_at(VkDescriptorSet set, VkImageView view, VkSampler sampler);
bool create_present_pipelines(); // for the swapchain's format

// Draws go to this surface from now on, within `area` in its native pixels, until vk_commands() is called.
void draw_into(Surface& surface, const VramRect& area);
void end_surface();
// Selects how to draw what follows. `check`: skips pixels that have the mask bit; `set`: sets it; no_color: changes nothing
// else.
void use_pipeline(PipelineKind kind, BatchBlending blending, bool check, bool set, bool no_color = false);
DrawPush push_for(const Surface& surface);
void push_draw(const DrawPush& push, u32 first, u32 count);
void clear_surface(Surface& surface, const VramRect& rect, u16 color); // mask bits as well
float color_step();                                                    // of 5-bit colors in surfaces

// --- VRAM (vk_vram.cpp) ---

void vk_vram_init(u16* vram);
void vk_up_add(const VramRect& rect); // VRAM has changed there other than by drawing
void vk_flush_cpu_upload();
extern CardUploads g_vk_uploads;
void note_drawn(const VramRect& rect); // call after drawing there, which outdates the card's raw words
TexelsMoved refresh_textures(const VramRect& texels, const VramRect& palette); // updates the raw words there
void refresh_mask_stencil(Surface& surface);
void vk_make_copies(); // all that are pending

// --- Drawing (vk_draw.cpp) ---

void flush_triangles();
void flush_batches(); // copies as well
bool textured_batch_waits();
u32 add_rects(const std::vector<VramRect>& rects); // adds six flat vertices each while no batch is pending; returns the first
bool draw_pending_wide();                          // draws the batches that wait for wide surfaces; false: there were none
void forget_vertices();                            // a new frame's buffers are empty
struct DrawState {
    bool filter;
    bool accurate = true;     // colors blend in the console's steps of 5 bits
    VramRect area = ALL_VRAM; // of all that is pending
};
extern DrawState g_vkdraw;

// --- Wide surfaces (vk_wide.cpp) ---

struct WideTarget {
    Surface* surface;    // null: none is current
    int shift;           // from VRAM's columns to the surface's
    VramRect area;       // visible, in the surface's columns
    float widen, center; // for backdrops: how much they are stretched, and around which column of VRAM
};
WideTarget wide_target();
bool vk_wide_covered_by(int x, int w); // these columns span the console's picture in the current wide surface
Surface* wide_surface_of(int base_x);
Surface* wide_picture(int base_x, int y, int h);         // the same, after copying its middle from VRAM if necessary
void vk_wide_update(const std::vector<VramRect>& rects); // copies VRAM's surface to wide ones after uploads, fills and copies
VramRect vk_wide_drawn_over(const VramRect& box);        // the part of VRAM that has to be up to date before `box` is drawn
int wide_width();
int wide_margin();
void wide_free_all();

void present_free_pictures(); // vk_present.cpp
