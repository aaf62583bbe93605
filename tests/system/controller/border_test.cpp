// The border between the library and its host: what it exports, what it imports, how the tables are
// filled and cleared.
#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <cstring>
#include <memory>
#include <set>
#include <string>

#include "host/driver/controller.h"

namespace {

using namespace host;

// Symbol names as `nm` lists them, without versions.
std::set<std::string> symbols(const char* which) {
  const std::string command =
      std::string("nm --format=posix --without-symbol-versions ") + which + " " + library::path();
  std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
  std::set<std::string> names;
  for (char name[512], type[8], rest[512]; std::fgets(rest, sizeof rest, pipe.get());) {
    if (std::sscanf(rest, "%511s %7s", name, type) == 2 && *type != 'w') names.insert(name);
  }
  return names;
}

TEST(Border, ExportsThreeFunctionsAndNothingElse) {
  EXPECT_EQ(symbols("-D --defined-only"),
            (std::set<std::string>{"DllInitialize", "DllUnload", "TS_InitializeTsInterface"}));
}

TEST(Border, ImportsOnlyMemoryRoutinesAndRegisterAccess) {
  static const std::set<std::string> allowed = {
      "memchr",          "memcmp",          "memcpy",           "memmove",
      "memset",          "strchr",          "strcmp",           "strlen",
      "strncmp",         "strnlen",         "register_read8",   "register_read16",
      "register_read32", "register_write8", "register_write16", "register_write32",
      "__popcountdi2"};
  const std::set<std::string> imports = symbols("-D --undefined-only");
  ASSERT_TRUE(imports.contains("strlen")) << "nm told nothing";
  for (const std::string& name : imports) {
    const bool of_sanitizer = name.starts_with("__asan_") || name.starts_with("__ubsan_") ||
                              name.starts_with("__tsan_") || name.starts_with("__sanitizer_") ||
                              name.starts_with("__wrap_mem") || name.starts_with("Annotate");
    EXPECT_TRUE(allowed.contains(name) || of_sanitizer) << name;
  }
}

TEST(Border, ConstructsNothingWhenItIsLoaded) {
  const std::set<std::string> defined = symbols("--defined-only");
  ASSERT_TRUE(defined.contains("DllInitialize")) << "nm told nothing";
  for (const std::string& name : defined) EXPECT_FALSE(name.starts_with("_GLOBAL__sub_I_")) << name;
}

TEST(Border, InterfaceRecordIsRewrittenWholeAndNoFurther) {
  const library library;
  std::array<uint8_t, 160> memory;
  memory.fill(0xA5);
  auto* fill = reinterpret_cast<void (*)(void*)>(library.symbol("TS_InitializeTsInterface"));
  fill(memory.data());

  std::array<uint64_t, 18> entries;
  std::memcpy(entries.data(), memory.data(), sizeof entries);
  EXPECT_EQ(std::set<uint64_t>(entries.begin(), entries.end()).size(), 18u);
  for (uint64_t entry : entries) EXPECT_TRUE(entry != 0 && entry != 0xA5A5A5A5A5A5A5A5);
  for (size_t i = 144; i < memory.size(); i++) EXPECT_EQ(memory[i], 0xA5) << i;
}

TEST(Border, EachExportClearsOneTable) {
  const library library;
  const auto fill_with_ones = [](void* table, uint64_t size, uint64_t, uint64_t) -> uint64_t {
    std::memset(table, 1, size);
    return reinterpret_cast<uintptr_t>(table);
  };
  const os_services* os =
      library.entries().fill_os_service_table(fill_with_ones, sizeof(os_services), 0, 0);
  const auto* host = reinterpret_cast<const host_services*>(
      library.entries().fill_host_service_table(fill_with_ones, sizeof(host_services), 0, 0));
  const auto filled = [](const auto& table) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&table);
    return std::count(bytes, bytes + sizeof table, 1);
  };
  const auto call = [&](const char* name) {
    return reinterpret_cast<uint32_t (*)()>(library.symbol(name))();
  };

  EXPECT_EQ(call("DllUnload"), 0u);
  EXPECT_EQ(filled(*host), 0);
  EXPECT_EQ(filled(*os), 592);
  library.entries().fill_host_service_table(fill_with_ones, sizeof(host_services), 0, 0);
  EXPECT_EQ(call("DllInitialize"), 0u);
  EXPECT_EQ(filled(*os), 0);
  EXPECT_EQ(filled(*host), 80);
}

}  // namespace
