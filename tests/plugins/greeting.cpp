// A title's plugin in C++.
#include "runtime/include/plugin_api.h"

#include <cstdio>

PSX_PLUGIN(greeting) {
    psx_mod_register_activation_plugin("test.greeting", [] {
        char name[16];
        if (psx_mod_current_option_value("name", name, sizeof name)) printf("hello, %s\n", name);
        printf("the title lists %d %d\n", psx_mod_set_draw_distance_clamp(1), psx_mod_set_immediate_selector(0, 1));
    });
    psx_mod_register_option_changed_plugin("test.greeting", [](const char*, const char*) { return 1; });
}
