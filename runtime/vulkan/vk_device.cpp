// Creates the Vulkan renderer's device and swapchain, and records and submits the commands of a frame.
#include "runtime/vulkan/vk_local.h"

#include "common/log.h"
#include "platform/clock.h"

#include <SDL3/SDL.h>
#include <SDL3/SDL_vulkan.h>
#include <utility>

Vulkan g_vk;

#define VK_DEFINE(name) PFN_##name p_##name;
VK_DEFINE(vkCreateInstance)
VK_INSTANCE_FUNCTIONS(VK_DEFINE)
VK_DEVICE_FUNCTIONS(VK_DEFINE)
#undef VK_DEFINE

bool vk_failed(const char* what) {
    log_plain_error("psxtovel: vulkan: %s", what);
    return false;
}

// --- Start ---

static bool create_instance() {
    if (!SDL_Vulkan_LoadLibrary(nullptr)) return vk_failed("SDL_Vulkan_LoadLibrary failed (no Vulkan ICD?)");
    const auto get = reinterpret_cast<PFN_vkGetInstanceProcAddr>(SDL_Vulkan_GetVkGetInstanceProcAddr());
    if (!get) return vk_failed("no vkGetInstanceProcAddr from SDL");
    p_vkCreateInstance = reinterpret_cast<PFN_vkCreateInstance>(get(nullptr, "vkCreateInstance"));
    if (!p_vkCreateInstance) return vk_failed("missing vkCreateInstance");

    Uint32 count = 0;
    const char* const* extensions = SDL_Vulkan_GetInstanceExtensions(&count);
    if (!extensions) return vk_failed("SDL_Vulkan_GetInstanceExtensions failed");
    auto application = vk_info<VkApplicationInfo>(VK_STRUCTURE_TYPE_APPLICATION_INFO);
    application.pApplicationName = "psxtovel";
    application.apiVersion = VK_API_VERSION_1_1;
    auto info = vk_info<VkInstanceCreateInfo>(VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO);
    info.pApplicationInfo = &application;
    info.enabledExtensionCount = std::min(count, 16u);
    info.ppEnabledExtensionNames = extensions;
    if (p_vkCreateInstance(&info, nullptr, &g_vk.instance) != VK_SUCCESS) return vk_failed("vkCreateInstance failed");
#define GET(name)                                                                                                              \
    p_##name = reinterpret_cast<PFN_##name>(get(g_vk.instance, #name));                                                        \
    if (!p_##name) return vk_failed("missing " #name);
    VK_INSTANCE_FUNCTIONS(GET)
#undef GET
    return true;
}

// Returns the first queue family that can both draw and present, or -1 if there is none.
static int queue_family_of(VkPhysicalDevice device) {
    VkQueueFamilyProperties families[16];
    u32 count = 16;
    p_vkGetPhysicalDeviceQueueFamilyProperties(device, &count, families);
    for (u32 i = 0; i < count; i++) {
        VkBool32 shows = VK_FALSE;
        p_vkGetPhysicalDeviceSurfaceSupportKHR(device, i, g_vk.surface, &shows);
        if ((families[i].queueFlags & VK_QUEUE_GRAPHICS_BIT) && shows) return int(i);
    }
    return -1;
}

static bool pick_device() {
    VkPhysicalDevice devices[8];
    u32 count = 8;
    const VkResult result = p_vkEnumeratePhysicalDevices(g_vk.instance, &count, devices);
    if ((result != VK_SUCCESS && result != VK_INCOMPLETE) || !count) return vk_failed("no Vulkan physical devices");
    int best = 0;
    VkPhysicalDeviceProperties chosen = {};
    for (u32 i = 0; i < count; i++) {
        VkPhysicalDeviceProperties properties;
        p_vkGetPhysicalDeviceProperties(devices[i], &properties);
        const int family = queue_family_of(devices[i]);
        const int score = family < 0 ? 0 : properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU ? 2 : 1;
        if (score <= best) continue;
        best = score;
        chosen = properties;
        g_vk.physical = devices[i];
        g_vk.queue_family = u32(family);
    }
    if (!best) return vk_failed("no graphics+present queue family");
    p_vkGetPhysicalDeviceMemoryProperties(g_vk.physical, &g_vk.memory);
    log_plain_error("psxtovel: vulkan: device = %s", chosen.deviceName);
    return true;
}

static bool create_device() {
    const float priority = 1;
    auto queue = vk_info<VkDeviceQueueCreateInfo>(VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO);
    queue.queueFamilyIndex = g_vk.queue_family;
    queue.queueCount = 1;
    queue.pQueuePriorities = &priority;
    const char* const extension = VK_KHR_SWAPCHAIN_EXTENSION_NAME;
    auto info = vk_info<VkDeviceCreateInfo>(VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO);
    info.queueCreateInfoCount = 1;
    info.pQueueCreateInfos = &queue;
    info.enabledExtensionCount = 1;
    info.ppEnabledExtensionNames = &extension;
    VkPhysicalDeviceFeatures features = {};
    features.dualSrcBlend = VK_TRUE;
    info.pEnabledFeatures = &features;
    if (p_vkCreateDevice(g_vk.physical, &info, nullptr, &g_vk.device) != VK_SUCCESS) return vk_failed("vkCreateDevice failed");
#define GET(name)                                                                                                              \
    p_##name = reinterpret_cast<PFN_##name>(p_vkGetDeviceProcAddr(g_vk.device, #name));                                        \
    if (!p_##name) return vk_failed("missing " #name);
    VK_DEVICE_FUNCTIONS(GET)
#undef GET
    p_vkGetDeviceQueue(g_vk.device, g_vk.queue_family, 0, &g_vk.queue);
    return true;
}

static bool create_frames() {
    for (FrameSlot& frame : g_vk.frames) {
        const VkCommandPoolCreateInfo pool = {VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO, nullptr,
                                              VK_COMMAND_POOL_CREATE_TRANSIENT_BIT, g_vk.queue_family};
        if (p_vkCreateCommandPool(g_vk.device, &pool, nullptr, &frame.pool) != VK_SUCCESS)
            return vk_failed("vkCreateCommandPool failed");
        const VkCommandBufferAllocateInfo commands = {VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO, nullptr, frame.pool,
                                                      VK_COMMAND_BUFFER_LEVEL_PRIMARY, 1};
        if (p_vkAllocateCommandBuffers(g_vk.device, &commands, &frame.commands) != VK_SUCCESS)
            return vk_failed("vkAllocateCommandBuffers failed");
        const VkSemaphoreCreateInfo semaphore = {VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO, nullptr, 0};
        const VkFenceCreateInfo fence = {VK_STRUCTURE_TYPE_FENCE_CREATE_INFO, nullptr, VK_FENCE_CREATE_SIGNALED_BIT};
        if (p_vkCreateSemaphore(g_vk.device, &semaphore, nullptr, &frame.acquired) != VK_SUCCESS ||
            p_vkCreateFence(g_vk.device, &fence, nullptr, &frame.done) != VK_SUCCESS)
            return vk_failed("sync object creation failed");
    }
    return true;
}

int vk_renderer_init_context(SDL_Window* window) {
    g_vk.window = window;
    if (!create_instance()) return 0;
    if (!SDL_Vulkan_CreateSurface(window, g_vk.instance, nullptr, &g_vk.surface))
        return vk_failed("SDL_Vulkan_CreateSurface failed");
    if (!pick_device() || !create_device() || !create_frames() || !create_render_targets() || !create_swapchain()) return 0;
    g_vk.ready = true;
    vk_up_add(ALL_VRAM);
    return 1;
}

void vk_renderer_shutdown() {
    if (g_vk.device) {
        p_vkDeviceWaitIdle(g_vk.device);
        g_vk.ready = false;
        release_swapchain();
        wide_free_all();
        present_free_pictures();
        destroy_render_targets();
        for (FrameSlot& frame : g_vk.frames) {
            for (StagingBlock& block : frame.staging) destroy_buffer(block);
            p_vkDestroySemaphore(g_vk.device, frame.acquired, nullptr);
            p_vkDestroyFence(g_vk.device, frame.done, nullptr);
            p_vkDestroyCommandPool(g_vk.device, frame.pool, nullptr);
            frame = {};
        }
        p_vkDestroyDevice(g_vk.device, nullptr);
    }
    if (g_vk.surface) p_vkDestroySurfaceKHR(g_vk.instance, g_vk.surface, nullptr);
    if (g_vk.instance) p_vkDestroyInstance(g_vk.instance, nullptr);
    g_vk = {};
}

void vk_renderer_set_display_aspect(int num, int den) {
    const bool valid = num > 0 && den > 0;
    g_vk.aspect_num = valid ? num : 4;
    g_vk.aspect_den = valid ? den : 3;
}

// --- Swapchain ---

void vk_renderer_set_present_mode(int interval) {
    if ((g_vk.present_mode != 0) == (interval != 0)) return;
    g_vk.present_mode = interval;
    if (!g_vk.ready) return;
    vk_submit_and_wait();
    release_swapchain();
    create_swapchain();
}

static VkSurfaceFormatKHR choose_format() {
    VkSurfaceFormatKHR formats[16] = {{VK_FORMAT_B8G8R8A8_UNORM, VK_COLOR_SPACE_SRGB_NONLINEAR_KHR}};
    u32 count = 16;
    p_vkGetPhysicalDeviceSurfaceFormatsKHR(g_vk.physical, g_vk.surface, &count, formats);
    for (u32 i = 0; i < count; i++)
        if (formats[i].format == VK_FORMAT_B8G8R8A8_UNORM && formats[i].colorSpace == VK_COLOR_SPACE_SRGB_NONLINEAR_KHR)
            return formats[i];
    return formats[0];
}

static VkPresentModeKHR choose_mode() {
    VkPresentModeKHR modes[8];
    u32 count = 8;
    p_vkGetPhysicalDeviceSurfacePresentModesKHR(g_vk.physical, g_vk.surface, &count, modes);
    const VkPresentModeKHR wanted = g_vk.present_mode ? VK_PRESENT_MODE_MAILBOX_KHR : VK_PRESENT_MODE_IMMEDIATE_KHR;
    return std::find(modes, modes + count, wanted) != modes + count ? wanted : VK_PRESENT_MODE_FIFO_KHR;
}

// Adds an image of the swapchain, with what is needed to draw to it.
static bool add_image(VkImage image) {
    SwapchainImage& made = g_vk.images.emplace_back(SwapchainImage{image, nullptr, nullptr, nullptr});
    auto view = vk_info<VkImageViewCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO);
    view.image = image;
    view.viewType = VK_IMAGE_VIEW_TYPE_2D;
    view.format = g_vk.format;
    view.subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
    auto framebuffer = vk_info<VkFramebufferCreateInfo>(VK_STRUCTURE_TYPE_FRAMEBUFFER_CREATE_INFO);
    framebuffer.renderPass = g_vk.present_pass;
    framebuffer.attachmentCount = 1;
    framebuffer.pAttachments = &made.view;
    framebuffer.width = g_vk.extent.width;
    framebuffer.height = g_vk.extent.height;
    framebuffer.layers = 1;
    const auto semaphore = vk_info<VkSemaphoreCreateInfo>(VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO);
    return p_vkCreateImageView(g_vk.device, &view, nullptr, &made.view) == VK_SUCCESS &&
           p_vkCreateFramebuffer(g_vk.device, &framebuffer, nullptr, &made.framebuffer) == VK_SUCCESS &&
           p_vkCreateSemaphore(g_vk.device, &semaphore, nullptr, &made.rendered) == VK_SUCCESS;
}

static bool make_swapchain() {
    VkSurfaceCapabilitiesKHR can;
    p_vkGetPhysicalDeviceSurfaceCapabilitiesKHR(g_vk.physical, g_vk.surface, &can);
    const VkSurfaceFormatKHR format = choose_format();
    g_vk.format = format.format;
    g_vk.extent = can.currentExtent;
    SDL_GetWindowSizeInPixels(g_vk.window, &g_vk.window_w, &g_vk.window_h);
    if (can.currentExtent.width == 0xFFFFFFFF) g_vk.extent = {u32(g_vk.window_w), u32(g_vk.window_h)};
    // The window is minimized. There is nothing to draw to until it comes back.
    if (!g_vk.extent.width || !g_vk.extent.height) return true;
    auto info = vk_info<VkSwapchainCreateInfoKHR>(VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR);
    info.surface = g_vk.surface;
    info.minImageCount = can.minImageCount + 1;
    if (can.maxImageCount) info.minImageCount = std::min(info.minImageCount, can.maxImageCount);
    info.imageFormat = format.format;
    info.imageColorSpace = format.colorSpace;
    info.imageExtent = g_vk.extent;
    info.imageArrayLayers = 1;
    info.imageUsage = VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
    if (can.supportedUsageFlags & VK_IMAGE_USAGE_TRANSFER_SRC_BIT) info.imageUsage |= VK_IMAGE_USAGE_TRANSFER_SRC_BIT;
    info.preTransform = can.currentTransform;
    info.compositeAlpha = VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR;
    info.presentMode = choose_mode();
    info.clipped = VK_TRUE;
    if (p_vkCreateSwapchainKHR(g_vk.device, &info, nullptr, &g_vk.swapchain) != VK_SUCCESS)
        return vk_failed("vkCreateSwapchainKHR failed");
    u32 count = 0;
    p_vkGetSwapchainImagesKHR(g_vk.device, g_vk.swapchain, &count, nullptr);
    std::vector<VkImage> images(count);
    if (p_vkGetSwapchainImagesKHR(g_vk.device, g_vk.swapchain, &count, images.data()) != VK_SUCCESS)
        return vk_failed("vkGetSwapchainImagesKHR failed");
    if (!create_present_pipelines()) return vk_failed("present pass unavailable");
    return std::ranges::all_of(images, add_image) || vk_failed("framebuffer failed");
}

bool create_swapchain() {
    if (make_swapchain()) return true;
    release_swapchain(); // an incomplete swapchain can't be drawn to
    return false;
}

void release_swapchain() {
    if (g_vk.swapchain) p_vkQueueWaitIdle(g_vk.queue); // the queue may still use the semaphores
    for (const SwapchainImage& image : g_vk.images) {
        if (image.rendered) p_vkDestroySemaphore(g_vk.device, image.rendered, nullptr);
        if (image.framebuffer) p_vkDestroyFramebuffer(g_vk.device, image.framebuffer, nullptr);
        if (image.view) p_vkDestroyImageView(g_vk.device, image.view, nullptr);
    }
    g_vk.images.clear();
    for (VkPipeline& pipeline : g_vk.present_pipelines)
        if (pipeline) p_vkDestroyPipeline(g_vk.device, std::exchange(pipeline, nullptr), nullptr);
    if (g_vk.present_pass) p_vkDestroyRenderPass(g_vk.device, g_vk.present_pass, nullptr);
    if (g_vk.swapchain) p_vkDestroySwapchainKHR(g_vk.device, g_vk.swapchain, nullptr);
    g_vk.present_pass = nullptr;
    g_vk.swapchain = nullptr;
}

// --- Commands ---

FrameSlot& vk_frame() { return g_vk.frames[g_vk.frame % FRAMES_IN_FLIGHT]; }

void vk_open() {
    FrameSlot& frame = vk_frame();
    if (g_vk.is_open) return;
    const u64 start = monotonic_ns();
    p_vkWaitForFences(g_vk.device, 1, &frame.done, VK_TRUE, UINT64_MAX);
    g_vk.perf.wait_us += u32((monotonic_ns() - start) / 1000);
    for (StagingBlock& block : frame.staging) block.used = 0;
    forget_vertices();
    p_vkResetCommandPool(g_vk.device, frame.pool, 0);
    const VkCommandBufferBeginInfo info = {VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO, nullptr,
                                           VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT, nullptr};
    p_vkBeginCommandBuffer(frame.commands, &info);
    g_vk.is_open = true;
}

VkCommandBuffer vk_commands() {
    vk_open();
    end_surface();
    return vk_frame().commands;
}

void vk_submit_and_wait() {
    if (!g_vk.is_open) {
        p_vkQueueWaitIdle(g_vk.queue);
        return;
    }
    flush_batches(); // the next commands begin with empty vertex buffers
    const VkCommandBuffer commands = vk_commands();
    p_vkEndCommandBuffer(commands);
    auto info = vk_info<VkSubmitInfo>(VK_STRUCTURE_TYPE_SUBMIT_INFO);
    info.commandBufferCount = 1;
    info.pCommandBuffers = &commands;
    p_vkQueueSubmit(g_vk.queue, 1, &info, VK_NULL_HANDLE);
    const u64 start = monotonic_ns();
    p_vkQueueWaitIdle(g_vk.queue);
    g_vk.perf.wait_us += u32((monotonic_ns() - start) / 1000);
    g_vk.perf.sync++;
    g_vk.perf.submit++;
    g_vk.is_open = false;
}

void img_to(VulkanImage& image, VkImageLayout layout) {
    const VkCommandBuffer commands = vk_commands(); // must come first, because pending draws may change the image's layout
    if (image.layout == layout) return;
    auto barrier = vk_info<VkImageMemoryBarrier>(VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER);
    barrier.srcAccessMask = VK_ACCESS_MEMORY_WRITE_BIT;
    barrier.dstAccessMask = VK_ACCESS_MEMORY_READ_BIT | VK_ACCESS_MEMORY_WRITE_BIT;
    barrier.oldLayout = image.layout;
    barrier.newLayout = layout;
    barrier.srcQueueFamilyIndex = barrier.dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED;
    barrier.image = image.image;
    barrier.subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
    p_vkCmdPipelineBarrier(commands, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT, 0, 0, nullptr, 0,
                           nullptr, 1, &barrier);
    image.layout = layout;
}
