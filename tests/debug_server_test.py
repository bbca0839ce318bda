"""Inspects and controls a running guest through the debug server. Run this in the build folder."""
import functools
import json
import os
import pathlib
import random
import re
import shutil
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest
from unittest import mock

sys.path.insert(0, str(pathlib.Path(__file__).parent.parent / "tools"))
from debug_client import Client, Refused  # noqa: E402

RELEASED, CROSS, START = 0xFFFF, 0xBFFF, 0xFFF7
PROGRAM = "guest/test_watched.exe"

# All commands that tools may send. The first list has those that are answered without fields. The second has those that need
# fields, a window or a disc.
ANSWERED = """
a0_history accurate_blending audio_events audio_stats autocompile_run autocompile_status batch_sites bios_info
bioscall_dump bloom c0_history call_focus_dump call_focus_reset call_focus_stats callret_watch capture_freeze
capture_mark capture_quads card_data_writes card_data_writes_reset card_handoff card_mgr_clear card_mgr_trace
card_read_summary card_read_summary_reset card_trace_dump card_txn_dump cd_overwrite cd_read_log cd_reinsert
cdrom_bursts cdrom_command_history cdrom_command_history_clear cdrom_instant_rate cdrom_sector_dump
cdrom_sector_history cdrom_sector_history_clear cdrom_state cdrom_timing cdrom_timing_dump cdrom_trace_clear
cdrom_trace_dump ce_profile chain_trace clear_input cyc_watch_clear cyc_watch_dump cycles_to_next_event d44_ring
data_shards devtrace_ctl devtrace_dump dirty_block_dump_file dirty_block_log dirty_break_clear dirty_break_state
dirty_flow_log dirty_insn_dump_file dirty_insn_gate dirty_insn_log dirty_ram_stats dirty_ram_unsupported
disc_tray_log disp_ring dispatch_stats dispatch_tail display_ring_stats display_timing dithering dma_cdrom_history
dma_hold_ring dma_hold_stats dma_state dma_trace_clear dma_trace_dump dump_buffer dynres evcb_snapshot
evcb_walk_dump evcb_walk_stats event_ring_clear event_ring_dump event_ring_tail first_failure fmv_chroma fmv_state
fn_clear fn_disable fn_entry_dump fn_entry_tail fn_exit_dump fn_filter fn_stats fntrace_arm_clear fntrace_armed
fntrace_clear fntrace_dump frame frame_fingerprint frame_gen frame_trace frame_wall_ring freeze_check func_override
game_options gcp_ring geom_correction get_quads get_registers get_snapshots gl_coh_ring gl_interp gl_present_ring
gl_texwin_batch gl_wide_fast gl_ws_ablate gp1_dump gpu_opcodes gpu_ring_stats gpu_state gpu_timeline gte_frame_stats
gte_intpl_dump gte_latch_dump gte_ring_dump gte_state guest_tty_dump hd_textures hd_uploads history hle_dump
host_launch_timings host_pause host_profile host_span_ring idle_skip imask_trace input_route_clear
input_route_status input_route_stop insn_freeze insn_freeze_snapshot insn_freeze_status insn_freeze_target
irq_exc_stats irq_state irqctx_ring kernel_bless latency load_transitions lockstep lockstep_func mc_status
mdec_state mdec_trace mdec_trace_clear menu_host mmio_clear mmio_dump mod_counters nclip_stats netplay_status
openxr_control openxr_hands openxr_input openxr_stats openxr_views overlay_candidates overlay_capture_dump
overlay_cps_probe overlay_diff_off overlay_diff_on overlay_dump overlay_fp_dump overlay_irq_ratelimit
overlay_irq_suppress_off overlay_irq_suppress_on overlay_loader_status overlay_native_block overlay_native_off
overlay_native_on overlay_native_ring overlay_rescan overlay_shadow_detail overlay_shadow_dump
overlay_static_entries pace_state pad_status parity_ctl parity_dump pc_probe_clear pc_probe_dump perf pgxp
pgxp_miss_ring pgxp_shadow pgxp_store_ring pgxp_tri_ring phase_hot phase_profile ping post_aa post_shader
present_image_ring_stats present_ring present_shot_seq probe_clear probe_trace qorv_freshfix ra_load_watch
record_frame record_frame_dump record_reads_dump render_pass_dump render_pass_refuse render_pass_stats render_thread
resident_events resident_status restore_trace restore_trace_clear rewind_status rtrace_clear rtrace_dump
rtrace_ranges rtrace_stats runtime_menu s3_smear_watch savestate_status scanline segment_misses sio_arm_audit
sio_burst_stats sio_ctrl_reg_clear sio_ctrl_reg_trace sio_irq_dump sio_pc_trace sio_state sio_trace snapshot_status
sp_ring spu_events spu_events_reset spu_ram spu_status spu_voices sreg_trace_clear sreg_trace_dump sreg_trace_find
sreg_trace_stats stack_profile starv_ring stereo_dump stereo_stats texture_filter texture_lod thread_ctx_ring
thread_trace thread_trace_clear timers_state turbo_audio_sink turbo_loads turbo_state unknown_dispatch_log
vblank_rate video_info vk_perf vram_peek vsync_query_hle warm_cd_route ws_backdrop_margin ws_backdrop_ring
ws_backdrop_stretch ws_dbg_stretch ws_dome ws_dome_probe ws_far_threshold ws_nw ws_tag_stats ws_ui_groups
wtrace_all_dump wtrace_all_reset wtrace_all_stats wtrace_boot_dump wtrace_boot_reset wtrace_boot_stats
wtrace_boot_summary wtrace_clear wtrace_disarm_all wtrace_dump wtrace_ranges wtrace_reset wtrace_stats
wtrace_trans_dump wtrace_trans_reset wtrace_trans_stats xlate xprobe xprobe_arm xprobe_watch
""".split()
REFUSED = """
audio_wav card_buffer_dump continue cyc_watch debug_key dirty_break_range disc_select dispatch_check display_aspect
display_ring_aux display_ring_get dump_ram dynres_check dynres_force fntrace_arm frame_perf frame_range
frame_timeseries get_frame gl_fbo_peek gl_vram_diff gpu_frame_dump host_button host_key host_mouse host_osd_shot
input_route_append input_route_start mem_words mod_cmd overlay_native_event_granularity pause pc_probe_arm
present_image_ring_get present_shot press read_frame_ram read_ram restore_trace_window rtrace_arm run_to_frame
savestate screenshot screenshot_file screenshot_hires screenshot_wide_hires set_input set_snapshot
sio_ctrl_reg_window sio_irq_window sio_pc_window sio_trace_window step turbo unwatch video_set watch wide_full
wide_shot window_size write_ram ws_aspect ws_aspect_cone_site ws_census ws_hud_mode ws_margin wtrace_add wtrace_arm
wtrace_del wtrace_disarm wtrace_range
""".split()


