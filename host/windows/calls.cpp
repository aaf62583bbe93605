#include "host/windows/calls.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

namespace host::windows {
namespace {

using word = uint64_t;
using host_function = word (*)(word, word, word, word, word, word, word, word);
using library_function = word(__attribute__((ms_abi)) *)(word, word, word, word, word, word, word,
                                                         word);

constexpr size_t limit = 512;  // of functions on each side
std::mutex guard;              // for adding and removing; a bridge reads its own slot without it
std::array<host_function, limit> host_functions;
std::array<library_function, limit> library_functions;

// Whatever its callee's parameters are, a bridge passes eight: the callee ignores the rest.
template <size_t n>
__attribute__((ms_abi)) word call_host(word a, word b, word c, word d, word e, word f, word g,
                                       word h) {
  return host_functions[n](a, b, c, d, e, f, g, h);
}
template <size_t n>
word call_library(word a, word b, word c, word d, word e, word f, word g, word h) {
  return library_functions[n](a, b, c, d, e, f, g, h);
}

template <size_t... n>
constexpr std::array<library_function, limit> bridges_to_host(std::index_sequence<n...>) {
  return {call_host<n>...};
}
template <size_t... n>
constexpr std::array<host_function, limit> bridges_to_library(std::index_sequence<n...>) {
  return {call_library<n>...};
}
constexpr auto to_host = bridges_to_host(std::make_index_sequence<limit>());
constexpr auto to_library = bridges_to_library(std::make_index_sequence<limit>());

template <class Function, class Bridge>
void* bridge_to(void* function, std::array<Function, limit>& known,
                const std::array<Bridge, limit>& bridges) {
  const auto wanted = reinterpret_cast<Function>(function);
  const std::lock_guard hold(guard);
  auto slot = std::ranges::find(known, wanted);
  if (slot == known.end()) slot = std::ranges::find(known, nullptr);
  if (slot == known.end()) {
    std::fputs("host: too many functions are called across the border to the library\n", stderr);
    std::abort();
  }
  if (!*slot) *slot = wanted;
  return reinterpret_cast<void*>(bridges[slot - known.begin()]);
}

}  // namespace

void* callable_by_library(void* host_function) {
  return bridge_to(host_function, host_functions, to_host);
}

void* callable_by_host(void* library_function) {
  return bridge_to(library_function, library_functions, to_library);
}

void forget_library_functions(const void* image, size_t size) {
  const std::lock_guard hold(guard);
  for (library_function& each : library_functions) {
    if (reinterpret_cast<uintptr_t>(each) - reinterpret_cast<uintptr_t>(image) < size)
      each = nullptr;
  }
}

}  // namespace host::windows
