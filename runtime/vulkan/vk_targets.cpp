// Creates the surfaces that the Vulkan renderer draws into, and its pipelines.
#include "runtime/vulkan/vk_local.h"

// clang-format off
#include "vulkan_shaders/flat_vert.h"
#include "vulkan_shaders/flat_frag.h"
#include "vulkan_shaders/textured_vert.h"
#include "vulkan_shaders/textured_frag.h"
#include "vulkan_shaders/copy_vert.h"
#include "vulkan_shaders/words_frag.h"
#include "vulkan_shaders/copy_frag.h"
#include "vulkan_shaders/present_vert.h"
#include "vulkan_shaders/present_frag.h"
// clang-format on

#include <cstddef>

Targets g_vktargets;

static VkFormat s_stencil_format;
static Surface* s_drawn; // the surface whose render pass is open, or null

enum MaskTest { MASK_WRITE, MASK_TEST, MASK_TEST_AND_SET, MASK_TESTS };
static VkPipeline s_pipelines[PIPELINE_KINDS][3][MASK_TESTS][2];

enum Shader {
    FLAT_VERT,
    FLAT_FRAG,
    TEXTURED_VERT,
    TEXTURED_FRAG,
    COPY_VERT,
    WORDS_FRAG,
    COPY_FRAG,
    PRESENT_VERT,
    PRESENT_FRAG,
    SHADERS
};
static VkShaderModule s_shaders[SHADERS];

// --- Surfaces ---

static VkFormat choose_stencil_format() {
    for (VkFormat format : {VK_FORMAT_D24_UNORM_S8_UINT, VK_FORMAT_D32_SFLOAT_S8_UINT}) {
        VkFormatProperties properties;
        p_vkGetPhysicalDeviceFormatProperties(g_vk.physical, format, &properties);
        if (properties.optimalTilingFeatures & VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT) return format;
    }
    return VK_FORMAT_D24_UNORM_S8_UINT;
}

static void stencil_barrier(VulkanImage& image, VkImageLayout layout) {
    auto barrier = vk_info<VkImageMemoryBarrier>(VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER);
    barrier.srcAccessMask = VK_ACCESS_MEMORY_WRITE_BIT;
    barrier.dstAccessMask = VK_ACCESS_MEMORY_READ_BIT | VK_ACCESS_MEMORY_WRITE_BIT;
    barrier.oldLayout = image.layout;
    barrier.newLayout = image.layout = layout;
    barrier.srcQueueFamilyIndex = barrier.dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED;
    barrier.image = image.image;
    barrier.subresourceRange = {VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT, 0, 1, 0, 1};
    p_vkCmdPipelineBarrier(vk_commands(), VK_PIPELINE_STAGE_ALL_COMMANDS_BIT, VK_PIPELINE_STAGE_ALL_COMMANDS_BIT, 0, 0, nullptr,
                           0, nullptr, 1, &barrier);
}

