// The formatter behind every text the stack produces. Arguments carry their own type, so a wrong
// conversion can't read past them. What a conversion prints follows the stack's own rules: the
// conversion decides the width, not the argument (32 bits, or 64 with "ll"; "%lu" and "%lx" are 32
// bits too), and %p gives 16 capital hex digits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "src/base/interlocked.h"

template <class T>
concept text_character = std::is_same_v < std::remove_cv_t<T>,
char > || std::is_same_v<std::remove_cv_t<T>, uint8_t>;

struct format_argument {
  static constexpr uint32_t terminated = UINT32_MAX;

  uint64_t value = 0;        // numbers sign-extended from their own width; texts by address
  uint32_t text_length = 0;  // characters that %s may read at most; 0: not a text

  constexpr format_argument() = default;
  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) constexpr format_argument(T number)
      : value(static_cast<uint64_t>(number)) {}
  template <class Number>
  format_argument(const interlocked<Number>& word) : format_argument(word.number()) {}
  // An array bounds its text: the fixed-width fields of records need no terminator.
  template <text_character T, size_t size>
  format_argument(const T (&text)[size])
      : value(reinterpret_cast<uintptr_t>(text)), text_length(size) {}
  template <class T>
  requires(std::is_pointer_v<T>) format_argument(const T& pointer)
      : value(reinterpret_cast<uintptr_t>(pointer)),
        text_length(text_character<std::remove_pointer_t<T>> ? terminated : 0) {}
  format_argument(const volatile void* address) : value(reinterpret_cast<uintptr_t>(address)) {}
  constexpr format_argument(std::nullptr_t) : text_length(terminated) {}
};

// Writes at most `room` bytes, terminator included, and returns the length written.
uint32_t format_text(char* destination, size_t room, const char* format,
                     const format_argument* arguments, uint32_t count);

int32_t bounded_format(char* destination, size_t room, const char* format,
                       const format_argument* arguments, uint32_t count);

// What is stored is always terminated. Returns the length of the whole text, or -1 when that is
// longer than `room`. At exactly `room` the last character is missing, too.
template <class... Arguments>
int32_t bounded_snprintf(char* destination, size_t room, const char* format,
                         const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return bounded_format(destination, room, format, list, sizeof...(arguments));
}
