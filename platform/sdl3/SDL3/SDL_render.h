/* Drawing textures into a window. */
#ifndef SDL3_RENDER_H
#define SDL3_RENDER_H

#include "SDL3/SDL_video.h"

typedef struct SDL_Renderer SDL_Renderer;
typedef struct SDL_Texture SDL_Texture;
typedef int sdl3_TextureAccess;
typedef Uint32 sdl3_BlendMode;

typedef struct sdl3_FColor { /* each component is from 0 to 1 */
    float r, g, b, a;
} sdl3_FColor;

typedef enum SDL_RendererLogicalPresentation {
    SDL_LOGICAL_PRESENTATION_DISABLED,
    SDL_LOGICAL_PRESENTATION_STRETCH,
    SDL_LOGICAL_PRESENTATION_LETTERBOX,
    SDL_LOGICAL_PRESENTATION_OVERSCAN,
    SDL_LOGICAL_PRESENTATION_INTEGER_SCALE
} SDL_RendererLogicalPresentation;

SDL3_BEGIN
/* Uses the driver `name` if there is one, else the driver in the hint SDL_RENDER_DRIVER, or else any driver. */
SDL_Renderer* sdl3_CreateRenderer(SDL_Window* window, const char* name);
void sdl3_DestroyRenderer(SDL_Renderer* renderer);
const char* sdl3_GetRendererName(SDL_Renderer* renderer);
bool sdl3_SetRenderVSync(SDL_Renderer* renderer, int vsync);
bool sdl3_GetRenderOutputSize(SDL_Renderer* renderer, int* w, int* h); /* pixels */
/* Only letterboxing, integer scaling and none are supported here. */
bool sdl3_SetRenderLogicalPresentation(SDL_Renderer* renderer, int w, int h, SDL_RendererLogicalPresentation mode);
bool sdl3_GetRenderLogicalPresentation(SDL_Renderer* renderer, int* w, int* h, SDL_RendererLogicalPresentation* mode);
bool sdl3_SetRenderDrawColor(SDL_Renderer* renderer, Uint8 r, Uint8 g, Uint8 b, Uint8 a);
bool sdl3_RenderClear(SDL_Renderer* renderer);
bool sdl3_RenderTexture(SDL_Renderer* renderer, SDL_Texture* texture, const sdl3_FRect* from, const sdl3_FRect* to);
/* Draws triangles. Strides are in bytes, and each index has `size_indices` bytes. */
bool sdl3_RenderGeometryRaw(SDL_Renderer* renderer, SDL_Texture* texture, const float* xy, int xy_stride,
                            const sdl3_FColor* color, int color_stride, const float* uv, int uv_stride, int num_vertices,
                            const void* indices, int num_indices, int size_indices);
bool sdl3_SetRenderClipRect(SDL_Renderer* renderer, const sdl3_Rect* rect);         /* null for no limit */
sdl3_Surface* sdl3_RenderReadPixels(SDL_Renderer* renderer, const sdl3_Rect* rect); /* null for the whole picture */
bool sdl3_RenderPresent(SDL_Renderer* renderer);

SDL_Texture* sdl3_CreateTexture(SDL_Renderer* renderer, sdl3_PixelFormat format, sdl3_TextureAccess access, int w, int h);
void sdl3_DestroyTexture(SDL_Texture* texture);
bool sdl3_UpdateTexture(SDL_Texture* texture, const sdl3_Rect* rect, const void* pixels, int pitch);
bool sdl3_SetTextureScaleMode(SDL_Texture* texture, sdl3_ScaleMode mode);
bool sdl3_SetTextureBlendMode(SDL_Texture* texture, sdl3_BlendMode mode);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_TEXTUREACCESS_STATIC 0
#define SDL_TEXTUREACCESS_STREAMING 1
#define SDL_BLENDMODE_NONE 0u
#define SDL_BLENDMODE_BLEND 1u

#define SDL_TextureAccess sdl3_TextureAccess
#define SDL_BlendMode sdl3_BlendMode

#define SDL_CreateRenderer sdl3_CreateRenderer
#define SDL_DestroyRenderer sdl3_DestroyRenderer
#define SDL_GetRendererName sdl3_GetRendererName
#define SDL_SetRenderVSync sdl3_SetRenderVSync
#define SDL_GetRenderOutputSize sdl3_GetRenderOutputSize
#define SDL_SetRenderLogicalPresentation sdl3_SetRenderLogicalPresentation
#define SDL_GetRenderLogicalPresentation sdl3_GetRenderLogicalPresentation
#define SDL_SetRenderDrawColor sdl3_SetRenderDrawColor
#define SDL_RenderClear sdl3_RenderClear
#define SDL_FColor sdl3_FColor
#define SDL_RenderTexture sdl3_RenderTexture
#define SDL_RenderGeometryRaw sdl3_RenderGeometryRaw
#define SDL_SetRenderClipRect sdl3_SetRenderClipRect
#define SDL_RenderReadPixels sdl3_RenderReadPixels
#define SDL_RenderPresent sdl3_RenderPresent

#define SDL_CreateTexture sdl3_CreateTexture
#define SDL_DestroyTexture sdl3_DestroyTexture
#define SDL_UpdateTexture sdl3_UpdateTexture
#define SDL_SetTextureScaleMode sdl3_SetTextureScaleMode
#define SDL_SetTextureBlendMode sdl3_SetTextureBlendMode
#endif

#endif
