/* The session layer for playing over the net, as the online pages see it: a table of functions.
 *
 * Every function takes the table's user data first, and may be null. Without a table, the online pages aren't offered. Strings
 * are NUL-terminated. This header is valid C. */
#ifndef LAUNCHER_NETPLAY_LAYER_H
#define LAUNCHER_NETPLAY_LAYER_H

#include "launcher/launcher.h"

/* --- Records that the layer fills in: zeroed before each call ----------------------------------------------------- */

typedef struct TovelLauncherCNetplayLobby {
    char id[40]; /* for LAN lobbies, "lan:" and the host's address */
    char name[160];
    i32 players, max_players;
    i32 locked;
    i32 latency_ms; /* negative if it is unknown */
    i32 kind;       /* 1 for linked consoles */
    char country[4];
    i32 spectators_allowed, max_spectators, spectators;
    i32 latency_estimated;
} TovelLauncherCNetplayLobby;

typedef struct TovelLauncherCNetplayOnlinePlayer {
    char name[64], account[40], country[4], lobby[64];
    i32 in_lobby, hosting, is_local;
} TovelLauncherCNetplayOnlinePlayer;

typedef struct TovelLauncherCNetplayQueue {
    char id[64], label[64], description[128], release[36];
} TovelLauncherCNetplayQueue;

typedef struct TovelLauncherCNetplayMatchOffer {
    char opponent[64], handle[64], country[4], queue[64];
    i32 latency_ms; /* negative if it is unknown */
    i32 seconds;    /* seconds until the offer is declined automatically */
} TovelLauncherCNetplayMatchOffer;

typedef struct TovelLauncherCNetplaySeat {
    i32 seat;      /* the numbers of spectators follow those of the players */
    char name[64]; /* "" if the seat is free */
    char account[40];
    i32 ready, is_host;
    i32 latency_ms; /* negative if it is unknown */
    i32 is_local;
    i32 bios_known, has_retail_bios, runs_openbios;
    i32 is_spectator;
    i32 can_bring_card, has_card, offers_card;
    char country[4];
    i32 mods_known, missing_mods, missing_files;
    char files[256]; /* files that still have to be selected: "package:feature;..." */
} TovelLauncherCNetplaySeat;

typedef struct TovelLauncherCNetplayChatLine {
    char sender[64], message[40], account[40], text[256];
    i32 is_local, is_notice;
    u32 sequence;
} TovelLauncherCNetplayChatLine;

/* A mod of the match. */
typedef struct TovelLauncherCNetplayPlanEntry {
    char package[96], version[32], name[128], features[512]; /* `features` has the features' ids, separated by commas */
    char note[128];
    i32 included, built_in, present, other_dump; /* `other_dump` is set if the mod is for another dump than the player's */
} TovelLauncherCNetplayPlanEntry;

/* --- The table ---------------------------------------------------------------------------------------------------- */

