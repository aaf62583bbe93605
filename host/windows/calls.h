// Calls between the host and a library that was compiled for Windows, where functions take their
// arguments in other registers. Each function that is called from the other side gets a bridge.
// Exceptions can't pass: nothing here can unwind the library's frames.
#pragma once

#include <cstddef>
#include <span>

namespace host::windows {

// The bridge to a function, which has at most eight parameters, all of them integers or pointers.
void* callable_by_library(void* host_function);
void* callable_by_host(void* library_function);

// The library at these addresses is about to be unloaded.
void forget_library_functions(const void* image, size_t size);

// Replaces each function of the record by its bridge. The record holds functions only, some of them
// null; a single function is such a record, too.
template <class Record>
void make_callable_by_library(Record& functions) {
  for (void*& each : std::span(reinterpret_cast<void**>(&functions), sizeof functions / 8))
    if (each) each = callable_by_library(each);
}
template <class Record>
void make_callable_by_host(Record& functions) {
  for (void*& each : std::span(reinterpret_cast<void**>(&functions), sizeof functions / 8))
    if (each) each = callable_by_host(each);
}

}  // namespace host::windows
