#ifndef SDL3_STDINC_H
#define SDL3_STDINC_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

typedef int8_t Sint8;
typedef uint8_t Uint8;
typedef int16_t Sint16;
typedef uint16_t Uint16;
typedef int32_t Sint32;
typedef uint32_t Uint32;
typedef int64_t Sint64;
typedef uint64_t Uint64;

#ifdef __cplusplus
#define SDL3_BEGIN extern "C" {
#define SDL3_END }
#else
#define SDL3_BEGIN
#define SDL3_END
#endif

#endif
