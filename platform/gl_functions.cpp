#include "platform/gl_functions.h"

#include "common/log.h"

#include <SDL3/SDL.h>

#define DEFINE_GL_FUNCTION(type, name) PFNGL##type##PROC p_gl##name;
GL_FUNCTIONS(DEFINE_GL_FUNCTION)
OPTIONAL_GL_FUNCTIONS(DEFINE_GL_FUNCTION)

template <typename Function> static bool find(Function& function, const char* name) {
    function = reinterpret_cast<Function>(SDL_GL_GetProcAddress(name));
    return function != nullptr;
}

bool gl_load_functions() {
    bool complete = true;
#define FIND(type, name) find(p_gl##name, "gl" #name);
#define FIND_OR_SAY(type, name)                                                                                                \
    if (!find(p_gl##name, "gl" #name)) {                                                                                       \
        log_error("OpenGL lacks %s", "gl" #name);                                                                              \
        complete = false;                                                                                                      \
    }
    GL_FUNCTIONS(FIND_OR_SAY)
    OPTIONAL_GL_FUNCTIONS(FIND)
    return complete;
}