typedef struct TovelLauncherCNetplayCallbacks {
    void* user_data;
    const char* (*lobby_url_get)(void* user);
    void (*lobby_url_set)(void* user, const char* url);
    void (*connect)(void* user);
    int (*is_connected)(void* user);
    void (*poll)(void* user); /* called every frame while the pages are open */
    void (*set_player_name)(void* user, const char* name);
    void (*unused_7)(void);
    void (*request_lobby_list)(void* user);
    int (*lobby_count)(void* user);
    int (*lobby_get)(void* user, int index, TovelLauncherCNetplayLobby* out);
    int (*lan_address_get)(void* user, char* out, int size);
    int (*public_address_get)(void* user, char* out, int size);
    /* Returns 0 on success, or -4 if the port is busy. */
    int (*host_create)(void* user, const char* name, const char* endpoint, const char* password,
                       const TovelLauncherCSettings* settings, int lan_only, int max_players);
    /* Returns 0 on success, -2 if the password is wrong, or -3 if there is no such lobby. */
    int (*join)(void* user, const TovelLauncherCNetplayLobby* lobby, const char* password, const char* bind);
    int (*leave)(void* user, int reason);
    int (*in_room)(void* user);
    int (*is_host)(void* user);
    int (*member_count)(void* user);
    int (*member_get)(void* user, int index, TovelLauncherCNetplaySeat* out);
    int (*move_member)(void* user, int from, int to); /* returns 0 on success */
    void (*unused_21)(void);
    void (*unused_22)(void);
    int (*set_ready)(void* user, int ready);
    int (*start)(void* user, const TovelLauncherCSettings* settings); /* returns 0 on success */
    int (*launch_pending)(void* user);
    int (*launch_ack)(void* user);
    int (*launch_take)(void* user, TovelLauncherCNetplayLaunch* out);
    int (*local_address_get)(void* user, int index, char address[64], char label[64]);
    int (*kick)(void* user, int seat);
    const char* (*last_error)(void* user); /* returns an error code */
    void (*clear_last_error)(void* user);
    int (*input_delay_get)(void* user);
    int (*input_delay_set)(void* user, int frames);
    int (*guest_card_1)(void* user);
    void (*unused_35)(void);
    int (*room_capacity)(void* user);
    int (*guest_card_2)(void* user);
    void (*unused_38)(void);
    int (*rollback_get)(void* user);
    int (*rollback_set)(void* user, int on);
    int (*prediction_get)(void* user);
    int (*prediction_set)(void* user, int frames);
    int (*multitap_analog_get)(void* user);
    int (*multitap_analog_set)(void* user, int on);
    int (*connecting)(void* user);
    /* Reads a match that was arranged elsewhere from its text. Returns 0 on success. Otherwise, `reason` may say why it
     * failed. */
    int (*launch_record_parse)(void* user, const char* record, char* reason, int reason_size);
    int (*launch_record_settle)(void* user, TovelLauncherCNetplayLaunch* out); /* returns 0 on success */
    const char* (*launch_record_error)(void* user);
    void (*unused_49)(void);
    void (*transfer_cancel)(void* user);
    int (*transfer_percent)(void* user); /* returns -1 if nothing is being transferred */
    int (*transfer_error)(void* user, char* out, int size);
    int (*lobby_kinds_offered)(void* user);
    int (*lobby_kind_get)(void* user); /* returns 0 for standard lobbies, 1 for linked consoles */
    int (*lobby_kind_set)(void* user, int kind);
    int (*plan_changed)(void* user);
    int (*plan_count)(void* user);
    int (*plan_get)(void* user, int index, TovelLauncherCNetplayPlanEntry* out);
    int (*plan_missing_count)(void* user);
    int (*download_all)(void* user); /* returns 0 on success */
    int (*downloads_supported)(void* user);
    int (*download)(void* user, int index);       /* returns 0 on success, or -2 if another download is running */
    int (*download_state)(void* user, int index); /* returns -2 if the download has failed */
    int (*request_seat)(void* user, int seat);
    int (*request_swap)(void* user, int seat); /* returns 0 on success */
    int (*swap_request_get)(void* user, char* name, int size, int* seat);
    int (*swap_answer)(void* user, int accept);
    int (*swap_result)(void* user); /* returns 1 while the other player hasn't answered, or -1 if they declined */
    void (*swap_result_clear)(void* user);
    int (*spectators_allowed_get)(void* user);
    int (*spectators_allowed_set)(void* user, int on);
    int (*spectators_enabled)(void* user);
    int (*spectator_slots)(void* user);
    void (*unused_74)(void);
    void (*unused_75)(void);
    int (*spectator_base)(void* user, int zero);
    int (*memcard_offer)(void* user, int has_card, int offers_it); /* a value of -1 leaves the setting unchanged */
    int (*guest_cards_allowed)(void* user);
    int (*guest_cards_set)(void* user, int on);
    int (*room_chat_count)(void* user);
    int (*room_chat_send)(void* user, const char* text); /* returns 0 on success */
    int (*room_chat_get)(void* user, int index, TovelLauncherCNetplayChatLine* out);
    int (*host_may_spectate)(void* user);
    int (*online_count)(void* user);
    int (*online_get)(void* user, int index, TovelLauncherCNetplayOnlinePlayer* out);
    int (*server_chat_count)(void* user);
    int (*server_chat_send)(void* user, const char* text); /* returns 0 on success */
    int (*server_chat_get)(void* user, int index, TovelLauncherCNetplayChatLine* out);
    int (*name_rejected)(void* user, const char* text);
    int (*signin_offered)(void* user);
    int (*signin_begin)(void* user); /* returns 0 on success */
    int (*auth_state)(void* user);   /* returns 1 while checking or waiting, 2 if signed in, 3 if not */
    const char* (*account_name)(void* user);
    const char* (*account_handle)(void* user);
    const char* (*signin_error)(void* user);
    void (*sign_out)(void* user);
    int (*account_name_set)(void* user, const char* text); /* returns 0 on success */
    /* Returns 0 on success. */
    int (*report)(void* user, const char* const* message_ids, int count, const char* reason, const char* note);
    int (*push_blocks)(void* user, const char* text);
    int (*list_scope)(void* user, int scope); /* `scope` is 1 for LAN lobbies, 2 for online ones */
    int (*automatch_offered)(void* user);
    int (*queue_count)(void* user);
    int (*queue_get)(void* user, int index, TovelLauncherCNetplayQueue* out);
    int (*queue_join)(void* user, const char* id); /* returns 0 on success */
    int (*queue_leave)(void* user);
    int (*match_state)(void* user); /* returns 1 in the queue, 2 after an offer, 3 after accepting it */
    int (*queue_seconds)(void* user);
    int (*queue_waiting)(void* user);
    int (*match_offer_get)(void* user, TovelLauncherCNetplayMatchOffer* out);
    int (*match_answer)(void* user, int accept);
    const char* (*matchmaking_error)(void* user);
    int (*connection_kind_count)(void* user);
    const char* (*connection_kind_get)(void* user, int index, int* id);
    int (*connection_kind)(void* user);
    int (*connection_kind_set)(void* user, int id);
    int (*room_maximum)(void* user, int lan, int game_maximum); /* a game_maximum of 0 means any number */
    int (*max_players_set)(void* user, int players);            /* returns the rollback flag, or a negative number if refused */
    void (*unused_118)(void);
    void (*unused_119)(void);
    void (*browser_ready)(void* user, int on);
    int (*relay_info)(void* user, char* out, int size);
    int (*local_copy_ready)(void* user, int on);
    int (*relay_active)(void* user, int zero);
    void (*browser_ready_2)(void* user, int on);
} TovelLauncherCNetplayCallbacks;

#endif
