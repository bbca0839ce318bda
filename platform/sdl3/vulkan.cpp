// Vulkan surfaces. SDL 2 reports extensions per window; here they don't depend on one.
#define SDL3_LAYER
#define VK_NO_PROTOTYPES
#include <vulkan/vulkan.h>

#include "SDL3/SDL_vulkan.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_vulkan.h>

bool sdl3_Vulkan_LoadLibrary(const char* path) { return SDL_Vulkan_LoadLibrary(path) == 0; }

sdl3_FunctionPointer sdl3_Vulkan_GetVkGetInstanceProcAddr() {
    return reinterpret_cast<sdl3_FunctionPointer>(SDL_Vulkan_GetVkGetInstanceProcAddr());
}

char const* const* sdl3_Vulkan_GetInstanceExtensions(Uint32* count) {
    static const char* s_names[16];
    unsigned n = 16;
    if (!SDL_Vulkan_GetInstanceExtensions(nullptr, &n, s_names)) return nullptr;
    *count = n;
    return s_names;
}

bool sdl3_Vulkan_CreateSurface(SDL_Window* window, VkInstance instance, const VkAllocationCallbacks*, VkSurfaceKHR* surface) {
    return SDL_Vulkan_CreateSurface(window, instance, surface);
}
