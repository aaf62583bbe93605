// The words of a typed line, and what can be wrong with them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace console {

// The reason goes after "error: ".
struct failure {
  std::string reason;
};
struct wrong_usage {};

// Decimal unless it begins with 0x.
uint64_t number(const std::string& text, uint64_t most = UINT64_MAX);
bool is_hex(const std::string& word);
std::vector<uint8_t> hex_bytes(const std::string& text);
std::vector<uint8_t> file_contents(const std::string& name);

// The line after its first word, taken from the left.
class words {
 public:
  explicit words(const std::string& text);

  const std::string& as_typed() const { return text_; }
  bool empty() const { return at_ == all_.size(); }
  // These two throw wrong_usage when no word is left.
  const std::string& next();
  uint64_t next_number(uint64_t most = UINT64_MAX) { return number(next(), most); }
  // Takes the next word if it is this one.
  bool take(const std::string& word);
  // All hexadecimal words that follow.
  std::vector<uint8_t> take_hex();
  // Throws wrong_usage when a word is left.
  void finish() const;

 private:
  std::string text_;
  std::vector<std::string> all_;
  size_t at_ = 0;
};

}  // namespace console