bool make_surface(Surface* out, int columns) {
    *out = {};
    out->columns = columns;
    const u32 w = u32(columns * g_vk.scale), h = u32(VRAM_H * g_vk.scale);
    constexpr VkImageUsageFlags COLOR = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT |
                                        VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
    constexpr VkImageUsageFlags STENCIL = VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT;
    constexpr VkImageAspectFlags BOTH = VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT;
    if (!make_image(VK_FORMAT_R8G8B8A8_UNORM, w, h, COLOR, VK_IMAGE_ASPECT_COLOR_BIT, &out->color)) return false;
    if (!make_image(s_stencil_format, w, h, STENCIL, BOTH, &out->stencil)) return false;
    const VkImageView attachments[] = {out->color.view, out->stencil.view};
    auto info = vk_info<VkFramebufferCreateInfo>(VK_STRUCTURE_TYPE_FRAMEBUFFER_CREATE_INFO);
    info.renderPass = g_vktargets.pass;
    info.attachmentCount = 2;
    info.pAttachments = attachments;
    info.width = w;
    info.height = h;
    info.layers = 1;
    if (p_vkCreateFramebuffer(g_vk.device, &info, nullptr, &out->framebuffer) != VK_SUCCESS)
        return vk_failed("framebuffer failed");

    const VkClearColorValue black = {};
    const VkImageSubresourceRange color = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1}, stencil = {BOTH, 0, 1, 0, 1};
    const VkClearDepthStencilValue zero = {};
    img_to(out->color, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdClearColorImage(vk_commands(), out->color.image, out->color.layout, &black, 1, &color);
    stencil_barrier(out->stencil, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdClearDepthStencilImage(vk_commands(), out->stencil.image, out->stencil.layout, &zero, 1, &stencil);
    stencil_barrier(out->stencil, VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL);
    return true;
}

void destroy_surface(Surface& surface) {
    if (surface.framebuffer) p_vkDestroyFramebuffer(g_vk.device, surface.framebuffer, nullptr);
    destroy_image(surface.color);
    destroy_image(surface.stencil);
    surface = {};
}

// --- Sets ---

void point_set_at(VkDescriptorSet set, VkImageView view, VkSampler sampler) {
    const VkDescriptorImageInfo image = {sampler, view, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL};
    auto write = vk_info<VkWriteDescriptorSet>(VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET);
    write.dstSet = set;
    write.descriptorCount = 1;
    write.descriptorType = VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;
    write.pImageInfo = &image;
    p_vkUpdateDescriptorSets(g_vk.device, 1, &write, 0, nullptr);
}

VkDescriptorSet make_image_set(VkImageView view, VkSampler sampler) {
    const VkDescriptorSetAllocateInfo info = {VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO, nullptr, g_vktargets.pool, 1,
                                              &g_vktargets.one_image};
    VkDescriptorSet set = nullptr;
    if (p_vkAllocateDescriptorSets(g_vk.device, &info, &set) != VK_SUCCESS) {
        vk_failed("desc set alloc");
        return nullptr;
    }
    if (view) point_set_at(set, view, sampler);
    return set;
}

// --- Creation ---

template <u32 N> static VkShaderModule load_shader(const u32 (&words)[N]) {
    const VkShaderModuleCreateInfo info = {VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO, nullptr, 0, sizeof words, words};
    VkShaderModule module = nullptr;
    p_vkCreateShaderModule(g_vk.device, &info, nullptr, &module);
    return module;
}

static bool load_shaders() {
    s_shaders[FLAT_VERT] = load_shader(spv_flat_vert);
    s_shaders[FLAT_FRAG] = load_shader(spv_flat_frag);
    s_shaders[TEXTURED_VERT] = load_shader(spv_textured_vert);
    s_shaders[TEXTURED_FRAG] = load_shader(spv_textured_frag);
    s_shaders[COPY_VERT] = load_shader(spv_copy_vert);
    s_shaders[WORDS_FRAG] = load_shader(spv_words_frag);
    s_shaders[COPY_FRAG] = load_shader(spv_copy_frag);
    s_shaders[PRESENT_VERT] = load_shader(spv_present_vert);
    s_shaders[PRESENT_FRAG] = load_shader(spv_present_frag);
    for (VkShaderModule module : s_shaders)
        if (!module) return vk_failed("shader module failed");
    return true;
}

static bool create_pass() {
    VkAttachmentDescription attachments[2] = {};
    attachments[0].format = VK_FORMAT_R8G8B8A8_UNORM;
    attachments[1].format = s_stencil_format;
    for (VkAttachmentDescription& a : attachments) {
        a.samples = VK_SAMPLE_COUNT_1_BIT;
        a.loadOp = VK_ATTACHMENT_LOAD_OP_LOAD;
        a.storeOp = VK_ATTACHMENT_STORE_OP_STORE;
        a.stencilLoadOp = VK_ATTACHMENT_LOAD_OP_LOAD;
        a.stencilStoreOp = VK_ATTACHMENT_STORE_OP_STORE;
        a.initialLayout = a.finalLayout = VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL;
    }
    attachments[1].initialLayout = attachments[1].finalLayout = VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL;
    const VkAttachmentReference color = {0, VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL};
    const VkAttachmentReference stencil = {1, VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL};
    VkSubpassDescription subpass = {};
    subpass.pipelineBindPoint = VK_PIPELINE_BIND_POINT_GRAPHICS;
    subpass.colorAttachmentCount = 1;
    subpass.pColorAttachments = &color;
    subpass.pDepthStencilAttachment = &stencil;
    VkSubpassDependency dependency = {};
    dependency.srcSubpass = VK_SUBPASS_EXTERNAL;
    dependency.srcStageMask = VK_PIPELINE_STAGE_ALL_COMMANDS_BIT;
    dependency.dstStageMask = VK_PIPELINE_STAGE_ALL_GRAPHICS_BIT;
    dependency.srcAccessMask = VK_ACCESS_MEMORY_WRITE_BIT;
    dependency.dstAccessMask = VK_ACCESS_MEMORY_READ_BIT | VK_ACCESS_MEMORY_WRITE_BIT;
    auto info = vk_info<VkRenderPassCreateInfo>(VK_STRUCTURE_TYPE_RENDER_PASS_CREATE_INFO);
    info.attachmentCount = 2;
    info.pAttachments = attachments;
    info.subpassCount = 1;
    info.pSubpasses = &subpass;
    info.dependencyCount = 1;
    info.pDependencies = &dependency;
    return p_vkCreateRenderPass(g_vk.device, &info, nullptr, &g_vktargets.pass) == VK_SUCCESS ||
           vk_failed("render pass failed");
}

static VkSampler create_sampler(VkFilter filter) {
    auto info = vk_info<VkSamplerCreateInfo>(VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO);
    info.magFilter = info.minFilter = filter;
    info.addressModeU = info.addressModeV = info.addressModeW = VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE;
    VkSampler sampler = nullptr;
    p_vkCreateSampler(g_vk.device, &info, nullptr, &sampler);
    return sampler;
}

static VkPipelineLayout create_layout(u32 push_bytes) {
    const VkPushConstantRange push = {VK_SHADER_STAGE_VERTEX_BIT | VK_SHADER_STAGE_FRAGMENT_BIT, 0, push_bytes};
    auto info = vk_info<VkPipelineLayoutCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO);
    info.setLayoutCount = 1;
    info.pSetLayouts = &g_vktargets.one_image;
    info.pushConstantRangeCount = 1;
    info.pPushConstantRanges = &push;
    VkPipelineLayout layout = nullptr;
    p_vkCreatePipelineLayout(g_vk.device, &info, nullptr, &layout);
    return layout;
}