def free_port():
    with socket.socket() as probe:
        probe.bind(("127.0.0.1", 0))
        return probe.getsockname()[1]


class Program(Client):
    """A started program, whose debug server is listening."""

    def __init__(self, *command, **start):
        super().__init__(free_port())
        self.process = subprocess.Popen([*command, "--debug-port", str(self.port)], stdout=subprocess.PIPE,
                                        stderr=subprocess.PIPE, **start)
        self.greeting = ""
        while "LISTENING" not in self.greeting:
            line = self.process.stderr.readline().decode()
            assert line, self.greeting
            self.greeting += line

    def wait_for(self, command, **members):
        while (answer := self.ask(command)) | members != answer:
            time.sleep(0.01)

    def end(self):
        if self.process.poll() is None:
            self.process.kill()
        self.process.communicate()


class Guest(Program):
    """Runs guest/tests/watched.c, whose state begins with these words."""

    FRAMES, PAD, HANG, LEAVE = range(4)

    def __init__(self, *options):
        super().__init__("bin/run_exe", PROGRAM, *options)

    @functools.cached_property
    def state(self):
        return int(re.match(rb"state (\w+)", self.process.stdout.readline())[1], 16)

    def get(self, word):
        return self.read_word(self.state + 4 * word)

    def set(self, word, value):
        self.write(self.state + 4 * word, bytes([value]))


