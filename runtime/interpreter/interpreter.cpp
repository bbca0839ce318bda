#include "runtime/interpreter/interpreter_local.h"

#include "runtime/core/dispatch.h"
#include "runtime/memory/memory.h"

u64 g_dirty_ram_blocks_run, g_dirty_ram_insns_run;
UnsupportedInstruction g_interpreter_unsupported;

int interpreter_run(CPUState* ctx, u32 pc, u32 return_pc) {
    u32 word;
    g_dirty_ram_blocks_run++;
    for (bool first = true;; first = false) {
        if (!first && dispatch_wants_address(pc)) break;
        if (!psx_peek_word(pc, &word) || !instruction_is_supported({word})) {
            g_interpreter_unsupported = {"primary opcode", pc, word, g_interpreter_unsupported.count + 1};
            if (first) return 0;
            break;
        }
        bool transferred;
        u32 next = interpreter_step(ctx, pc, &transferred);
        g_dirty_ram_insns_run++;
        bool stuck = next == pc && transferred && g_interpreter_unsupported.pc == pc + 4;
        pc = next;
        if (stuck || (transferred && (pc == return_pc || pc == 0))) break;
    }
    ctx->pc = pc;
    return 1;
}

void interpreter_note_code_write(u32) {}
void interpreter_forget_decoded_code() {}
u32 dirty_ram_ld_delay_flush(u32*) { return 0; }
void dirty_ram_ld_delay_discard() {}
void dirty_ram_ld_delay_save(LoadDelay*) {}
void dirty_ram_ld_delay_restore(const LoadDelay*) {}
int psx_exec_phase() { return 0; }
int dirty_ram_interp_is_active() { return 0; }
