// The write region's memory in other hands than the cache's.
#pragma once

// For tests that overwrite all of it. Until the end of the scope the cache stays off; then the
// memory is as a fresh start would leave it.
class borrowed_write_region {
 public:
  borrowed_write_region();
  ~borrowed_write_region();
  borrowed_write_region(const borrowed_write_region&) = delete;
  borrowed_write_region& operator=(const borrowed_write_region&) = delete;

  // False: the cache uses it, or it holds what is still needed. Then nothing is borrowed.
  bool is_free() const { return is_free_; }

 private:
  bool is_free_;
};

// The cache must stay off. The caller holds the stack lock.
bool write_region_is_lent();
