// Marks of memory for the sanitizers: what nobody may touch, and where races are intended.
#pragma once

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

#if defined(__SANITIZE_THREAD__)
extern "C" void AnnotateBenignRaceSized(const char* file, int line, const volatile void* memory,
                                        __SIZE_TYPE__ size, const char* description);
#define ALLOW_RACES(address, size, why) \
  AnnotateBenignRaceSized(__FILE__, __LINE__, address, size, why)
#else
#define ALLOW_RACES(address, size, why) ((void)0)
#endif
