#include "host/driver/library.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "host/windows/interface.h"

namespace host {

namespace {

[[noreturn]] void fail(const char* what, const char* why) {
  std::fprintf(stderr, "host: %s: %s\n", what, why);
  std::abort();
}

bool is_loaded(const std::string& path) {
  void* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD);
  if (handle) dlclose(handle);
  return handle;
}

// For a file that is still loaded the loader gives the same copy back, so then the life needs a
// file of its own. It stays on disk while it is loaded: sanitizers read function names from it.
std::string copy_if_loaded() {
  if (!is_loaded(library::path())) return "";
  std::string name = std::filesystem::temp_directory_path() / "ostrel-XXXXXX";
  const int file = mkstemp(name.data());
  if (file < 0) fail("can't make a file for the library", name.c_str());
  close(file);
  std::filesystem::copy_file(library::path(), name,
                             std::filesystem::copy_options::overwrite_existing);
  return name;
}

}  // namespace

std::string library::path() {
  const char* chosen = std::getenv("OSTREL_LIBRARY");
  return chosen ? chosen : OSTREL_LIBRARY;
}

library::library() {
  if (is_for_windows()) {
    windows_image_ = std::make_unique<windows::image>(path());
  } else {
    copy_ = copy_if_loaded();
    handle_ = dlopen((copy_.empty() ? path() : copy_).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle_) fail("can't load the library", dlerror());
  }
  using initialise = uint32_t (*)();
  using fill_interface = void (*)(ts_interface*);
  reinterpret_cast<initialise>(symbol("DllInitialize"))();
  reinterpret_cast<fill_interface>(symbol("TS_InitializeTsInterface"))(&entries_);
  if (windows_image_) windows::make_usable_by_host(entries_);
}

library::~library() {
  if (handle_) dlclose(handle_);
  if (!copy_.empty()) std::filesystem::remove(copy_);
}

void* library::symbol(const char* name) const {
  return windows_image_ ? windows_image_->symbol(name) : dlsym(handle_, name);
}

}  // namespace host