static bool create_layouts() {
    VkDescriptorSetLayoutBinding binding = {};
    binding.descriptorType = VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;
    binding.descriptorCount = 1;
    binding.stageFlags = VK_SHADER_STAGE_FRAGMENT_BIT;
    auto layout = vk_info<VkDescriptorSetLayoutCreateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO);
    layout.bindingCount = 1;
    layout.pBindings = &binding;
    if (p_vkCreateDescriptorSetLayout(g_vk.device, &layout, nullptr, &g_vktargets.one_image) != VK_SUCCESS)
        return vk_failed("dsl tex");
    constexpr u32 SETS = 32;
    const VkDescriptorPoolSize size = {VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER, SETS};
    auto pool = vk_info<VkDescriptorPoolCreateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO);
    pool.maxSets = SETS;
    pool.poolSizeCount = 1;
    pool.pPoolSizes = &size;
    if (p_vkCreateDescriptorPool(g_vk.device, &pool, nullptr, &g_vktargets.pool) != VK_SUCCESS) return vk_failed("desc pool");
    g_vktargets.draw_layout = create_layout(sizeof(DrawPush));
    g_vktargets.present_layout = create_layout(20);
    return (g_vktargets.draw_layout && g_vktargets.present_layout) || vk_failed("pipeline layout failed");
}

bool create_render_targets() {
    Targets& t = g_vktargets;
    s_stencil_format = choose_stencil_format();
    t.nearest = create_sampler(VK_FILTER_NEAREST);
    t.linear = create_sampler(VK_FILTER_LINEAR);
    if (!t.nearest || !t.linear) return vk_failed("sampler failed");
    if (!create_pass() || !create_layouts() || !load_shaders()) return false;
    constexpr VkImageUsageFlags SAMPLED = VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_SAMPLED_BIT;
    constexpr VkImageAspectFlags COLOR = VK_IMAGE_ASPECT_COLOR_BIT;
    const u32 w = u32(VRAM_W * g_vk.scale), h = u32(VRAM_H * g_vk.scale);
    if (!make_surface(&t.vram, VRAM_W) ||
        !make_image(VK_FORMAT_R16_UINT, VRAM_W, CardUploads::CARD_ROWS, SAMPLED, COLOR, &t.raw) ||
        !make_image(VK_FORMAT_R8G8B8A8_UNORM, w, h, SAMPLED, COLOR, &t.scratch))
        return false;
    for (u32 i = 0; i < FRAMES_IN_FLIGHT; i++)
        if (!create_buffer_mapped(VERTICES * sizeof(VulkanFlatVertex), VK_BUFFER_USAGE_VERTEX_BUFFER_BIT, &t.flat[i]) ||
            !create_buffer_mapped(VERTICES * sizeof(VulkanTexturedVertex), VK_BUFFER_USAGE_VERTEX_BUFFER_BIT, &t.textured[i]))
            return false;
    t.raw_set = make_image_set(t.raw.view, t.nearest);
    t.scratch_set = make_image_set(t.scratch.view, t.nearest);
    return t.raw_set && t.scratch_set;
}

