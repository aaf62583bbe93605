// Records that are too large for a kernel stack.
#pragma once

#include <new>

#include "src/resource/memory.h"

// A record in LPRAM for the scope; waits for the memory.
//   const lpram_record<drive_reply> data;
//   data->rpm = 7200;
//   return reply(request, *data);
template <class Record>
class lpram_record {
 public:
  lpram_record() : record_(new (__mem_alloc(LPRAM, true, sizeof(Record))) Record{}) {}
  ~lpram_record() { __mem_free(LPRAM, record_); }
  lpram_record(const lpram_record&) = delete;
  lpram_record& operator=(const lpram_record&) = delete;

  Record& operator*() const { return *record_; }
  Record* operator->() const { return record_; }

 private:
  Record* record_;
};
