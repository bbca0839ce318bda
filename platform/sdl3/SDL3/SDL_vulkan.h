/* Vulkan surfaces for windows made with SDL_WINDOW_VULKAN. Include vulkan.h first. */
#ifndef SDL3_VULKAN_H
#define SDL3_VULKAN_H

#include "SDL3/SDL_video.h"

SDL3_BEGIN
bool sdl3_Vulkan_LoadLibrary(const char* path); /* null for the system's library */
sdl3_FunctionPointer sdl3_Vulkan_GetVkGetInstanceProcAddr(void);
char const* const* sdl3_Vulkan_GetInstanceExtensions(Uint32* count); /* null on error */
bool sdl3_Vulkan_CreateSurface(SDL_Window* window, VkInstance instance, const struct VkAllocationCallbacks* allocator,
                               VkSurfaceKHR* surface);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_Vulkan_LoadLibrary sdl3_Vulkan_LoadLibrary
#define SDL_Vulkan_GetVkGetInstanceProcAddr sdl3_Vulkan_GetVkGetInstanceProcAddr
#define SDL_Vulkan_GetInstanceExtensions sdl3_Vulkan_GetInstanceExtensions
#define SDL_Vulkan_CreateSurface sdl3_Vulkan_CreateSurface
#endif

#endif
