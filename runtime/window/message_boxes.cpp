#include "runtime/window/message_boxes.h"

#include "common/log.h"
#include "common/text.h"
#include "common/types.h"
#include "platform/forks.h"
#include "platform/native_stack.h"
#include "runtime/window/message_screen.h"

#include <SDL3/SDL.h>
#include <unistd.h>

const char* g_title_name = "PSXTovel";

static bool s_unattended, s_on_television;
void host_messages_set_unattended(bool on) { s_unattended = on; }
void host_messages_set_on_television(bool on) { s_on_television = on; }

static void show(u32 kind, const char* title, const std::string& text) {
    log_plain_error("%s: %s", title, text.c_str());
    if (s_unattended) return;
    if (current_thread_id() == getpid() && message_screen_show(title, text, s_on_television)) return;
    const TiedForks box; // SDL may fork a process for the box, which has to end with ours
    // Desktops show no message box at all if its text isn't valid UTF-8. File names from other systems may cause this.
    SDL_ShowSimpleMessageBox(kind, title, as_utf8(text).c_str(), nullptr);
}

void launcher_warning(const char* title, const std::string& text) { show(SDL_MESSAGEBOX_WARNING, title, text); }
void launcher_information(const char* title, const std::string& text) { show(SDL_MESSAGEBOX_INFORMATION, title, text); }

bool pick_runtime_file(const std::string& title, const std::vector<FileFilter>& filters, std::filesystem::path& chosen,
                       const char* option) {
    if (s_unattended) {
        log_error("headless — cannot prompt for '%s'.\n"
                  "  Supply it on the command line:  %s <path>   (or set it in game.toml).",
                  title.c_str(), option);
        return false;
    }
    const std::string path = dialog_choose(FileChoice::open_file, title, filters);
    if (path.empty()) return false;
    chosen = path;
    return true;
}