void destroy_render_targets() {
    Targets& t = g_vktargets;
    for (auto& kind : s_pipelines)
        for (auto& semi : kind)
            for (auto& mask : semi)
                for (VkPipeline& pipeline : mask) {
                    if (pipeline) p_vkDestroyPipeline(g_vk.device, pipeline, nullptr);
                    pipeline = nullptr;
                }
    for (VkShaderModule& module : s_shaders) p_vkDestroyShaderModule(g_vk.device, module, nullptr);
    destroy_surface(t.vram);
    for (VulkanImage* image : {&t.raw, &t.scratch}) destroy_image(*image);
    for (u32 i = 0; i < FRAMES_IN_FLIGHT; i++) {
        destroy_buffer(t.flat[i]);
        destroy_buffer(t.textured[i]);
    }
    p_vkDestroyPipelineLayout(g_vk.device, t.draw_layout, nullptr);
    p_vkDestroyPipelineLayout(g_vk.device, t.present_layout, nullptr);
    p_vkDestroyDescriptorPool(g_vk.device, t.pool, nullptr);
    p_vkDestroyDescriptorSetLayout(g_vk.device, t.one_image, nullptr);
    p_vkDestroyRenderPass(g_vk.device, t.pass, nullptr);
    p_vkDestroySampler(g_vk.device, t.nearest, nullptr);
    p_vkDestroySampler(g_vk.device, t.linear, nullptr);
    t = {};
}

// --- Pipelines ---

struct PipelineParts {
    Shader vertex, fragment;
    VkPipelineVertexInputStateCreateInfo input;
    VkPipelineColorBlendAttachmentState blend;
    VkStencilOpState stencil;
    VkPipelineLayout layout;
    VkRenderPass pass;
    bool has_stencil;
    // The constant of the fragment shader. It turns on filters, repeated copies or overlays.
    VkBool32 shader_option;
};

static VkPipeline create_pipeline(const PipelineParts& parts) {
    VkPipelineShaderStageCreateInfo stages[2] = {};
    for (int i = 0; i < 2; i++) {
        stages[i].sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO;
        stages[i].stage = i ? VK_SHADER_STAGE_FRAGMENT_BIT : VK_SHADER_STAGE_VERTEX_BIT;
        stages[i].module = s_shaders[i ? parts.fragment : parts.vertex];
        stages[i].pName = "main";
    }
    const VkSpecializationMapEntry constant = {0, 0, sizeof parts.shader_option};
    const VkSpecializationInfo constants = {1, &constant, sizeof parts.shader_option, &parts.shader_option};
    stages[1].pSpecializationInfo = &constants;
    auto assembly =
        vk_info<VkPipelineInputAssemblyStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO);
    assembly.topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST;
    auto viewport = vk_info<VkPipelineViewportStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO);
    viewport.viewportCount = viewport.scissorCount = 1;
    auto raster = vk_info<VkPipelineRasterizationStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO);
    raster.cullMode = VK_CULL_MODE_NONE;
    raster.lineWidth = 1;
    auto samples = vk_info<VkPipelineMultisampleStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO);
    samples.rasterizationSamples = VK_SAMPLE_COUNT_1_BIT;
    auto stencil = vk_info<VkPipelineDepthStencilStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO);
    stencil.stencilTestEnable = parts.has_stencil;
    stencil.front = stencil.back = parts.stencil;
    auto blend = vk_info<VkPipelineColorBlendStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO);
    blend.attachmentCount = 1;
    blend.pAttachments = &parts.blend;
    const VkDynamicState changing[] = {VK_DYNAMIC_STATE_VIEWPORT, VK_DYNAMIC_STATE_SCISSOR, VK_DYNAMIC_STATE_STENCIL_REFERENCE};
    auto dynamic = vk_info<VkPipelineDynamicStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO);
    dynamic.dynamicStateCount = 3;
    dynamic.pDynamicStates = changing;

    auto info = vk_info<VkGraphicsPipelineCreateInfo>(VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO);
    info.stageCount = 2;
    info.pStages = stages;
    info.pVertexInputState = &parts.input;
    info.pInputAssemblyState = &assembly;
    info.pViewportState = &viewport;
    info.pRasterizationState = &raster;
    info.pMultisampleState = &samples;
    info.pDepthStencilState = &stencil;
    info.pColorBlendState = &blend;
    info.pDynamicState = &dynamic;
    info.layout = parts.layout;
    info.renderPass = parts.pass;
    VkPipeline pipeline = nullptr;
    if (p_vkCreateGraphicsPipelines(g_vk.device, nullptr, 1, &info, nullptr, &pipeline) != VK_SUCCESS)
        vk_failed("graphics pipeline create failed");
    return pipeline;
}

