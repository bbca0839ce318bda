/* The mods as the launcher sees them: a table of functions that the mod runtime supplies.
 *
 * Every function takes the table's user data first. If a function is null, its feature isn't offered. "get" functions return 1
 * if they have filled in the record. Strings are UTF-8 and NUL-terminated. This header is valid C. */
#ifndef LAUNCHER_MOD_PROVIDER_H
#define LAUNCHER_MOD_PROVIDER_H

#include "common/types.h"

enum { MOD_AUTHOR_LINKS = 8 };

typedef struct TovelLauncherCModAuthorLink {
    char name[64], url[256];
} TovelLauncherCModAuthorLink;

typedef struct TovelLauncherCModPackage {
    char id[96], version[32], name[128], author[96];
    TovelLauncherCModAuthorLink links[MOD_AUTHOR_LINKS];
    i32 link_count;
    char description[512], license[64], source_name[128], source_url[256];
    char notice[256];
    i32 any_enabled;  /* set if one of the package's features is enabled */
    i32 option_count; /* number of options, including those of the package's features */
    i32 removable;
    i32 has_notice;
} TovelLauncherCModPackage;

enum { MOD_CHANNEL_STABLE, MOD_CHANNEL_EXPERIMENTAL, MOD_CHANNEL_DEVELOPER };

typedef struct TovelLauncherCModFeature {
    char id[96], package_id[96], package_version[32], package_name[128], name[128], author[96];
    TovelLauncherCModAuthorLink links[MOD_AUTHOR_LINKS];
    i32 link_count;
    char description[512], source_name[128], source_url[256], group[96];
    char diagnostic[256]; /* the first diagnostic about this feature */
    i32 enabled, option_count, has_diagnostic;
    i32 camera_controls; /* set if the feature uses the camera's keys */
    i32 hidden;
    i32 channel;
    i32 quick;     /* set if the feature is listed among the quick mods */
    i32 vsync_off; /* set if the feature requires VSync to be off */
} TovelLauncherCModFeature;

enum { MOD_OPTION_BOOLEAN, MOD_OPTION_CHOICE, MOD_OPTION_INTEGER, MOD_OPTION_TEXT };

typedef struct TovelLauncherCModOption {
    char id[96], label[128], description[512], group[96], value[128], default_value[128];
    i32 kind;
    i64 min, max, step;
    i32 choice_count, disabled;
} TovelLauncherCModOption;

typedef struct TovelLauncherCModChoice {
    char value[128], label[128];
} TovelLauncherCModChoice;

typedef struct TovelLauncherCModVersion {
    char version[32];
    i32 active, removable;
} TovelLauncherCModVersion;

typedef struct TovelLauncherCModDiagnostic {
    i32 severity;
    char code[192], message[512];
    /* The other package or feature that is involved. For a package that can't be used, these are its id and version. */
    char other_package[96], other_feature[96];
} TovelLauncherCModDiagnostic;

typedef struct TovelLauncherCModResource {
    char id[96], label[128], description[512], path[1024], status[256], patterns[128], file_description[128];
    i32 required, verified;
    char kind[64]; /* "file", "directory" or "folder" */
} TovelLauncherCModResource;

typedef struct TovelLauncherCModProvider {
    void* user_data;
    int (*package_count)(void* user);
    int (*package_get)(void* user, int index, TovelLauncherCModPackage* out);
    int (*option_get)(void* user, const char* package, int index, TovelLauncherCModOption* out);
    int (*choice_get)(void* user, const char* package, const char* option, int index, TovelLauncherCModChoice* out);
    int (*version_count)(void* user, const char* package);
    int (*version_get)(void* user, const char* package, int index, TovelLauncherCModVersion* out);
    int (*install)(void* user, const char* archive);
    int (*remove)(void* user, const char* package, const char* version);
    int (*enable)(void* user, const char* package, int on);
    int (*select)(void* user, const char* package, const char* version);
    int (*set_option)(void* user, const char* package, const char* option, const char* value);
    int (*commit)(void* user, const char* game);
    const char* (*error)(void* user); /* describes the last call that failed */
    int (*feature_count)(void* user);
    int (*feature_get)(void* user, int index, TovelLauncherCModFeature* out);
    int (*feature_option_get)(void* user, const char* package, const char* feature, int index, TovelLauncherCModOption* out);
    int (*feature_choice_get)(void* user, const char* package, const char* feature, const char* option, int index,
                              TovelLauncherCModChoice* out);
    int (*feature_enable)(void* user, const char* package, const char* feature, int on);
    int (*feature_set_option)(void* user, const char* package, const char* feature, const char* option, const char* value);
    int (*diagnostic_count)(void* user, const char* package, const char* feature);
    int (*diagnostic_get)(void* user, const char* package, const char* feature, int index, TovelLauncherCModDiagnostic* out);
    const char* package_extension; /* file name extension of packages; null for ".psxmod" */
    const char* package_file_description;
    int (*commit_netplay)(void* user, const char* game); /* applies only mods that a match allows */
    int (*feature_resource_count)(void* user, const char* package, const char* feature);
    int (*feature_resource_get)(void* user, const char* package, const char* feature, int index,
                                TovelLauncherCModResource* out);
    int (*feature_resource_set_path)(void* user, const char* package, const char* feature, const char* resource,
                                     const char* path);
    int (*load_error_count)(void* user);
    int (*load_error_get)(void* user, int index, TovelLauncherCModDiagnostic* out);
    i32 hide_hidden_features;
    i32 prepare_supported; /* set if mods can be prepared before PLAY */
    /* Returns 1 if the game is ready, or 0 if a commit is needed. Any other value means failure. */
    int (*prepare)(void* user, const char* game, const char* same, int launch);
    u64 (*prepare_revision)(void* user); /* changes when `prepare` is needed again */
    int (*feature_set_quick)(void* user, const char* package, const char* feature, int on);
} TovelLauncherCModProvider;

#endif
