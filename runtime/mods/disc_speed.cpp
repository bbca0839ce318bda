#include "runtime/mods/disc_speed.h"

#include "common/log.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/mod_runtime_local.h"

static int s_disc_divisor = -1, s_disc_instant; // the divisor is -1 if no mod has set the speed

void psx_mod_apply_disc_speed() {
    if (s_disc_divisor < 0) return;
    cdrom_set_game_speed(s_disc_divisor);
    if (s_disc_instant) cdrom_set_instant_rate(s_disc_instant);
}

int psx_mod_set_disc_speed(u32 divisor, u32 instant) {
    constexpr u32 FASTEST = 1024, MOST_SECTORS = 256;
    if (divisor ? divisor > FASTEST || instant : !instant || instant > MOST_SECTORS) {
        log_error("mod rejected disc speed (divisor %u, instant budget %u)", divisor, instant);
        return 0;
    }
    if (PSXTovelV4::mods().own_view) return 0; // the game would diverge from the other players'
    s_disc_divisor = int(divisor);
    s_disc_instant = int(instant);
    psx_mod_apply_disc_speed();
    return 1;
}