static const VkVertexInputAttributeDescription FLAT_INPUT[] = {
    {0, 0, VK_FORMAT_R32G32_SFLOAT, offsetof(VulkanFlatVertex, x)},
    {1, 0, VK_FORMAT_R32G32B32A32_SFLOAT, offsetof(VulkanFlatVertex, color)},
    {2, 0, VK_FORMAT_R16G16_UINT, offsetof(VulkanFlatVertex, semi)}};
static const VkVertexInputAttributeDescription TEXTURED_INPUT[] = {
    {0, 0, VK_FORMAT_R32G32_SFLOAT, offsetof(VulkanTexturedVertex, x)},
    {1, 0, VK_FORMAT_R32G32_SFLOAT, offsetof(VulkanTexturedVertex, u)},
    {2, 0, VK_FORMAT_R8G8B8A8_UNORM, offsetof(VulkanTexturedVertex, color)},
    {3, 0, VK_FORMAT_R16G16B16A16_UINT, offsetof(VulkanTexturedVertex, source)},
    {4, 0, VK_FORMAT_R16G16B16A16_SINT, offsetof(VulkanTexturedVertex, limits)},
    {5, 0, VK_FORMAT_R8G8B8A8_UINT, offsetof(VulkanTexturedVertex, kind)},
    {6, 0, VK_FORMAT_R32_UINT, offsetof(VulkanTexturedVertex, window)},
    {7, 0, VK_FORMAT_R32_SFLOAT, offsetof(VulkanTexturedVertex, weight)}};

static VkPipelineColorBlendAttachmentState blend_of(BatchBlending blending, bool no_color) {
    VkPipelineColorBlendAttachmentState b = {};
    b.colorWriteMask = no_color ? 0 : 15;
    if (blending == BLEND_NONE) return b;
    b.blendEnable = VK_TRUE;
    b.srcAlphaBlendFactor = b.srcColorBlendFactor = VK_BLEND_FACTOR_ONE;
    b.dstAlphaBlendFactor = VK_BLEND_FACTOR_ZERO;
    // BLEND_MIXED has two sources. The second output of the shader is the factor for the background.
    b.dstColorBlendFactor = blending == BLEND_MIXED ? VK_BLEND_FACTOR_SRC1_ALPHA : VK_BLEND_FACTOR_ONE;
    b.colorBlendOp = blending == BLEND_MIXED ? VK_BLEND_OP_ADD : VK_BLEND_OP_REVERSE_SUBTRACT;
    return b;
}

static bool is_textured(PipelineKind kind) { return kind == DRAW_TEXTURED || kind == DRAW_FILTERED; }