class DebugServer(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.guest = Guest("--pad", "0:")

    @classmethod
    def tearDownClass(cls):
        cls.guest.end()

    def setUp(self):
        self.guest.pause()
        self.addCleanup(self.guest.resume)
        self.guest.step()  # runs to the end of a frame

    # --- Looking ---
    def test_memory_reads_as_the_guest_would(self):
        guest, state = self.guest, self.guest.state
        words = guest.ask("mem_words", addr=hex(state), count=2)["words"]
        self.assertEqual([int(word, 16) for word in words], [guest.get(guest.FRAMES), guest.get(guest.PAD)])
        for address in hex(state), f"{state:x}", state:  # text is hexadecimal, and numbers are used as they are
            self.assertEqual(guest.ask("dump_ram", addr=address, len=4)["hex"], guest.read(state, 4).hex())
        self.assertEqual(len(guest.read(0x80000000, 1 << 30)), 2 << 20)

    def test_registers_are_those_of_the_program(self):
        registers = self.guest.ask("get_registers")
        self.assertEqual(registers["gpr"][0], "0x00000000")
        function = self.guest.ask("freeze_check")["current_func"]  # not the kernel function that was called last
        for place in registers["pc"], function:
            self.assertTrue(0x80010000 <= int(place, 16) < 0x80020000, (function, registers))
        self.assertTrue(int(registers["gpr"][29], 16) > 0x801F0000, registers)

    def test_vram_shows_what_was_drawn(self):
        self.guest.step(70)
        frame = self.guest.get(self.guest.FRAMES) - 2  # the last frame that has certainly been drawn
        red, green, blue = (frame * 0x040810 >> shift & 0xFF for shift in (0, 8, 16))
        pixel = self.guest.vram(frame % 64 * 16, 0, 1, 1)[0][0]
        self.assertEqual(pixel, red >> 3 | green >> 3 << 5 | blue >> 3 << 10)
        with tempfile.TemporaryDirectory() as folder:
            self.guest.save_vram(f"{folder}/vram.png")
            self.assertEqual(pathlib.Path(f"{folder}/vram.png").read_bytes()[:8], b"\x89PNG\r\n\x1a\n")

    def test_past_frames_can_be_inspected(self):
        guest = self.guest
        guest.ask("display_ring_stats")
        guest.step(70)
        ring = guest.ask("display_ring_stats")
        newest = ring["newest_frame"]
        self.assertEqual((ring["valid"], ring["oldest_frame"]), (64, newest - 63))
        with tempfile.TemporaryDirectory() as folder:
            path = f"{folder}/vram"
            guest.ask("display_ring_aux", frame=newest, path=path)
            words = struct.unpack("<524288H", pathlib.Path(path).read_bytes())
            self.assertEqual([list(words[y * 1024:y * 1024 + 128]) for y in range(16)],
                             [list(row) for row in guest.vram(0, 0, 128, 16)])
            with self.assertRaisesRegex(Refused, "not in display ring"):
                guest.ask("display_ring_aux", frame=newest - 64, path=path)
        commands = guest.ask("gpu_frame_dump", frame=newest)["entries"]
        drawn = [int(command["w"][0], 16) & 0xFFFFFF for command in commands if command["op"] in ("0x02", "0x60")]
        frame = guest.get(guest.FRAMES)
        self.assertTrue({(frame - late) * 0x040810 & 0xFFFFFF for late in range(3)} & set(drawn), (frame, commands))

    def test_watched_bytes_are_reported(self):
        guest, unused = self.guest, "0x801C0000"
        self.assertEqual(guest.ask("watch", addr=unused)["addr"], unused)
        guest.ask("write_ram", addr=unused, val="1AB")
        guest.step()
        event = json.loads(next(line for line in guest.process.stderr if line.startswith(b"{")))  # warnings may come first
        self.assertEqual((event["addr"], event["old"], event["new"]), (unused, "0x00", "0xAB"))
        guest.ask("unwatch", addr=unused)

    def test_history_keeps_each_frame(self):
        guest = self.guest
        guest.ask("set_snapshot", slot=1, addr=hex(guest.state))
        guest.step(3)
        newest = guest.ask("history")["newest"]
        self.assertEqual(newest, guest.ask("frame")["frame"] - 1)
        counts = [int.from_bytes(bytes.fromhex(
            guest.ask("read_frame_ram", frame=frame, addr=hex(guest.state), len=4)["hex"]), "little")
            for frame in (newest - 2, newest - 1, newest)]
        self.assertEqual(counts, list(range(counts[0], counts[0] + 3)))
        self.assertEqual(len(guest.ask("frame_range", start=newest, end=newest + 1)["frames"]), 2)
        with self.assertRaisesRegex(Refused, "not in any snapshot"):
            guest.ask("read_frame_ram", frame=newest, addr=hex(guest.state + 1), len=128)

    def test_accesses_of_one_frame_are_recorded(self):
        guest = self.guest
        guest.ask("record_frame", frame=guest.ask("frame")["frame"] + 1)
        guest.step(3)
        count = guest.get(guest.FRAMES)
        entries = guest.ask("record_frame_dump", kind=0, count=4000)["entries"]
        written = [int(entry["val"], 16) for entry in entries if int(entry["addr"], 16) == guest.state]
        self.assertEqual(len(written), 1)
        self.assertTrue(count - 3 <= written[0] <= count, (written, count))
        read = guest.ask("record_frame_dump", kind=4, count=1)["entries"][0]
        self.assertEqual(guest.read_word(int(read["pc"], 16)) >> 29, 4, "a load")

    def test_native_code_can_be_controlled(self):
        ask = self.guest.ask
        self.assertEqual(ask("overlay_irq_ratelimit", n=0)["ratelimit"], 1)
        self.assertEqual(ask("overlay_irq_suppress_off")["irq_suppress"], 0)
        for mode, chosen in ("conservative", "conservative"), ("Conservative", "normal"):
            self.assertEqual(ask("overlay_native_event_granularity", mode=mode)["event_granularity"], chosen)
            self.guest.step()
        ask("overlay_diff_on")
        self.guest.step(3)
        ask("overlay_diff_off")
        shadow = ask("overlay_shadow_dump")["shadow"]
        self.assertEqual(shadow["shadow_calls"], 0)  # only overlays are checked, and this guest loads none
        self.assertEqual(shadow["records"], [])
        entries = ask("overlay_static_entries", limit=-5)
        self.assertGreater(entries["entries"], 0)
        self.assertEqual(entries["top"], [])

    def test_recorders_show_what_the_guest_does(self):
        guest = self.guest
        guest.ask("callret_watch", lo="80000500", hi="80002000")  # the kernel's handlers
        for command in "event_ring_tail", "gcp_ring", "hle_dump":
            guest.ask(command)
        guest.step(3)
        kinds = [event["kind"] for event in guest.ask("event_ring_tail", n=4000)["ring"]["events"]]
        self.assertIn("IRQ_DELIVER", kinds)
        self.assertIn("ISTAT_CHANGE", kinds)
        profile = guest.ask("gcp_ring", key="block")
        self.assertAlmostEqual(profile["weight"], 3 * 564480 / profile["period"], delta=profile["period"])
        self.assertTrue(0x80010000 <= int(profile["top"][0]["addr"], 16) < 0x80012000, profile["top"])  # where this guest waits
        self.assertEqual(guest.ask("hle_dump", tail=100)["entries"], [])  # this guest makes no calls of that kind
        calls = guest.ask("callret_watch")["entries"]
        self.assertTrue(any(call["s0_a"] == call["s0_b"] and int(call["pc_a"], 16) == int(call["pc"], 16) + 8
                            for call in calls), calls)
        guest.ask("callret_watch", disarm=True)

    def test_stores_are_traced_to_their_instructions(self):
        guest = self.guest
        guest.ask("wtrace_range", lo=hex(guest.state), hi=hex(guest.state + 4))
        guest.ask("wtrace_reset")
        count = guest.get(guest.FRAMES)
        guest.step(3)
        stores = guest.ask("wtrace_dump")["entries"]
        self.assertEqual([(int(store["old"], 16), int(store["new"], 16)) for store in stores],
                         [(count + n, count + n + 1) for n in range(3)])
        instruction = guest.read_word(int(stores[0]["pc"], 16))
        base, offset = instruction >> 21 & 31, instruction & 0xFFFF
        self.assertEqual(instruction >> 26, 0x2B, "sw")
        guest.ask("pc_probe_arm", pcs=stores[0]["pc"], n=1)
        guest.step()
        registers = list(guest.ask("pc_probe_dump")["samples"][0]["regs"].values())
        self.assertEqual(int(registers[base], 16) + offset, guest.state)
        summary = guest.ask("wtrace_boot_summary", addr_lo=hex(guest.state), addr_hi=hex(guest.state + 4))["entries"]
        self.assertGreaterEqual(summary[0]["writes"], 4)
        guest.ask("wtrace_disarm", slot=0)
        guest.ask("pc_probe_clear")
        guest.step()
        self.assertEqual(guest.ask("wtrace_stats")["total"], 4)

    def test_the_path_to_an_instruction_is_recorded(self):
        guest = self.guest
        guest.ask("fn_filter", lo="80010000", hi="80200000")
        guest.ask("irqctx_ring")
        guest.step(2)
        handler = guest.ask("fn_entry_tail")["entries"][-1]["func"]
        guest.ask("fn_disable")
        interrupt = guest.ask("irqctx_ring")["entries"][-1]
        self.assertEqual(interrupt["exit_pc"], interrupt["take_pc"])
        guest.ask("insn_freeze", addr=handler, nth=2)
        guest.step(3)
        self.assertIs(guest.ask("insn_freeze_status")["frozen"], True)
        call = guest.ask("dirty_insn_log", count=1)["entries"][0]
        self.assertEqual(int(call["insn"], 16) & 0xFC00003F, 9, "the kernel's jalr")
        self.assertEqual(guest.ask("insn_freeze_snapshot")["regs"]["ra"], f"0x{int(call['pc'], 16) + 8:08X}")
        guest.ask("insn_freeze", addr="0")
        guest.step(3)
        held = guest.ask("dirty_insn_log", count=1)["available"]
        with tempfile.TemporaryDirectory() as folder:
            saved = guest.ask("dirty_insn_dump_file", path=f"{folder}/instructions.json")
        self.assertEqual((saved["entries"], held), (65536, 65536), "more than an answer could hold")
        guest.ask("dirty_insn_log", arm=0)

    def test_watches_catch_code_ranges_and_return_addresses(self):
        """Catches the guest when it enters a range of code, and when it loads a value into ra."""
        guest = self.guest
        guest.ask("fn_filter", lo="80010000", hi="80200000")
        guest.step()
        call = guest.ask("fn_entry_tail")["entries"][-1]
        guest.ask("fn_disable")
        function = int(call["func"], 16)
        guest.ask("irqctx_ring")
        guest.step()
        restored = guest.ask("irqctx_ring")["entries"][-1]["ra_saved"]  # the kernel's handler loads this value into ra
        guest.ask("dirty_break_range", lo=hex(function), hi=hex(function + 64))
        guest.ask("ra_load_watch", value=restored)
        guest.step(3)
        caught = guest.ask("dirty_break_state")
        self.assertEqual((caught["active"], caught["hits"]), (False, 1))
        self.assertEqual((caught["target"], caught["ra"]), (call["func"], call["ra"]))
        loaded = guest.ask("ra_load_watch")
        self.assertIs(loaded["valid"], True)
        instruction = guest.read_word(int(loaded["load_pc"], 16))
        self.assertEqual(instruction >> 16 & 0xFC1F, 0x8C1F, "lw ra")
        guest.ask("ra_load_watch", value=0)

    def test_filters_search_all_recorded_events(self):
        guest = self.guest
        guest.ask("event_ring_tail")
        guest.step(5)
        blanks = guest.ask("devtrace_dump", src=0, count=2)["events"]
        self.assertEqual([event["src"] for event in blanks], ["vblank"] * 2)
        guest.ask("wtrace_range", lo=hex(guest.state), hi=hex(guest.state + 4))
        guest.step(5)
        first, last = guest.ask("wtrace_dump", count=1), guest.ask("wtrace_dump", count=1, newest=1)
        self.assertEqual((first["emitted"], last["emitted"]), (1, 1))
        self.assertGreaterEqual(last["entries"][0]["seq"] - first["entries"][0]["seq"], 4)
        guest.ask("wtrace_disarm_all")

    def test_time_between_two_instructions_is_measured(self):
        guest = self.guest
        guest.ask("fn_filter", lo="80010000", hi="80200000")
        guest.step()
        call = guest.ask("fn_entry_tail")["entries"][-1]
        guest.ask("fn_disable")
        guest.ask("cyc_watch", pc=call["func"], end=call["ra"], n=2)
        guest.step(4)
        visits = guest.ask("cyc_watch_dump")
        self.assertEqual((visits["armed"], visits["hits"]), (0, 2))
        self.assertEqual(visits["entries"][0]["cycles"], visits["entries"][1]["cycles"])

    # --- Steering ---
    def test_steps_are_whole_frames(self):
        before = self.guest.get(self.guest.FRAMES)
        self.assertEqual(self.guest.get(self.guest.FRAMES), before)
        for frames in 1, 1, 10:
            self.guest.step(frames)
            before += frames
            self.assertEqual(self.guest.get(self.guest.FRAMES), before)
        self.assertEqual(self.guest.ask("ws_tag_stats")["frame"], self.guest.ask("frame")["frame"])

    def test_pads_are_overridden(self):
        guest = self.guest
        guest.ask("set_input", buttons=hex(CROSS))
        guest.step(4)
        self.assertEqual(guest.get(guest.PAD), CROSS)
        guest.ask("clear_input")
        guest.step(4)
        self.assertEqual(guest.get(guest.PAD), RELEASED)

    def test_pressed_buttons_override_the_gamepad(self):
        guest = self.guest
        guest.ask("set_input", layer="host", buttons=hex(CROSS), lt=200)
        for pressed, seen in (None, CROSS & ~0x0100), (START, START), (None, CROSS & ~0x0100):
            if pressed:
                guest.ask("press", buttons=pressed, frames=2)
                guest.step(1)
            guest.step(2 if pressed else 4)
            self.assertEqual(guest.get(guest.PAD), seen)
        status = guest.ask("pad_status")
        self.assertEqual((status["host_layer"], status["host_lt"]), (True, 200))
        guest.ask("clear_input")
        guest.step(4)
        self.assertEqual(guest.get(guest.PAD), RELEASED)

    def test_the_players_pad_is_restored(self):
        guest = self.guest
        before = guest.ask("pad_status")["slot0"]
        for override, key in ({"connected": 0}, "connected"), ({"pad_type": 1}, "type"):
            guest.ask("press", buttons=RELEASED, **override)
            guest.step(4)
            self.assertNotEqual(guest.ask("pad_status")["slot0"][key], before[key])
            guest.ask("clear_input")
            guest.step(4)
            self.assertEqual(guest.ask("pad_status")["slot0"], before)

    def test_a_sequence_of_buttons_is_played(self):
        guest = self.guest
        guest.ask("input_route_clear")
        for buttons in START, CROSS:
            guest.ask("input_route_append", frames=2, buttons=buttons)
        guest.ask("input_route_start")
        seen = []
        for _ in range(10):
            guest.step()
            seen.append(guest.get(guest.PAD))
        self.assertEqual([seen.count(buttons) for buttons in (START, CROSS)], [2, 2])
        self.assertEqual(seen[-1], RELEASED)

    def test_the_host_can_be_controlled(self):
        guest = self.guest
        for fields, enabled in ({"enabled": 1}, 1), ({"on": 0}, 0):
            guest.ask("turbo", **fields)
            self.assertEqual(guest.ask("turbo_state")["enabled"], enabled)
        self.assertFalse(guest.ask("host_key", name="no such key")["ok"])
        self.assertEqual(guest.ask("menu_host")["attached"], 0, "there is no window")
        self.assertTrue(guest.ask("runtime_menu")["ok"])
        answer = guest.ask("runtime_menu", op="open")
        self.assertEqual((answer["ok"], answer["open"]), (False, False), "there is one disc at most")
        self.assertEqual(guest.ask("netplay_status")["active"], 0)

    def test_a_guest_that_hangs_in_its_handler_still_answers(self):
        guest = self.guest
        guest.set(guest.HANG, 1)
        guest.resume()
        stuck = guest.ask("frame")["frame"] + 10
        while guest.ask("frame")["frame"] < stuck:
            pass
        frames = guest.get(guest.FRAMES)
        self.assertEqual(guest.get(guest.FRAMES), frames)
        guest.set(guest.HANG, 0)
        while guest.get(guest.FRAMES) == frames:
            pass
        guest.pause()

    # --- Requests that are refused, or worse ---
    def test_refusals_say_why(self):
        for command, fields, reason in (
            ("PING", {}, "unknown command"),
            ("read_ram", {}, "missing addr"),
            ("read_ram", {"addr": "nonsense"}, "missing addr"),
            ("write_ram", {"addr": "0x80010000"}, "missing val"),
            ("unwatch", {"addr": "0x80010000"}, "watchpoint not found"),
            ("pause", {}, "pause is removed"),
            ("get_frame", {"frame": 1 << 30}, "frame not in buffer"),
            ("frame_range", {"start": 0, "end": 200}, "max 200 frames"),
            ("frame_range", {"start": 0, "end": 1 << 31}, "max 200 frames"),
            ("set_snapshot", {"slot": 4, "addr": 0}, "invalid slot"),
            ("press", {"buttons": 1, "connected": 2}, "connected must be"),
            ("set_input", {"layer": "host", "connected": 2}, "connected must be"),
            ("input_route_append", {"frames": 0, "buttons": 0}, "frames must be positive"),
            ("sio_trace_window", {}, "missing seq"),
            ("card_buffer_dump", {"slot": 2}, "bad slot"),
            ("card_buffer_dump", {"offset": 131072}, "slot empty"),
            ("disc_select", {"n": 1}, "no multi-disc roster"),
            ("wtrace_arm", {"lo": "0x80010000"}, "missing hi"),
            ("wtrace_arm", {"lo": "0x1F800000", "hi": "0x1F800004"}, "main RAM"),
            ("wtrace_disarm", {}, "invalid slot"),
            ("rtrace_arm", {"lo": "0x80010000", "hi": "0x80010004"}, "not device registers"),
            ("dirty_break_range", {"lo": "2", "hi": "2"}, "invalid range"),
            ("restore_trace_window", {}, "missing byte_seq"),
            ("openxr_control", {"enable": 1}, "enable refused"),
            ("cyc_watch", {}, "requires pc"),
            ("overlay_native_event_granularity", {}, "missing mode"),
            ("pc_probe_arm", {"pcs": "nonsense"}, "no addresses"),
            ("capture_mark", {"op": "freeze"}, "op must be"),
            ("screenshot", {"path": "/nowhere/at.png"}, "display disabled|cannot open file"),
            ("dump_buffer", {"path": "/nowhere/at.png"}, "cannot open file"),
            ("wide_shot", {}, "native-wide not engaged"),
            ("gl_vram_diff", {}, "GL pipeline inactive"),
            ("gpu_timeline", {"from": 5, "to": 4}, "to < from"),
            ("video_set", {"internal_resolution": 8641}, "invalid internal_resolution"),
            ("hd_textures", {"dump": 2}, "must be 0 or 1"),
            ("dynres_check", {"seq": "2"}, "not available"),
            ("render_pass_dump", {}, "missing path"),
            ("stereo_dump", {"path": "/nowhere", "count": 101}, "count must be"),
            ("ws_aspect", {"num": 16}, "need num>0"),
            ("ws_aspect_cone_site", {"address": "80010000"}, "not configured"),
            ("ws_census", {"action": "ON"}, "missing start/end"),
        ):
            with self.subTest(command, **fields), self.assertRaisesRegex(Refused, reason):
                self.guest.ask(command, **fields)

    def test_hostile_clients_do_no_harm(self):
        chance = random.Random(1)
        for _ in range(30):
            half_open = socket.create_connection(("127.0.0.1", self.guest.port))
            self.addCleanup(half_open.close)
        half_open.sendall(b'{"cmd":"fra')
        self.assertIn(b"unknown command", self.guest.send(b'GET /?{"cmd":"quit"} HTTP/1.1\n'))  # as a web page could send it
        self.assertIn(b"unknown command", self.guest.send(b"quit / HTTP/1.1\n"))  # any word may be an HTTP method
        names = ["read_ram", "mem_words", "spu_ram", "vram_peek", "mdec_trace", "sio_irq_window", "frame_timeseries",
                 "wtrace_arm", "wtrace_dump", "wtrace_disarm", "fn_entry_dump", "thread_trace", "host_span_ring", "cyc_watch",
                 "overlay_native_block", "parity_dump", "latency", "evcb_snapshot", "rtrace_arm", "gpu_frame_dump",
                 "gpu_timeline", "gp1_dump", "gl_fbo_peek", "gl_coh_ring", "present_ring", "hd_uploads"]
        fields = ["addr", "len", "count", "x", "y", "w", "h", "seq_lo", "byte_seq", "before", "start", "end", "offset",
                  "lo", "hi", "pc", "n", "slot", "from", "to", "frame", "window", "raw", "seq_hi"]
        for _ in range(300):
            noise = chance.randbytes(chance.choice((1, 100, 20000))) + b"\n"
            numbers = ",".join(f'"{field}":{chance.choice((-1, 0, 1 << 31, -(1 << 40), 0xFFFFFFFF))}' for field in fields)
            request = f'{{"cmd":"{chance.choice(names)}",{numbers}}}\n'.encode()
            for line in noise, request:
                try:
                    self.guest.send(line)
                except ConnectionError:
                    pass
        with socket.create_connection(("127.0.0.1", self.guest.port)) as impatient:
            impatient.sendall(b'{"cmd":"read_ram","addr":"80000000","len":2000000}\n')
            impatient.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))  # closing resets the connection
        before = self.guest.get(self.guest.FRAMES)
        self.guest.step()
        self.assertEqual(self.guest.get(self.guest.FRAMES), before + 1)


