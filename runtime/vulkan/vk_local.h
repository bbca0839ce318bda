// Declarations shared by the Vulkan renderer's files.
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

// Memory for copies to and from the graphics card. It is valid until vk_open() begins new commands. `map` is null if no memory
// is left.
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
    // Signaled when the image has been drawn. This isn't part of FrameSlot, because the display may still be waiting for it
    // when the slot is used again.
    VkSemaphore rendered;
};

// Measurements of one frame, as in vk_perf_json.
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
    u32 frame;    // number of frames submitted so far
    bool is_open; // true while the slot's commands are being recorded

    VkSwapchainKHR swapchain;
    VkFormat format;
    VkExtent2D extent;
    int window_w, window_h; // size of the window when the swapchain was created
    std::vector<SwapchainImage> images;
    VkRenderPass present_pass;
    VkPipeline present_pipelines[2]; // for pictures, and for what is drawn over them

    int present_mode = 1; // requested swap interval; 0 means no vsync
    int aspect_num = 4, aspect_den = 3;
    int scale = 1;
    bool ready; // true when everything has been created
    VkPerfRecord perf;
};
extern Vulkan g_vk;

bool vk_failed(const char* what); // logs the error, and returns false
FrameSlot& vk_frame();
// Starts the current frame if necessary. Its commands, vertices and staging memory can be written afterwards.
void vk_open();
// Returns the command buffer for everything except drawing into surfaces. Ends the drawing into the current surface.
VkCommandBuffer vk_commands();
// Submits the commands and waits for them, for example because the vertex buffers are full in the middle of a frame.
void vk_submit_and_wait();
void img_to(VulkanImage& image, VkImageLayout layout);
bool create_swapchain();
void release_swapchain();

// --- Vertices (vk_draw.cpp) ---

struct VulkanFlatVertex {
    float x, y, color[4];
    u16 semi, dithered; // blending mode + 1, or 0 for opaque shapes
};
struct VulkanTexturedVertex {
    float x, y, u, v;
    u8 color[4];
    u16 source[4]; // positions of the texture page and the palette in VRAM
    i16 limits[4]; // lowest and highest texel that may be sampled
    u8 kind[4];    // explained in shaders/textured.frag
    u32 window;    // texture window, in the format of the console's command
    float weight;  // 0 if there is no perspective
};
constexpr u32 VERTICES = 65536; // number of vertices of each kind per frame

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

// VRAM at the internal scale, or a wide picture.
struct Surface {
    VulkanImage color, stencil;
    VkFramebuffer framebuffer;
    int columns;            // in native pixels
    VramRect mask_outdated; // area in which the stencil lacks mask bits
};

struct Targets {
    Surface vram;
    // VRAM's words, which textures are read from. Below them is what CardUploads has put aside.
    VulkanImage raw;
    VulkanImage scratch; // a copy of the scaled picture
    VkRenderPass pass;
    VkSampler nearest, linear;
    VkDescriptorSetLayout one_image;
    VkDescriptorPool pool;
    VkDescriptorSet raw_set, scratch_set;
    VkPipelineLayout draw_layout, present_layout;
    VulkanBuffer flat[FRAMES_IN_FLIGHT], textured[FRAMES_IN_FLIGHT]; // vertex buffers
};
extern Targets g_vktargets;

bool create_render_targets();
void destroy_render_targets();
bool make_surface(Surface* out, int columns);
void destroy_surface(Surface& surface);
VkDescriptorSet make_image_set(VkImageView view, VkSampler sampler);
void point_set_at(VkDescriptorSet set, VkImageView view, VkSampler sampler);
bool create_present_pipelines(); // for the format of the swapchain

// Selects the surface to draw into until vk_commands() is called. Only `area`, in the surface's native pixels, is drawn into.
void draw_into(Surface& surface, const VramRect& area);
void end_surface();
// Selects how to draw what follows. `check` skips pixels that have the mask bit. `set` sets the mask bit. `no_color` leaves the
// colors unchanged.
void use_pipeline(PipelineKind kind, BatchBlending blending, bool check, bool set, bool no_color = false);
DrawPush push_for(const Surface& surface);
void push_draw(const DrawPush& push, u32 first, u32 count);
void clear_surface(Surface& surface, const VramRect& rect, u16 color); // also clears the mask bits
float color_step();                                                    // distance between two 5-bit colors in surfaces

// --- VRAM (vk_vram.cpp) ---

void vk_vram_init(u16* vram);
void vk_up_add(const VramRect& rect); // call when this area of VRAM has changed other than by drawing
void vk_flush_cpu_upload();
extern CardUploads g_vk_uploads;
// Must be called after drawing into this area, because the card's raw words are outdated then.
void note_drawn(const VramRect& rect);
TexelsMoved refresh_textures(const VramRect& texels, const VramRect& palette); // updates the card's raw words in both areas
void refresh_mask_stencil(Surface& surface);
void vk_make_copies(); // makes all pending copies

// --- Drawing (vk_draw.cpp) ---

void flush_triangles();
void flush_batches(); // draws the pending triangles, and makes all pending copies
bool textured_batch_waits();
// Adds six flat vertices for each rectangle, and returns the number of the first one. Must be called while no batch is pending.
u32 add_rects(const std::vector<VramRect>& rects);
// Draws the batches that wait for wide surfaces. Returns false if there were none.
bool draw_pending_wide();
void forget_vertices(); // call when new commands begin, because their buffers are empty
struct DrawState {
    bool filter;
    bool accurate = true;     // true if colors blend in the console's steps of 5 bits
    VramRect area = ALL_VRAM; // drawing area of everything that is pending
};
extern DrawState g_vkdraw;

// --- Wide surfaces (vk_wide.cpp) ---

struct WideTarget {
    Surface* surface;    // null if there is no current surface
    int shift;           // added to a column of VRAM to get the surface's column
    VramRect area;       // the visible part, in the surface's columns
    float widen, center; // how much backdrops are stretched, and around which column of VRAM
};
WideTarget wide_target();
// Returns true if these columns span the console's picture in the current wide surface.
bool vk_wide_covered_by(int x, int w);
Surface* wide_surface_of(int base_x);
// Like wide_surface_of(), but first copies the middle of the surface from VRAM if necessary.
Surface* wide_picture(int base_x, int y, int h);
// Copies rectangles of VRAM's surface to the wide ones. Needed after uploads, fills and copies.
void vk_wide_update(const std::vector<VramRect>& rects);
// Returns the part of VRAM that has to be up to date before `box` is drawn.
VramRect vk_wide_drawn_over(const VramRect& box);
int wide_width();
int wide_margin();
void wide_free_all();

void present_free_pictures(); // in vk_present.cpp
