/* Displays and windows. Sizes and positions are in the desktop's coordinates unless they are called pixels. */
#ifndef SDL3_VIDEO_H
#define SDL3_VIDEO_H

#include "SDL3/SDL_rect.h"
#include "SDL3/SDL_surface.h"

typedef struct SDL_Window SDL_Window;
typedef Uint32 SDL_DisplayID; /* 0 means none */
typedef Uint32 SDL_WindowID;

typedef struct sdl3_DisplayMode {
    SDL_DisplayID displayID;
    sdl3_PixelFormat format;
    int w, h;
    float pixel_density; /* pixels per unit of w and h */
    float refresh_rate;  /* Hz; 0 if unknown */
    int refresh_rate_numerator, refresh_rate_denominator;
    void* internal;
} sdl3_DisplayMode;

typedef struct sdl3_GLContextState* sdl3_GLContext;
typedef void (*sdl3_FunctionPointer)(void);

SDL3_BEGIN
const char* sdl3_GetCurrentVideoDriver(void); /* returns null if no driver is running */
SDL_DisplayID sdl3_GetPrimaryDisplay(void);
SDL_DisplayID sdl3_GetDisplayForWindow(SDL_Window* window);
bool sdl3_GetDisplayBounds(SDL_DisplayID display, sdl3_Rect* rect);
bool sdl3_GetDisplayUsableBounds(SDL_DisplayID display, sdl3_Rect* rect);
/* The result is valid until the next call. */
const sdl3_DisplayMode* sdl3_GetCurrentDisplayMode(SDL_DisplayID display);
const sdl3_DisplayMode* sdl3_GetDesktopDisplayMode(SDL_DisplayID display);
/* The list ends with null. One SDL_free frees the list and the modes. */
sdl3_DisplayMode** sdl3_GetFullscreenDisplayModes(SDL_DisplayID display, int* count);
bool sdl3_GetClosestFullscreenDisplayMode(SDL_DisplayID display, int w, int h, float refresh_rate,
                                          bool include_high_density_modes, sdl3_DisplayMode* closest);
void sdl3_free(void* memory);

SDL_Window* sdl3_GetKeyboardFocus(void);
bool sdl3_SetWindowRelativeMouseMode(SDL_Window* window, bool on); /* hides the pointer, and only reports motion */
SDL_Window* sdl3_CreateWindow(const char* title, int w, int h, Uint64 flags);
void sdl3_DestroyWindow(SDL_Window* window);
bool sdl3_HideWindow(SDL_Window* window);
Uint64 sdl3_GetWindowFlags(SDL_Window* window);
const char* sdl3_GetWindowTitle(SDL_Window* window);
bool sdl3_SetWindowTitle(SDL_Window* window, const char* title);
bool sdl3_SetWindowIcon(SDL_Window* window, sdl3_Surface* icon);
bool sdl3_GetWindowPosition(SDL_Window* window, int* x, int* y);
bool sdl3_SetWindowPosition(SDL_Window* window, int x, int y);
bool sdl3_GetWindowSize(SDL_Window* window, int* w, int* h);
bool sdl3_GetWindowSizeInPixels(SDL_Window* window, int* w, int* h);
bool sdl3_SetWindowSize(SDL_Window* window, int w, int h);
/* Returns how much larger text should be: the desktop's scale times the window's pixel density. */
float sdl3_GetWindowDisplayScale(SDL_Window* window);
bool sdl3_GetWindowBordersSize(SDL_Window* window, int* top, int* left, int* bottom, int* right);
bool sdl3_SetWindowBordered(SDL_Window* window, bool bordered);
bool sdl3_SetWindowResizable(SDL_Window* window, bool resizable);
bool sdl3_MaximizeWindow(SDL_Window* window);
bool sdl3_RestoreWindow(SDL_Window* window);
bool sdl3_SetWindowFullscreen(SDL_Window* window, bool fullscreen);
/* Sets what fullscreen means for the window: an exclusive mode or, with null, a window that covers the whole desktop. */
bool sdl3_SetWindowFullscreenMode(SDL_Window* window, const sdl3_DisplayMode* mode);
bool sdl3_SyncWindow(SDL_Window* window); /* waits until the desktop has made all requested changes */

void sdl3_WarpMouseInWindow(SDL_Window* window, float x, float y);
bool sdl3_StartTextInput(SDL_Window* window); /* keys cause text events, too */
bool sdl3_StopTextInput(SDL_Window* window);
bool sdl3_SetClipboardText(const char* text);
bool sdl3_OpenURL(const char* url); /* opens it in the desktop's program for URLs */
char* sdl3_GetClipboardText(void);  /* free it with SDL_free */

bool sdl3_ShowCursor(void);
bool sdl3_HideCursor(void);
bool sdl3_CursorVisible(void);