class Run(unittest.TestCase):
    def start(self, *options):
        guest = Guest(*options)
        self.addCleanup(guest.end)
        return guest

    def test_every_command_is_answered(self):
        guest = self.start()
        guest.pause()
        guest.step(3)
        with tempfile.TemporaryDirectory() as folder:
            fields = {"path": f"{folder}/file", "dir": folder}
            for command in ANSWERED:
                with self.subTest(command):
                    self.assertIs(guest.ask(command, **fields)["ok"], True)
            for command in REFUSED:
                with self.subTest(command):
                    answer = json.loads(guest.send(json.dumps({"cmd": command, **fields}).encode() + b"\n"))
                    self.assertIs(answer["ok"], False)
                    self.assertNotEqual(answer.get("error"), "unknown command")
        self.assertEqual(guest.send(b"synth_recurse\n"), b"")
        self.assertEqual(guest.ask("first_failure")["warning"], "not recorded here")
        tool = pathlib.Path(__file__).parent.parent / "tools/debug_client.py"
        listed = subprocess.run([sys.executable, tool, "--list"], stdout=subprocess.PIPE, check=True).stdout.decode()
        names = re.findall(r"^  (\w+)", listed, re.M)
        self.assertEqual(sorted(names), sorted([*ANSWERED, *REFUSED, "quit", "synth_recurse"]))

    def test_quit_is_answered_and_ends_the_run(self):
        guest = self.start()
        self.assertIs(guest.ask("quit")["ok"], True)
        self.assertEqual(guest.process.wait(), 0)

    def test_the_pads_type_can_be_set_at_the_start(self):
        with mock.patch.dict(os.environ, PSX_DEBUG_PAUSED="1", PSX_DEBUG_INITIAL_PAD_TYPE="1"):
            guest = self.start()
        self.assertIn("pad type=1", guest.greeting)
        guest.step(100)
        self.assertEqual(guest.ask("pad_status")["slot0"]["type"], 1)

    def test_recorders_can_run_from_the_start(self):
        with mock.patch.dict(os.environ, PSX_DEBUG_PAUSED="1", PSX_RECORD_FRAME="20", PSX_READ_WATCH="0x100,0x128",
                             PSX_FN_FILTER="0x80010000-0x80200000"):
            guest = self.start()
        guest.step(30)
        entries = guest.ask("record_frame_dump", count=4000)["entries"]
        read = {int(entry["addr"], 16) for entry in entries if entry["kind"] == "ramr"}
        self.assertTrue(read and all(0x100 <= address < 0x128 for address in read), read)
        self.assertTrue({"mmior", "ramw"} <= {entry["kind"] for entry in entries})
        self.assertGreater(guest.ask("fn_stats")["entry_total"], 0)
        interrupts = guest.ask("irq_exc_stats")
        self.assertEqual(interrupts["src"]["vblank"], {"n": interrupts["exits"], "cyc": interrupts["exc_cycles"]})

    def test_the_guest_ends_by_itself(self):
        guest = self.start()
        guest.set(guest.LEAVE, 8)
        self.assertEqual(guest.process.wait(), 7)

    def test_a_guest_that_crashes_still_answers(self):
        for second, message in (
            (0x8D090002, "system error E 4, cause 0x00000010 at"),  # lw t1, 2(t0)
            (0xFFFFFFFF, "FAIL-FAST unknown dispatch: addr="),
        ):
            with self.subTest(message):
                guest = self.start()
                guest.pause()
                guest.step()
                place = int(guest.ask("get_registers")["pc"], 16)
                guest.write(place, struct.pack("<3I", 0x3C088001, second, 0))  # lui t0, 0x8001
                guest.resume()
                line = ""
                while "FATAL" not in line:
                    line = guest.process.stderr.readline().decode()
                    self.assertTrue(line, "it has ended")
                self.assertRegex(line, f"{message} ?0x{place + 4:08X}")
                registers = guest.ask("get_registers")
                self.assertEqual((int(registers["pc"], 16), registers["gpr"][8]), (place + 4, "0x80010000"))

    def test_debugging_doesnt_change_the_guest(self):
        options = ["--seconds", "3", "--report"]
        undisturbed = subprocess.run(["bin/run_exe", PROGRAM, *options], stdout=subprocess.PIPE, check=False).stdout
        with mock.patch.dict(os.environ, PSX_DEBUG_PAUSED="1"):
            guest = self.start(*options)
        recorders = (("wtrace_arm", {"lo": "80000000", "hi": "80200000"}), ("mmio_dump", {}), ("thread_trace", {}),
                     ("fn_filter", {"lo": "80000000"}), ("fn_disable", {}), ("dirty_insn_log", {}),
                     ("dirty_insn_log", {"arm": 0}), ("wtrace_all_dump", {}), ("irqctx_ring", {}),
                     ("dirty_break_range", {"lo": "1", "hi": "2"}), ("ra_load_watch", {"value": "1"}),
                     ("parity_ctl", {"arm": 1}), ("frame_fingerprint", {}), ("lockstep", {"lo": 1, "hi": 1 << 30}))
        for turn in range(30):
            if turn < len(recorders):
                guest.ask(recorders[turn][0], **recorders[turn][1])
            guest.ask("record_frame", frame=guest.ask("frame")["frame"] + 1)
            guest.step(5)
            for command in ("get_registers", "cdrom_state", "spu_status", "timers_state", "event_ring_tail", "gcp_ring",
                            "hle_dump", "card_data_writes", "gpu_state", "display_ring_stats", "gpu_timeline"):
                guest.ask(command)
        guest.resume()
        output, _ = guest.process.communicate()
        self.assertEqual(output, undisturbed)


