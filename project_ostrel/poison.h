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
extern "C" void AnnotateIgnoreReadsBegin(const char* file, int line);
extern "C" void AnnotateIgnoreReadsEnd(const char* file, int line);
#define ALLOW_RACES(address, size, why) \
  AnnotateBenignRaceSized(__FILE__, __LINE__, address, size, why)
#else
inline void AnnotateIgnoreReadsBegin(const char*, int) {}
inline void AnnotateIgnoreReadsEnd(const char*, int) {}
#define ALLOW_RACES(address, size, why) ((void)0)
#endif

// While one exists, its thread may read what others are changing.
struct torn_reads {
  torn_reads() { AnnotateIgnoreReadsBegin(__FILE__, __LINE__); }
  ~torn_reads() { AnnotateIgnoreReadsEnd(__FILE__, __LINE__); }
  torn_reads(const torn_reads&) = delete;
  torn_reads& operator=(const torn_reads&) = delete;
};
