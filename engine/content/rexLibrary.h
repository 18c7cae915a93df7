/* What a shared library must offer so that loop files can be read through it. Functions that answer an int answer 0
   when they fail. A loop is used by one thread at a time. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct {
    int32_t channels; /* 1 or 2 */
    int32_t frames;   /* of the whole loop at its own tempo */
    int32_t slices;
    float rate;  /* Hz */
    float tempo; /* beats per minute */
    float beats; /* length of the loop */
} RexInfo;

typedef struct {
    int32_t frame; /* where the slice starts; the first one at 0, none before the one before it */
    float beat;
} RexSlice;

typedef struct {
    void* (*open)(const void* file, int64_t length); /* keeps no pointer to the bytes; null when it refuses them */
    int (*info)(void* loop, RexInfo* info);
    int (*slice)(void* loop, int32_t index, RexSlice* slice);
    int (*render)(void* loop, float* interleaved); /* all frames */
    void (*close)(void* loop);
} RexFunctions;

/* The library's one exported symbol, named "rexFunctions". */
typedef const RexFunctions* (*RexEntry)(void);

#ifdef __cplusplus
}
#endif