/* Attributes apply to windows and contexts that are created afterwards. */
bool sdl3_GL_SetAttribute(int attribute, int value);
sdl3_GLContext sdl3_GL_CreateContext(SDL_Window* window); /* also makes it current */
bool sdl3_GL_DestroyContext(sdl3_GLContext context);
bool sdl3_GL_MakeCurrent(SDL_Window* window, sdl3_GLContext context); /* null for no context on this thread */
sdl3_GLContext sdl3_GL_GetCurrentContext(void);
SDL_Window* sdl3_GL_GetCurrentWindow(void);
sdl3_FunctionPointer sdl3_GL_GetProcAddress(const char* name);
bool sdl3_GL_SetSwapInterval(int interval); /* an interval of -1 requests adaptive VSync */
bool sdl3_GL_GetSwapInterval(int* interval);
bool sdl3_GL_SwapWindow(SDL_Window* window);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_WINDOW_FULLSCREEN 0x1ull
#define SDL_WINDOW_OPENGL 0x2ull
#define SDL_WINDOW_HIDDEN 0x8ull
#define SDL_WINDOW_BORDERLESS 0x10ull
#define SDL_WINDOW_RESIZABLE 0x20ull
#define SDL_WINDOW_MINIMIZED 0x40ull
#define SDL_WINDOW_MAXIMIZED 0x80ull
#define SDL_WINDOW_INPUT_FOCUS 0x200ull
#define SDL_WINDOW_HIGH_PIXEL_DENSITY 0x2000ull
#define SDL_WINDOW_VULKAN 0x10000000ull

#define SDL_DisplayMode sdl3_DisplayMode
#define SDL_GetCurrentVideoDriver sdl3_GetCurrentVideoDriver
#define SDL_GetPrimaryDisplay sdl3_GetPrimaryDisplay
#define SDL_GetDisplayForWindow sdl3_GetDisplayForWindow
#define SDL_GetDisplayBounds sdl3_GetDisplayBounds
#define SDL_GetDisplayUsableBounds sdl3_GetDisplayUsableBounds
#define SDL_GetCurrentDisplayMode sdl3_GetCurrentDisplayMode
#define SDL_GetDesktopDisplayMode sdl3_GetDesktopDisplayMode
#define SDL_GetFullscreenDisplayModes sdl3_GetFullscreenDisplayModes
#define SDL_GetClosestFullscreenDisplayMode sdl3_GetClosestFullscreenDisplayMode
#define SDL_free sdl3_free

#define SDL_GetKeyboardFocus sdl3_GetKeyboardFocus
#define SDL_SetWindowRelativeMouseMode sdl3_SetWindowRelativeMouseMode
#define SDL_CreateWindow sdl3_CreateWindow
#define SDL_DestroyWindow sdl3_DestroyWindow
#define SDL_HideWindow sdl3_HideWindow
#define SDL_GetWindowFlags sdl3_GetWindowFlags
#define SDL_GetWindowTitle sdl3_GetWindowTitle
#define SDL_SetWindowTitle sdl3_SetWindowTitle
#define SDL_SetWindowIcon sdl3_SetWindowIcon
#define SDL_GetWindowPosition sdl3_GetWindowPosition
#define SDL_SetWindowPosition sdl3_SetWindowPosition
#define SDL_GetWindowSize sdl3_GetWindowSize
#define SDL_GetWindowSizeInPixels sdl3_GetWindowSizeInPixels
#define SDL_SetWindowSize sdl3_SetWindowSize
#define SDL_GetWindowDisplayScale sdl3_GetWindowDisplayScale
#define SDL_GetWindowBordersSize sdl3_GetWindowBordersSize
#define SDL_SetWindowBordered sdl3_SetWindowBordered
#define SDL_SetWindowResizable sdl3_SetWindowResizable
#define SDL_MaximizeWindow sdl3_MaximizeWindow
#define SDL_RestoreWindow sdl3_RestoreWindow
#define SDL_SetWindowFullscreen sdl3_SetWindowFullscreen
#define SDL_SetWindowFullscreenMode sdl3_SetWindowFullscreenMode
#define SDL_SyncWindow sdl3_SyncWindow

#define SDL_WarpMouseInWindow sdl3_WarpMouseInWindow
#define SDL_StartTextInput sdl3_StartTextInput
#define SDL_StopTextInput sdl3_StopTextInput
#define SDL_SetClipboardText sdl3_SetClipboardText
#define SDL_OpenURL sdl3_OpenURL
#define SDL_GetClipboardText sdl3_GetClipboardText

#define SDL_ShowCursor sdl3_ShowCursor
#define SDL_HideCursor sdl3_HideCursor
#define SDL_CursorVisible sdl3_CursorVisible

#define SDL_GL_DOUBLEBUFFER 5
#define SDL_GL_DEPTH_SIZE 6
#define SDL_GL_STENCIL_SIZE 7
#define SDL_GL_CONTEXT_MAJOR_VERSION 17
#define SDL_GL_CONTEXT_MINOR_VERSION 18
#define SDL_GL_CONTEXT_FLAGS 20
#define SDL_GL_CONTEXT_PROFILE_MASK 21
#define SDL_GL_SHARE_WITH_CURRENT_CONTEXT 22
#define SDL_GL_CONTEXT_PROFILE_CORE 0x0001

#define SDL_GLContext sdl3_GLContext
#define SDL_FunctionPointer sdl3_FunctionPointer
#define SDL_GL_SetAttribute sdl3_GL_SetAttribute
#define SDL_GL_CreateContext sdl3_GL_CreateContext
#define SDL_GL_DestroyContext sdl3_GL_DestroyContext
#define SDL_GL_MakeCurrent sdl3_GL_MakeCurrent
#define SDL_GL_GetCurrentContext sdl3_GL_GetCurrentContext
#define SDL_GL_GetCurrentWindow sdl3_GL_GetCurrentWindow
#define SDL_GL_GetProcAddress sdl3_GL_GetProcAddress
#define SDL_GL_SetSwapInterval sdl3_GL_SetSwapInterval
#define SDL_GL_GetSwapInterval sdl3_GL_GetSwapInterval
#define SDL_GL_SwapWindow sdl3_GL_SwapWindow
#endif

#endif
