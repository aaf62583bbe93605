// One loaded copy of the stack. It starts once per load, so every life of the controller gets a
// fresh copy.
#pragma once

#include <memory>
#include <string>

#include "host/windows/calls.h"
#include "host/windows/image.h"
#include "project_ostrel/interface.h"

namespace host {

class library {
 public:
  // Loads a copy of the shared object. OSTREL_LIBRARY in the environment names another one, or the
  // driver for Windows (.sys).
  library();
  ~library();
  library(const library&) = delete;
  library& operator=(const library&) = delete;

  // An exported function or, for tests of the border, null when there is none.
  void* symbol(const char* name) const;
  const ts_interface& entries() const { return entries_; }

  static std::string path();

  // For records of functions that cross the border in other ways than by the interface record and
  // the service tables. A library for Windows needs them translated, in place.
  template <class Record>
  static void make_callable_by_library(Record& functions) {
    if (is_for_windows()) windows::make_callable_by_library(functions);
  }
  template <class Record>
  static void make_callable_by_host(Record& functions) {
    if (is_for_windows()) windows::make_callable_by_host(functions);
  }

 private:
  static bool is_for_windows() { return path().ends_with(".sys"); }

  std::unique_ptr<windows::image> windows_image_;  // or the next two
  std::string copy_;
  void* handle_ = nullptr;
  ts_interface entries_;
};

}  // namespace host
