// Transfers to the devices on a backplane. Each takes some 20 ms and leaves the stack lock
// meanwhile, so what was read before it is stale after it.
//
// One task at a time runs a sequence of transfers on a backplane. After one that hung for seconds
// the stack leaves the backplanes alone for ten minutes.
#pragma once

#include <cstdint>
#include <string_view>

#include "src/base/interlocked.h"

// Bytes moved: 0 for a box without a bus.
uint32_t i2c_backplane_read(uint8_t address, uint32_t box, uint32_t offset, uint32_t length,
                            void* buffer);
uint32_t i2c_backplane_write(uint8_t address, uint32_t box, uint32_t offset, uint32_t length,
                             const void* data);

// The address of the EEPROM that answers, or no_i2c_address.
uint8_t i2c_probe_backplane_eeprom(uint32_t box);

// Whether a device on a backplane can have this address; logs one that it can't.
bool i2c_is_valid_backplane_subsystem_addr(uint8_t address);

// One register of a microcontroller; true when it was moved.
bool backplane_read_register(uint8_t address, uint32_t box, uint8_t number, uint8_t& value);
bool backplane_write_register(uint8_t address, uint32_t box, uint8_t number, uint8_t value);
// Microcontrollers take a key one byte in a transfer, all to the same register.
bool backplane_write_key(uint8_t address, uint32_t box, uint8_t number, std::string_view key);

// Resets what is on the box's bus and, with some boards, on all of them. The LEDs are lit again
// afterwards. Not from within a sequence: it waits for those of all backplanes.
void backplane_reset_bus(uint32_t box, uint32_t ms);

// The I2C bus of each backplane; i2c_no_bus for none.
constexpr uint32_t backplane_bus_count = 8;
extern interlocked<uint8_t> bp_i2c_bus_numbers[backplane_bus_count];

// Makes the mutexes. Before that there are no buses, and so no transfers.
void backplane_transfers_initialize();

// A page's selection and its use, an authentication, a flash: while one task is at such a sequence
// with a microcontroller, no other begins one on that backplane. A sequence may contain others.
class backplane_sequence {
 public:
  explicit backplane_sequence(uint32_t box);
  ~backplane_sequence();
  backplane_sequence(const backplane_sequence&) = delete;

 private:
  uint32_t box_;
  bool entered_;
};

// On a dead bus a transfer takes seconds. After one that did, the stack leaves the backplanes alone
// for a while: its transfers fail at once. What a user has asked for is tried even so.
class asked_by_user {
 public:
  asked_by_user();
  ~asked_by_user();
  asked_by_user(const asked_by_user&) = delete;

 private:
  bool was_insistent_;
};
bool backplanes_are_left_alone();
// Has backplanes that were left alone for ten minutes tried again. For the background task.
void retry_backplanes_when_due();