static VkPipeline get_pipeline(PipelineKind kind, BatchBlending blending, MaskTest mask, bool no_color) {
    VkPipeline& pipeline = s_pipelines[kind][blending][mask][no_color];
    if (pipeline) return pipeline;
    static const VkVertexInputBindingDescription FLAT = {0, sizeof(VulkanFlatVertex), VK_VERTEX_INPUT_RATE_VERTEX},
                                                 TEXTURED = {0, sizeof(VulkanTexturedVertex), VK_VERTEX_INPUT_RATE_VERTEX};
    constexpr Shader SHADERS_OF[][2] = {{FLAT_VERT, FLAT_FRAG},  {TEXTURED_VERT, TEXTURED_FRAG}, {TEXTURED_VERT, TEXTURED_FRAG},
                                        {FLAT_VERT, WORDS_FRAG}, {COPY_VERT, COPY_FRAG},         {COPY_VERT, COPY_FRAG}};
    PipelineParts parts = {};
    parts.input.sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO;
    if (kind < DRAW_COPY) {
        const bool flat = !is_textured(kind);
        parts.input.vertexBindingDescriptionCount = 1;
        parts.input.pVertexBindingDescriptions = flat ? &FLAT : &TEXTURED;
        parts.input.vertexAttributeDescriptionCount = u32(flat ? std::size(FLAT_INPUT) : std::size(TEXTURED_INPUT));
        parts.input.pVertexAttributeDescriptions = flat ? FLAT_INPUT : TEXTURED_INPUT;
    }
    parts.vertex = SHADERS_OF[kind][0];
    parts.fragment = SHADERS_OF[kind][1];
    parts.blend = blend_of(blending, no_color);
    constexpr VkStencilOp AFTER[] = {VK_STENCIL_OP_REPLACE, VK_STENCIL_OP_KEEP, VK_STENCIL_OP_INVERT};
    parts.stencil = {VK_STENCIL_OP_KEEP,
                     AFTER[mask],
                     VK_STENCIL_OP_KEEP,
                     mask == MASK_WRITE ? VK_COMPARE_OP_ALWAYS : VK_COMPARE_OP_EQUAL,
                     1,
                     1,
                     0};
    parts.has_stencil = true;
    parts.shader_option = kind == DRAW_FILTERED || kind == DRAW_REPEATED_COPY;
    parts.layout = g_vktargets.draw_layout;
    parts.pass = g_vktargets.pass;
    return pipeline = create_pipeline(parts);
}

bool create_present_pipelines() {
    VkAttachmentDescription attachment = {};
    attachment.format = g_vk.format;
    attachment.samples = VK_SAMPLE_COUNT_1_BIT;
    attachment.loadOp = VK_ATTACHMENT_LOAD_OP_CLEAR;
    attachment.storeOp = VK_ATTACHMENT_STORE_OP_STORE;
    attachment.stencilLoadOp = VK_ATTACHMENT_LOAD_OP_DONT_CARE;
    attachment.stencilStoreOp = VK_ATTACHMENT_STORE_OP_DONT_CARE;
    attachment.finalLayout = VK_IMAGE_LAYOUT_PRESENT_SRC_KHR;
    const VkAttachmentReference color = {0, VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL};
    VkSubpassDescription subpass = {};
    subpass.colorAttachmentCount = 1;
    subpass.pColorAttachments = &color;
    VkSubpassDependency before = {};
    before.srcSubpass = VK_SUBPASS_EXTERNAL;
    before.srcStageMask = before.dstStageMask = VK_PIPELINE_STAGE_COLOR_ATTACHMENT_OUTPUT_BIT;
    before.dstAccessMask = VK_ACCESS_COLOR_ATTACHMENT_WRITE_BIT;
    auto info = vk_info<VkRenderPassCreateInfo>(VK_STRUCTURE_TYPE_RENDER_PASS_CREATE_INFO);
    info.attachmentCount = 1;
    info.pAttachments = &attachment;
    info.subpassCount = 1;
    info.pSubpasses = &subpass;
    info.dependencyCount = 1;
    info.pDependencies = &before;
    if (p_vkCreateRenderPass(g_vk.device, &info, nullptr, &g_vk.present_pass) != VK_SUCCESS) return false;

    PipelineParts parts = {};
    parts.input.sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO;
    parts.vertex = PRESENT_VERT;
    parts.fragment = PRESENT_FRAG;
    parts.blend = {VK_FALSE,
                   VK_BLEND_FACTOR_SRC_ALPHA,
                   VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA,
                   VK_BLEND_OP_ADD,
                   VK_BLEND_FACTOR_ONE,
                   VK_BLEND_FACTOR_ZERO,
                   VK_BLEND_OP_ADD,
                   15};
    parts.layout = g_vktargets.present_layout;
    parts.pass = g_vk.present_pass;
    g_vk.present_pipelines[0] = create_pipeline(parts);
    parts.blend.blendEnable = parts.shader_option = VK_TRUE;
    g_vk.present_pipelines[1] = create_pipeline(parts);
    return g_vk.present_pipelines[0] && g_vk.present_pipelines[1];
}

// --- Drawing into a surface ---