class WholeProgram(unittest.TestCase):
    """The player's program, without a screen."""

    def test_menu_and_savestates_can_be_controlled(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        program = f"{folder.name}/psxtovel_debug"
        shutil.copy("bin/psxtovel_debug", program)
        for part in "bios", "disc":
            shutil.copytree(f"bin/{part}", f"{folder.name}/{part}")
        # Graphics drivers never free some of their memory.
        game = Program(program, "--no-launcher", cwd=folder.name,
                       env=os.environ | {"SDL_VIDEODRIVER": "offscreen", "SDL_AUDIODRIVER": "dummy",
                                         "ASAN_OPTIONS": "detect_leaks=0"})
        self.addCleanup(game.end)
        self.assertEqual(game.ask("fmv_state")["config_path"], f"{folder.name}/disc/game.toml")

        game.ask("savestate", op="save", slot=3)
        game.wait_for("savestate_status", pending=0, last_op="save", last_slot=3, last_ok=1)
        saved = game.ask("frame")["frame"]
        while game.ask("frame")["frame"] < saved + 20:
            pass
        game.ask("host_key", name="Escape")
        game.wait_for("menu_host", attached=1, open=1, paused=1)
        self.assertEqual(game.ask("frame"), game.ask("frame"))
        game.ask("savestate", op="load", slot=3)
        game.ask("host_key", name="Escape")
        game.wait_for("menu_host", open=0, paused=0)
        game.wait_for("savestate_status", pending=0, last_op="load", last_ok=1)
        game.ask("host_key", name="Escape")
        game.wait_for("menu_host", open=1)
        game.ask("quit")
        self.assertEqual(game.process.wait(), 0)


if __name__ == "__main__":
    unittest.main()
