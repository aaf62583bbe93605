#include "src/cli/print/format.h"

#include <cstring>

namespace {

constexpr char capital_digits[] = "0123456789ABCDEF";
constexpr char small_digits[] = "0123456789abcdef";
constexpr uint32_t longest_number = 20;  // 2^64 in decimal

// The room that is left; what doesn't fit is only counted.
class output {
 public:
  output(char* start, size_t room) : next_(start), end_(start + room) {}

  char* position() const { return next_; }
  size_t dropped() const { return dropped_; }
  void add(char c) {
    if (next_ != end_) {
      *next_++ = c;
    } else {
      ++dropped_;
    }
  }
  void add(const char* text, size_t length) {
    const size_t fitting = length < left() ? length : left();
    memcpy(next_, text, fitting);
    next_ += fitting;
    dropped_ += length - fitting;
  }
  // In a loop of its own: paddings are short, and most are empty.
  void fill(char c, size_t length) {
    for (; length > 0 && next_ != end_; --length) *next_++ = c;
    dropped_ += length;
  }

 private:
  size_t left() const { return static_cast<size_t>(end_ - next_); }

  char* next_;
  char* const end_;
  size_t dropped_ = 0;
};

class argument_list {
 public:
  argument_list(const format_argument* arguments, uint32_t count)
      : next_(arguments), end_(arguments + count) {}

  format_argument next() { return next_ == end_ ? format_argument() : *next_++; }

 private:
  const format_argument* next_;
  const format_argument* const end_;
};

// What stands between the percent sign and the conversion letter.
struct conversion {
  bool left_aligned = false;
  bool zero_padded = false;
  bool has_precision = false;
  bool wide = false;  // 64 bits
  uint32_t width = 0;
  uint32_t precision = 0;
};

uint32_t read_number(const char*& format) {
  uint32_t number = 0;
  while (*format >= '0' && *format <= '9')
    number = number * 10 + static_cast<uint32_t>(*format++ - '0');
  return number;
}

conversion read_conversion(const char*& format, argument_list& arguments) {
  conversion result;
  for (;; ++format) {
    if (*format == '-') {
      result.left_aligned = true;
    } else if (*format == '0') {
      result.zero_padded = true;
    } else {
      break;
    }
  }
  if (*format == '*') {
    ++format;
    const auto width = static_cast<int32_t>(arguments.next().value);
    if (width < 0) result.left_aligned = true;
    result.width = width < 0 ? 0u - static_cast<uint32_t>(width) : static_cast<uint32_t>(width);
  } else {
    result.width = read_number(format);
  }
  if (*format == '.') {
    ++format;
    result.has_precision = true;
    if (*format == '*') {
      ++format;
      const auto precision = static_cast<int32_t>(arguments.next().value);
      result.has_precision = precision >= 0;
      result.precision = static_cast<uint32_t>(precision);
    } else {
      result.precision = read_number(format);
    }
  }
  if (*format == 'l') {
    ++format;
    if (*format == 'l') {
      ++format;
      result.wide = true;
    }
  }
  return result;
}

void add_text(output& out, const conversion& how, const format_argument& argument) {
  const char* text = reinterpret_cast<const char*>(argument.value);
  uint32_t limit = argument.text_length;
  if (limit == 0 || text == nullptr) {
    text = limit == 0 ? "(not text)" : "(null)";
    limit = format_argument::terminated;
  }
  if (how.has_precision && how.precision < limit) limit = how.precision;
  size_t length = 0;
  while (length < limit && text[length] != 0) ++length;

  const size_t padding = how.width > length ? how.width - length : 0;
  if (!how.left_aligned) out.fill(' ', padding);
  out.add(text, length);
  if (how.left_aligned) out.fill(' ', padding);
}

void add_number(output& out, const conversion& how, bool negative, const char* digits,
                uint32_t length) {
  uint32_t zeros = how.has_precision && how.precision > length ? how.precision - length : 0;
  const uint32_t used = length + zeros + negative;
  uint32_t padding = how.width > used ? how.width - used : 0;
  if (how.zero_padded && !how.left_aligned && !how.has_precision) {
    zeros = padding;
    padding = 0;
  }
  if (!how.left_aligned) out.fill(' ', padding);
  if (negative) out.add('-');
  out.fill('0', zeros);
  out.add(digits, length);
  if (how.left_aligned) out.fill(' ', padding);
}

void add_decimal(output& out, const conversion& how, uint64_t value, bool negative) {
  char digits[longest_number];
  char* first = digits + longest_number;
  do {
    *--first = static_cast<char>('0' + value % 10);
    value /= 10;
  } while (value != 0);
  add_number(out, how, negative, first, static_cast<uint32_t>(digits + longest_number - first));
}

void add_hex(output& out, const conversion& how, uint64_t value, const char* alphabet) {
  char digits[longest_number];
  char* first = digits + longest_number;
  do {
    *--first = alphabet[value & 15];
    value >>= 4;
  } while (value != 0);
  add_number(out, how, false, first, static_cast<uint32_t>(digits + longest_number - first));
}

void add_formatted(output& out, const char* format, argument_list list) {
  while (*format != 0) {
    if (*format != '%') {
      out.add(*format++);
      continue;
    }
    const char* const start = format++;
    conversion how = read_conversion(format, list);
    const char letter = *format;
    const auto number = [&] {
      const uint64_t value = list.next().value;
      return how.wide ? value : static_cast<uint32_t>(value);
    };
    switch (letter) {
      case 'u':
        add_decimal(out, how, number(), false);
        break;
      case 'd':
      case 'i': {
        const uint64_t value = number();
        const int64_t sign = how.wide ? static_cast<int64_t>(value) : static_cast<int32_t>(value);
        add_decimal(out, how, sign < 0 ? 0 - static_cast<uint64_t>(sign) : value, sign < 0);
        break;
      }
      case 'x':
        add_hex(out, how, number(), small_digits);
        break;
      case 'X':
        add_hex(out, how, number(), capital_digits);
        break;
      case 'p':
        how.has_precision = true;
        how.precision = 16;
        add_hex(out, how, list.next().value, capital_digits);
        break;
      case 's':
        add_text(out, how, list.next());
        break;
      case 'c': {
        const char character[1] = {static_cast<char>(list.next().value)};
        add_text(out, how, character);
        break;
      }
      case '%':
        out.add('%');
        break;
      default:  // not a conversion: the text as it stands
        out.add(start, static_cast<size_t>(format - start));
        continue;
    }
    ++format;
  }
}

}  // namespace

uint32_t format_text(char* destination, size_t room, const char* format,
                     const format_argument* arguments, uint32_t count) {
  if (room == 0) return 0;
  output out(destination, room - 1);
  add_formatted(out, format, {arguments, count});
  *out.position() = 0;
  return static_cast<uint32_t>(out.position() - destination);
}

int32_t bounded_format(char* destination, size_t room, const char* format,
                       const format_argument* arguments, uint32_t count) {
  if (room == 0) return -1;
  output out(destination, room - 1);
  add_formatted(out, format, {arguments, count});
  *out.position() = 0;
  const size_t length = static_cast<size_t>(out.position() - destination) + out.dropped();
  return length <= room ? static_cast<int32_t>(length) : -1;
}