// A render pass stays open for many draws, because beginning one costs as much as several draws.
void draw_into(Surface& surface, const VramRect& area) {
    const i32 s = g_vk.scale;
    const u32 w = u32(surface.columns * s), h = u32(VRAM_H * s);
    if (s_drawn != &surface) {
        const VkCommandBuffer cb = vk_commands();
        img_to(surface.color, VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL);
        auto info = vk_info<VkRenderPassBeginInfo>(VK_STRUCTURE_TYPE_RENDER_PASS_BEGIN_INFO);
        info.renderPass = g_vktargets.pass;
        info.framebuffer = surface.framebuffer;
        info.renderArea.extent = {w, h};
        p_vkCmdBeginRenderPass(cb, &info, VK_SUBPASS_CONTENTS_INLINE);
        const VkViewport viewport = {0, 0, float(w), float(h), 0, 1};
        p_vkCmdSetViewport(cb, 0, 1, &viewport);
        s_drawn = &surface;
    }
    const VramRect r = area.clipped(vram_rect(0, 0, surface.columns, VRAM_H));
    const VkRect2D scissor = {{r.x0 * s, r.y0 * s}, {u32(std::max(r.width(), 0) * s), u32(std::max(r.height(), 0) * s)}};
    p_vkCmdSetScissor(vk_frame().commands, 0, 1, &scissor);
}

void end_surface() {
    do {
        if (s_drawn) p_vkCmdEndRenderPass(vk_frame().commands);
        s_drawn = nullptr;
    } while (draw_pending_wide());
}

void use_pipeline(PipelineKind kind, BatchBlending blending, bool check, bool set, bool no_color) {
    const MaskTest mask = !check ? MASK_WRITE : set ? MASK_TEST_AND_SET : MASK_TEST;
    const VkCommandBuffer cb = vk_frame().commands;
    p_vkCmdBindPipeline(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, get_pipeline(kind, blending, mask, no_color));
    p_vkCmdSetStencilReference(cb, VK_STENCIL_FACE_FRONT_AND_BACK, !check && set);
    const u32 slot = g_vk.frame % FRAMES_IN_FLIGHT;
    const VkBuffer vertices = (is_textured(kind) ? g_vktargets.textured : g_vktargets.flat)[slot].buffer;
    const VkDeviceSize offset = 0;
    p_vkCmdBindVertexBuffers(cb, 0, 1, &vertices, &offset);
    const VkDescriptorSet source = kind >= DRAW_COPY ? g_vktargets.scratch_set : g_vktargets.raw_set;
    p_vkCmdBindDescriptorSets(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, g_vktargets.draw_layout, 0, 1, &source, 0, nullptr);
}

// Surfaces sample a pixel at its center, but the console does so at its corner. Because of the bias, the first of the surface's
// pixels within each console pixel shows what the console finds at that corner.
DrawPush push_for(const Surface& surface) {
    DrawPush push = {};
    push.bias_x = 0.5f / float(g_vk.scale) - CORNER_X;
    push.bias_y = 0.5f / float(g_vk.scale) - CORNER_Y;
    push.half_width = float(surface.columns) / 2;
    push.scale = g_vk.scale;
    push.accurate = g_vkdraw.accurate;
    return push;
}

void push_draw(const DrawPush& push, u32 first, u32 count) {
    const VkCommandBuffer cb = vk_frame().commands;
    p_vkCmdPushConstants(cb, g_vktargets.draw_layout, VK_SHADER_STAGE_VERTEX_BIT | VK_SHADER_STAGE_FRAGMENT_BIT, 0, sizeof push,
                         &push);
    p_vkCmdDraw(cb, count, 1, first, 0);
}

float color_step() { return g_vkdraw.accurate ? 8.0f / 255 : 1.0f / 31; }

void clear_surface(Surface& surface, const VramRect& rect, u16 color) {
    draw_into(surface, rect);
    VkClearAttachment clear[2] = {};
    clear[0].aspectMask = VK_IMAGE_ASPECT_COLOR_BIT;
    for (int i = 0; i < 3; i++) clear[0].clearValue.color.float32[i] = float(color >> 5 * i & 31) * color_step();
    clear[1].aspectMask = VK_IMAGE_ASPECT_STENCIL_BIT;
    const i32 s = g_vk.scale;
    const VkClearRect where = {{{rect.x0 * s, rect.y0 * s}, {u32(rect.width() * s), u32(rect.height() * s)}}, 0, 1};
    p_vkCmdClearAttachments(vk_frame().commands, 2, clear, 1, &where);
}
