#include "host/console/words.h"

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <sstream>

namespace console {

uint64_t number(const std::string& text, uint64_t most) {
  char* end;
  errno = 0;
  const bool is_hexadecimal = text.starts_with("0x") || text.starts_with("0X");
  const uint64_t value = std::strtoull(text.c_str(), &end, is_hexadecimal ? 16 : 10);
  if (text.empty() || *end || text[0] == '-') throw failure{"not a number: " + text};
  if (errno || value > most) throw failure{text + " is more than " + std::to_string(most)};
  return value;
}

bool is_hex(const std::string& word) {
  return !word.empty() && word.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
}

std::vector<uint8_t> hex_bytes(const std::string& text) {
  if (!is_hex(text)) throw failure{"not hex: " + text};
  if (text.size() % 2) throw failure{"an odd number of hex digits: " + text};
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i < text.size(); i += 2) {
    bytes.push_back(static_cast<uint8_t>(std::stoul(text.substr(i, 2), nullptr, 16)));
  }
  return bytes;
}

std::vector<uint8_t> file_contents(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) throw failure{"can't read " + name};
  return {std::istreambuf_iterator<char>(file), {}};
}

words::words(const std::string& text) : text_(text) {
  std::istringstream stream(text);
  for (std::string word; stream >> word;) all_.push_back(word);
}

const std::string& words::next() {
  if (empty()) throw wrong_usage{};
  return all_[at_++];
}

bool words::take(const std::string& word) {
  if (empty() || all_[at_] != word) return false;
  at_++;
  return true;
}

std::vector<uint8_t> words::take_hex() {
  std::vector<uint8_t> bytes;
  while (!empty() && is_hex(all_[at_])) {
    for (const uint8_t byte : hex_bytes(next())) bytes.push_back(byte);
  }
  return bytes;
}

void words::finish() const {
  if (!empty()) throw wrong_usage{};
}

}  // namespace console
