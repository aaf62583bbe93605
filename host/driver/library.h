// One loaded copy of the stack. It starts once per load, so every life of the controller gets a
// fresh copy.
#pragma once

#include <string>

#include "project_ostrel/interface.h"

namespace host {

class library {
 public:
  // Loads a copy of the shared object. OSTREL_LIBRARY in the environment names another one.
  library();
  ~library();
  library(const library&) = delete;
  library& operator=(const library&) = delete;

  // An exported function or, for tests of the border, null when there is none.
  void* symbol(const char* name) const;
  const ts_interface& entries() const { return entries_; }

  static std::string path();

 private:
  std::string copy_;
  void* handle_;
  ts_interface entries_;
};

}  // namespace host
