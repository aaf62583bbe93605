// Device registers: a window of addresses whose every access reaches a device model.
#pragma once

#include <cstddef>
#include <cstdint>

namespace host {

// A device model's side of its registers. Called on whatever thread the stack uses, several at once
// on the wall clock; guard the model's state with a plain mutex and never hold it across a call
// into the stack (an interrupt).
class register_window {
 public:
  virtual ~register_window() = default;
  virtual uint32_t read(uint64_t offset, unsigned bytes) = 0;
  virtual void write(uint64_t offset, unsigned bytes, uint32_t value) = 0;
};

// Gives the window an address that the stack can use with register_read and register_write. Reading
// it through a plain pointer faults.
void* map_registers(register_window& window, size_t size);
void unmap_registers(void* address);

}  // namespace host
