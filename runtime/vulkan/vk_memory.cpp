// Creates the Vulkan renderer's images and buffers, and allocates their memory.
#include "runtime/vulkan/vk_local.h"

static bool allocate(const VkMemoryRequirements& needs, VkMemoryPropertyFlags flags, VkDeviceMemory* out) {
    for (u32 type = 0; type < g_vk.memory.memoryTypeCount; type++) {
        const VkMemoryPropertyFlags has = g_vk.memory.memoryTypes[type].propertyFlags;
        if (!(needs.memoryTypeBits >> type & 1) || (has & flags) != flags) continue;
        const VkMemoryAllocateInfo info = {VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO, nullptr, needs.size, type};
        g_vk.perf.alloc++;
        g_vk.perf.alloc_kb += u32(needs.size / 1024);
        return p_vkAllocateMemory(g_vk.device, &info, nullptr, out) == VK_SUCCESS;
    }
    return false;
}

int make_image(VkFormat format, u32 width, u32 height, VkImageUsageFlags usage, VkImageAspectFlags aspect, VulkanImage* out) {
    *out = {};
    auto info = vk_info<VkImageCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO);
    info.imageType = VK_IMAGE_TYPE_2D;
    info.format = format;
    info.extent = {width, height, 1};
    info.mipLevels = info.arrayLayers = 1;
    info.samples = VK_SAMPLE_COUNT_1_BIT;
    info.tiling = VK_IMAGE_TILING_OPTIMAL;
    info.usage = usage;
    if (p_vkCreateImage(g_vk.device, &info, nullptr, &out->image) != VK_SUCCESS) return vk_failed("image create failed");
    VkMemoryRequirements needs;
    p_vkGetImageMemoryRequirements(g_vk.device, out->image, &needs);
    if (!allocate(needs, VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT, &out->memory)) return vk_failed("image memory alloc failed");
    p_vkBindImageMemory(g_vk.device, out->image, out->memory, 0);

    auto view = vk_info<VkImageViewCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO);
    view.image = out->image;
    view.viewType = VK_IMAGE_VIEW_TYPE_2D;
    view.format = format;
    view.subresourceRange = {aspect, 0, 1, 0, 1};
    if (p_vkCreateImageView(g_vk.device, &view, nullptr, &out->view) != VK_SUCCESS) return vk_failed("image view failed");
    return 1;
}

void destroy_image(VulkanImage& image) {
    if (image.view) p_vkDestroyImageView(g_vk.device, image.view, nullptr);
    if (image.image) p_vkDestroyImage(g_vk.device, image.image, nullptr);
    if (image.memory) p_vkFreeMemory(g_vk.device, image.memory, nullptr);
    image = {};
}

int create_buffer_mapped(VkDeviceSize size, VkBufferUsageFlags usage, VulkanBuffer* out) {
    *out = {};
    auto info = vk_info<VkBufferCreateInfo>(VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO);
    info.size = size;
    info.usage = usage;
    if (p_vkCreateBuffer(g_vk.device, &info, nullptr, &out->buffer) != VK_SUCCESS) return vk_failed("buffer failed");
    VkMemoryRequirements needs;
    p_vkGetBufferMemoryRequirements(g_vk.device, out->buffer, &needs);
    constexpr VkMemoryPropertyFlags SHARED = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
    if (!allocate(needs, SHARED, &out->memory)) {
        destroy_buffer(*out);
        return vk_failed("buffer memory failed");
    }
    p_vkBindBufferMemory(g_vk.device, out->buffer, out->memory, 0);
    if (p_vkMapMemory(g_vk.device, out->memory, 0, VK_WHOLE_SIZE, 0, &out->map) != VK_SUCCESS) {
        destroy_buffer(*out);
        return vk_failed("buffer memory failed");
    }
    out->size = size;
    return 1;
}

void destroy_buffer(VulkanBuffer& buffer) {
    if (buffer.buffer) p_vkDestroyBuffer(g_vk.device, buffer.buffer, nullptr);
    if (buffer.memory) p_vkFreeMemory(g_vk.device, buffer.memory, nullptr);
    buffer = {};
}

// --- Staging: each frame has blocks of its own, and keeps them ---

Staging make_staging(VkDeviceSize size) {
    constexpr VkDeviceSize ALIGNMENT = 16, SMALLEST = 1 << 20;
    size = (size + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    vk_open();
    std::vector<StagingBlock>& blocks = vk_frame().staging;
    auto block = std::find_if(blocks.begin(), blocks.end(), [&](const StagingBlock& b) { return b.size - b.used >= size; });
    if (block == blocks.end()) {
        StagingBlock made = {};
        constexpr VkBufferUsageFlags BOTH_WAYS = VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT;
        if (!create_buffer_mapped(std::max(size, SMALLEST), BOTH_WAYS, &made)) return {};
        block = blocks.insert(blocks.end(), made);
    }
    const Staging room = {block->buffer, block->used, static_cast<u8*>(block->map) + block->used};
    block->used += size;
    return room;
}
