/*
 * Offers registers that drive I2C devices through two engines: one takes a command per byte, the
 * other moves blocks through a 16-byte window. Bus work runs inside the register write that asks
 * for it, under mutex_, and leaves its result in status and event bits. raise_event() notes that
 * there is news, and interrupt_if_due(), at the end of each write, schedules its delivery. The
 * interrupt callback runs later and without the lock, so it may use the registers itself.
 */
#include "host/hardware/logic_device.h"

#include <algorithm>

namespace host {

namespace {

constexpr size_t register_space = 0x2000;

// Engine registers and their bits.
constexpr uint64_t status_register = 0x00;
constexpr uint64_t events_register = 0x01;
constexpr uint64_t received_register = 0x02;
constexpr uint64_t command_register = 0x04;
constexpr uint64_t manual_register = 0x08;

constexpr uint8_t status_acknowledged = 0x08;
constexpr uint8_t status_busy = 0x01;
constexpr uint8_t master_event = 0x10;

constexpr uint8_t command_clear_event = 0x80;
constexpr uint8_t command_acknowledge = 0x08;
constexpr uint8_t command_read = 0x04;
constexpr uint8_t command_stop = 0x02;
constexpr uint8_t command_start = 0x01;

// The block transfer engine.
constexpr uint64_t window_register = 0x10;
constexpr uint64_t block_status_register = 0x20;
constexpr uint64_t block_address_register = 0x21;
constexpr uint64_t write_count_register = 0x22;
constexpr uint64_t read_count_register = 0x23;
constexpr unsigned window_size = 16;
// A count of exactly this size leaves the transfer open for a further count; a smaller one ends
// it.
constexpr uint8_t full_burst = 128;

constexpr uint8_t block_next_chunk = 0x10;
constexpr uint8_t block_not_acknowledged = 0x08;
constexpr uint8_t block_done = 0x02;
constexpr uint8_t block_busy = 0x01;
constexpr uint8_t block_events = block_next_chunk | block_not_acknowledged | block_done;

constexpr uint64_t interrupt_status_register = 0x1000;
constexpr uint64_t interrupt_enable_register = 0x1004;
constexpr uint64_t interrupt_clear_register = 0x1008;
constexpr uint64_t select_register = 0x1040;

constexpr auto interrupt_latency = std::chrono::microseconds(1);
constexpr unsigned pulses_that_free_sda = 9;

}  // namespace

logic_device::logic_device(logic_device_kind kind)
    : kind_(kind), registers_(map_registers(*this, register_space)) {
  if (kind == logic_device_kind::qvd4_mux) buses_[1].attach(0xE0, mux_);
}

logic_device::~logic_device() {
  // If the event can't be cancelled it may be running right now, and it uses this object until
  // interrupt_scheduled_ is false.
  if (!cancel(interrupt_event_))
    wait_until(interrupt_done_, [this] {
      const std::lock_guard lock(mutex_);
      return !interrupt_scheduled_;
    });
  unmap_registers(registers_);
}

i2c_bus& logic_device::bus(unsigned number) {
  // Bus 5 is the multiplexer's channel 0, bus 8 its channel 3.
  if (kind_ == logic_device_kind::qvd4_mux && number >= 5) return mux_.channel(number - 5);
  return buses_[number];
}

void logic_device::power_cycle() {
  const std::lock_guard lock(mutex_);
  std::fill(std::begin(plain_), std::end(plain_), 0);
  abort_transfer();
  block_ = {};
  select_ = 0;
  interrupt_enable_ = 0;
  interrupt_latched_ = false;
  // A delivery that is already running clears the flag itself.
  if (cancel(interrupt_event_)) interrupt_scheduled_ = false;
  for (auto& [number, bus] : buses_) bus.power_cycle();
}

bool logic_device::may_interrupt() const {
  const std::lock_guard lock(mutex_);
  return interrupt_enable_ != 0;
}

void logic_device::lose_events() {
  const std::lock_guard lock(mutex_);
  events_lost_ = true;
}

void logic_device::hold_sda(sda_cure cure) {
  const std::lock_guard lock(mutex_);
  sda_held_ = true;
  sda_cure_ = cure;
  clock_pulses_ = 0;
}

void logic_device::heal() {
  const std::lock_guard lock(mutex_);
  events_lost_ = false;
  sda_held_ = false;
}

uint32_t logic_device::read(uint64_t offset, unsigned bytes) {
  const std::lock_guard lock(mutex_);
  switch (offset) {
    case interrupt_status_register:
      return interrupt_pending();
    case interrupt_enable_register:
      return interrupt_enable_;
    case interrupt_clear_register:
      return 0;
    case select_register:
      return select_;
  }
  uint32_t value = 0;
  // The lowest address goes into the lowest byte: status 0x09 and events 0x10 read as 0x1009.
  for (unsigned i = 0; i < bytes; i++) value |= uint32_t{read_byte(offset + i)} << 8 * i;
  return value;
}

void logic_device::write(uint64_t offset, unsigned bytes, uint32_t value) {
  const std::lock_guard lock(mutex_);
  switch (offset) {
    case interrupt_enable_register:
      interrupt_enable_ = value;
      break;
    case interrupt_clear_register:
      if (value & 1) interrupt_latched_ = false;
      break;
    case select_register:
      select_bus(value);
      break;
    case command_register:
      // Command and data have to arrive in one access: 0xA081 clears the event and sends a start
      // to address 0xA0. Other widths do nothing here.
      if (bytes == 2) master_command(value & 0xFF, value >> 8 & 0xFF);
      break;
    default:
      for (unsigned i = 0; i < bytes; i++) write_byte(offset + i, value >> 8 * i & 0xFF);
  }
  // Enabling interrupts can make earlier news due, so this follows every write, not just commands.
  interrupt_if_due();
}

uint8_t logic_device::read_byte(uint64_t offset) const {
  switch (offset) {
    case status_register:
      return status_;
    case events_register:
      return events_;
    case received_register:
      return received_;
    case manual_register: {
      // The clock reads low while an acknowledged byte holds the bus. An idle bus gives 3, an
      // acknowledged transfer 2, a held data line on an idle bus 1.
      const bool scl_high = !(status_ & status_busy && status_ & status_acknowledged);
      return uint8_t(!sda_held_ << 1 | scl_high);
    }
    case block_status_register:
      return block_.status;
    default:
      return offset < sizeof plain_ ? plain_[offset] : 0;
  }
}

void logic_device::write_byte(uint64_t offset, uint8_t value) {
  // Counts and window bytes need no more than this: the block engine takes them from here.
  if (offset < sizeof plain_) plain_[offset] = value;
  switch (offset) {
    case events_register:
      events_ = value;
      break;
    case manual_register:
      manual_control(value);
      break;
    case block_status_register:
      // Ones clear their bits. Clearing the next-chunk bit also asks for the next chunk, so the
      // window has to be emptied or refilled before.
      block_.status &= ~(value & block_events);
      if (value & block_next_chunk && block_.device && !dead()) move_chunk();
      break;
    case block_address_register:
      if (value & 1) start_block_transfer(value & 0xFE);
      break;
  }
}

// Commands run at once.
void logic_device::master_command(uint8_t command, uint8_t data) {
  if (command & command_clear_event) events_ = 0;
  if (command & command_stop) {
    // The bus carries it to the device of either engine, unless it is dead.
    if (addressed_ && !dead()) addressed_->stop();
    if (block_.device && !dead()) block_.device->stop();
    abort_transfer();
    block_ = {};
    // A stop leaves the engine idle and raises no event; other bits in the same command are
    // ignored, except for the clearing above.
    return;
  }
  if (dead()) return;
  bool acknowledged;
  if (command & command_start) {
    addressed_ = find(data & 0xFE);
    acknowledged = addressed_ && addressed_->start(command & command_read);
    // Without an addressed device, later writes get no acknowledge and reads give 0xFF.
    if (!acknowledged) addressed_ = nullptr;
  } else if (command & command_read) {
    received_ = addressed_ ? addressed_->read() : 0xFF;
    // When reading, it is the master that acknowledges, so the status repeats the command's bit.
    acknowledged = command & command_acknowledge;
  } else {
    acknowledged = addressed_ && addressed_->write(data);
  }
  status_ = status_busy | (acknowledged ? status_acknowledged : 0);
  events_ |= master_event;
  raise_event();
}

void logic_device::manual_control(uint8_t value) {
  constexpr uint8_t initialise = 0x80;
  constexpr uint8_t release_scl = 0x10;
  if (value & initialise) {
    // Both engines forget their transfers, but the devices see no stop.
    abort_transfer();
    block_ = {};
  }
  // Each write with the clock bit clear counts as a pulse; only hold_sda() sets the count back.
  if (!(value & release_scl) && ++clock_pulses_ >= pulses_that_free_sda)
    release_sda(sda_cure::clock_pulses);
}

void logic_device::start_block_transfer(uint8_t address) {
  const uint8_t to_write = plain_[write_count_register];
  const uint8_t to_read = plain_[read_count_register];
  block_ = {};
  if (dead()) return;
  i2c_device* device = find(address);
  block_.device = device;
  block_.reading = to_read > 0;
  block_.status = block_busy;
  bool acknowledged = device != nullptr;
  // A read without bytes to write skips this and goes on from wherever the device stands. With
  // both counts zero it is a mere probe: an acknowledged start ends as done.
  if (acknowledged && (to_write > 0 || !block_.reading)) acknowledged = device->start(false);
  if (block_.reading) {
    // What is to be written is the offset.
    for (unsigned i = 0; acknowledged && i < std::min<unsigned>(to_write, window_size); i++)
      acknowledged = device->write(plain_[window_register + i]);
    acknowledged = acknowledged && device->start(true);
  }
  if (!acknowledged) return end_block_transfer(block_not_acknowledged);
  block_.left = block_.reading ? to_read : to_write;
  block_.goes_on = block_.left == full_burst;
  move_chunk();
}

// Moves up to 16 bytes and then waits for software. A read of 40 takes chunks of 16, 16 and 8; the
// first two report the next chunk, the third reports done.
void logic_device::move_chunk() {
  const uint8_t& count = plain_[block_.reading ? read_count_register : write_count_register];
  // The last full burst is used up, so the count register is read again: 20 brings 16 and 4 more
  // bytes, and 0 ends the transfer as done.
  if (block_.left == 0) {
    block_.left = count;
    block_.goes_on = count == full_burst;
  }
  const unsigned chunk = std::min<unsigned>(block_.left, window_size);
  for (unsigned i = 0; i < chunk; i++) {
    uint8_t& byte = plain_[window_register + i];
    if (block_.reading)
      byte = block_.device->read();
    else if (!block_.device->write(byte))
      return end_block_transfer(block_not_acknowledged);
  }
  block_.left -= chunk;
  // After a full burst the transfer stays open unless the count has been set to 0 by then.
  if (block_.left == 0 && !(block_.goes_on && count != 0)) return end_block_transfer(block_done);
  block_.status |= block_next_chunk;
  raise_event();
}

void logic_device::end_block_transfer(uint8_t event) {
  // The stop comes after a failure, too: a device may store the bytes it took before.
  if (block_.device) block_.device->stop();
  block_ = {};
  block_.status = event;
  raise_event();
}

void logic_device::select_bus(uint32_t code) {
  select_ = code;
  const bool qvd5 = kind_ == logic_device_kind::qvd5;
  // The hard reset is tested first and only frees the data line; the bus reset below also restarts
  // what is on buses 5 to 8.
  if (code == (qvd5 ? 0x80 : 8)) {
    release_sda(sda_cure::hard_reset);
  } else if (qvd5 ? code == 0x40 : kind_ == logic_device_kind::qvd4_fet ? code == 1 : code > 8) {
    release_sda(sda_cure::bus_reset);
    // The line also resets the microcontrollers there.
    for (unsigned number = 5; number <= 8; number++) bus(number).power_cycle();
  }
}

void logic_device::release_sda(sda_cure done) {
  // A cure also works where a lower one would have been enough.
  if (sda_cure_ <= done) sda_held_ = false;
}

i2c_device* logic_device::find(uint8_t address) {
  if (kind_ == logic_device_kind::qvd5) {
    if (select_ == 0 || select_ > 15) return nullptr;
    // Code 1 is bus 1, and 2 to 15 are buses 5 to 18.
    return buses_[select_ == 1 ? 1 : select_ + 3].find(address);
  }
  // Bus 1 is always connected here. With the multiplexer, buses from 5 on are found through it, as
  // it is attached to bus 1.
  i2c_device* device = buses_[1].find(address);
  if (!device && kind_ == logic_device_kind::qvd4_fet && select_ == 4)
    device = buses_[5].find(address);
  return device;
}

void logic_device::abort_transfer() {
  addressed_ = nullptr;
  status_ = 0;
  events_ = 0;
}

void logic_device::raise_event() {
  interrupt_latched_ = true;
  // The latch lasts until software clears it, the news only until delivery, so one event isn't
  // delivered again and again.
  interrupt_news_ = true;
}

bool logic_device::interrupt_pending() const {
  if (kind_ == logic_device_kind::qvd5) return interrupt_latched_;
  // Here the request lasts as long as any event bit is set; clearing the latch doesn't end it.
  return events_ != 0 || block_.status & block_events;
}

void logic_device::interrupt_if_due() {
  // One delivery at a time; news that comes meanwhile waits for it to end.
  if (interrupt_scheduled_ || !interrupt_news_ || !interrupt_enable_ || !interrupt_pending())
    return;
  interrupt_scheduled_ = true;
  interrupt_event_ = after(interrupt_latency, [this] { deliver_interrupt(); });
}

void logic_device::deliver_interrupt() {
  bool due;
  {
    const std::lock_guard lock(mutex_);
    // Checked again, since software may have cleared or disabled it during the latency.
    due = interrupt_enable_ && interrupt_pending();
    // Cleared before the callback, so that an event raised in it counts as new.
    interrupt_news_ = false;
  }
  if (due && on_interrupt) on_interrupt();
  {
    const std::lock_guard lock(mutex_);
    // Set until now, so that register writes in the callback couldn't schedule a second delivery;
    // what they left is picked up here.
    interrupt_scheduled_ = false;
    interrupt_if_due();
  }
  interrupt_done_.notify_all();
}

}  // namespace host
