// The formatter behind every text the stack produces. Arguments carry their own type, so a wrong
// conversion can't read past them; what a conversion prints follows the stack's own rules: %p gives
// 16 capital hex digits, %lu and %lx show 32 bits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

struct format_argument {
  enum class kind : uint8_t { number, text };

  uint64_t value;  // numbers sign-extended from their own width
  kind type;
  uint8_t size;  // bytes of the argument as it was passed

  constexpr format_argument() : value(0), type(kind::number), size(0) {}
  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) constexpr format_argument(T number)
      : value(static_cast<uint64_t>(number)), type(kind::number), size(sizeof(T)) {}
  format_argument(const char* text)
      : value(reinterpret_cast<uintptr_t>(text)), type(kind::text), size(8) {}
  format_argument(const volatile void* address)
      : value(reinterpret_cast<uintptr_t>(address)), type(kind::number), size(8) {}
  format_argument(std::nullptr_t) : value(0), type(kind::number), size(8) {}
};

// Writes at most `room` bytes, terminator included, and returns the length written.
uint32_t format_text(char* destination, size_t room, const char* format,
                     const format_argument* arguments, uint32_t count);

template <class... Arguments>
uint32_t bounded_snprintf(char* destination, size_t room, const char* format,
                          const Arguments&... arguments) {
  const format_argument list[sizeof...(arguments) + 1] = {format_argument(arguments)...};
  return format_text(destination, room, format, list, sizeof...(arguments));
}
