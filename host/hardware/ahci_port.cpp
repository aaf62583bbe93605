#include "host/hardware/ahci_port.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <thread>
#include <utility>

#include "host/hardware/ahci_controller.h"
#include "host/hardware/cache_module.h"
#include "host/kernel/machine.h"
#include "host/kernel/memory.h"
#include "host/kernel/thread.h"

namespace host {

using namespace ahci;
using namespace std::chrono_literals;

namespace {

constexpr nanoseconds never = nanoseconds::max();
constexpr nanoseconds shortest_reset = 900us;  // drivers count 1 ms, more or less
constexpr nanoseconds flicker_period = 2ms;

constexpr uint32_t no_drive = 0x7F;

constexpr uint32_t kept_in_command_register = PxCMD_ST | PxCMD_SUD | PxCMD_FRE | PxCMD_ALPE;
constexpr uint32_t link_reset = 1;
constexpr uint32_t link_control_action = 0xF;

// Ports come and go by the thousand, and fresh pages cost many times as much as filling them.
std::mutex spare_buffers_guard;
std::vector<std::vector<uint8_t>> spare_buffers;

void put_away(std::vector<uint8_t>& buffer) {
  if (buffer.capacity() == 0) return;
  buffer.clear();
  const std::lock_guard hold(spare_buffers_guard);
  spare_buffers.push_back(std::exchange(buffer, {}));
}

std::vector<uint8_t> take_spare_buffer() {
  const std::lock_guard hold(spare_buffers_guard);
  if (spare_buffers.empty()) return {};
  std::vector<uint8_t> taken = std::move(spare_buffers.back());
  spare_buffers.pop_back();
  return taken;
}

constexpr uint8_t addresses_by_lba = 0x40;  // in the device byte of a command
constexpr uint8_t interrupting = 0x40;      // in the flags of a FIS

uint64_t with_low(uint64_t value, uint32_t low) { return (value & ~uint64_t{0xFFFFFFFF}) | low; }
uint64_t with_high(uint64_t value, uint32_t high) {
  return (value & 0xFFFFFFFF) | uint64_t{high} << 32;
}

// The first of these slots from `start` on, in a circle.
unsigned first_slot(uint32_t slots, unsigned start) {
  return (std::countr_zero(std::rotr(slots, static_cast<int>(start % 32))) + start) % 32;
}

answer_fis make_answer(uint8_t type, const ata_outcome& outcome, bool interrupt) {
  const auto lba = [&](unsigned index) { return static_cast<uint8_t>(outcome.lba >> 8 * index); };
  return {.type = type,
          .flags = interrupt ? interrupting : uint8_t{0},
          .status = outcome.status,
          .error = outcome.error,
          .lba_low = {lba(0), lba(1), lba(2)},
          .device = 0,
          .lba_high = {lba(3), lba(4), lba(5)},
          .count = static_cast<uint8_t>(outcome.count),
          .count_high = static_cast<uint8_t>(outcome.count >> 8)};
}

ata_command read_command(const command_table& table) {
  const register_fis& fis = table.fis;
  uint64_t lba = 0;
  for (unsigned i = 0; i < 3; i++) {
    lba |= uint64_t{fis.lba_low[i]} << 8 * i;
    lba |= uint64_t{fis.lba_high[i]} << 8 * (i + 3);
  }
  return {.opcode = fis.command,
          .device = fis.device,
          .features = static_cast<uint16_t>(fis.features | fis.features_high << 8),
          .count = static_cast<uint16_t>(fis.count | fis.count_high << 8),
          .lba = lba,
          .packet = std::to_array(table.packet),
          .queued = fis.command == ata_read_queued || fis.command == ata_write_queued};
}

}  // namespace

ahci_port::ahci_port(ahci_controller& controller, unsigned number)
    : controller_(controller),
      number_(number),
      name_("AHCI port " + std::to_string(number)),
      watches_buffers_(current_machine().options().clock == clock_kind::simulated),
      random_(seed()),
      link_due_(never),
      signature_due_(never),
      flicker_end_(never),
      flicker_change_(never),
      next_look_(never),
      engine_(name_.c_str()) {
  reset(controller.options().firmware_waits);
}

// Registers

uint32_t ahci_port::read(uint32_t offset) {
  if (offset == PxSACT) return queued_;
  if (offset == PxCI) return issued_;
  const std::lock_guard hold(guard_);
  // A driver that gives the link so much time must find it up, however busy the port's thread is.
  while (settle_link()) continue;
  end_abandoned_commands();
  switch (offset) {
    case PxCLB:
      return static_cast<uint32_t>(command_list_);
    case PxCLBU:
      return command_list_ >> 32;
    case PxFB:
      return static_cast<uint32_t>(received_);
    case PxFBU:
      return received_ >> 32;
    case PxIS:
      return interrupt_status();
    case PxIE:
      return enabled_;
    case PxCMD:
      return command_register();
    case PxTFD:
      return task_file_;
    case PxSIG:
      return signature_;
    case PxSSTS:
      return link_status();
    case PxSCTL:
      return link_control_;
    case PxSERR:
      return link_errors_;
  }
  return 0;
}

void ahci_port::write(uint32_t offset, uint32_t value) {
  lock hold(guard_);
  if ((offset == PxCLB || offset == PxCLBU) && engine_runs())
    complain("the command list moves while the command engine runs");
  if ((offset == PxFB || offset == PxFBU) && command_ & PxCMD_FRE)
    complain("the area for received FISes moves while it is in use");
  if ((offset == PxSACT || offset == PxCI) && !(command_ & PxCMD_ST))
    return complain("a command is issued while the command engine is stopped");
  switch (offset) {
    case PxCLB:
      if (value % 1024) complain("the command list isn't aligned to 1024 bytes");
      command_list_ = with_low(command_list_, value & ~1023u);
      break;
    case PxCLBU:
      command_list_ = with_high(command_list_, value);
      break;
    case PxFB:
      if (value % 256) complain("the area for received FISes isn't aligned to 256 bytes");
      received_ = with_low(received_, value & ~255u);
      break;
    case PxFBU:
      received_ = with_high(received_, value);
      break;
    case PxIS:
      interrupts_ &= ~value;
      break;
    case PxIE:
      enabled_ = value;
      break;
    case PxCMD:
      write_command_register(value);
      break;
    case PxSCTL:
      write_link_control(value, hold);
      break;
    case PxSERR:
      // Commands have waited for the driver to see that the drive was exchanged.
      if (link_errors_ & value & PxSERR_X && issued_ | queued_) look_at({});
      link_errors_ &= ~value;
      break;
    case PxSACT:
      queued_ |= value;
      break;
    case PxCI:
      issue(value);
      break;
  }
  raise(0);
}

void ahci_port::show_interrupts() {
  const std::lock_guard hold(guard_);
  raise(0);
}

// Three bits only mirror the link's errors.
uint32_t ahci_port::interrupt_status() const {
  return interrupts_ | (link_errors_ & PxSERR_X ? PxIS_PCS : 0) |
         (link_errors_ & PxSERR_N ? PxIS_PRCS : 0) | (link_errors_ & PxSERR_F ? PxIS_UFS : 0);
}

bool ahci_port::engine_runs() const {
  return command_ & PxCMD_ST || moving_ || late_reads_ > 0 || now() < stopping_until_;
}

uint32_t ahci_port::command_register() {
  uint32_t value = command_ | current_slot_ << 8 | PxCMD_HPCP;
  if (command_ & PxCMD_FRE) value |= PxCMD_FR;
  if (engine_runs()) value |= PxCMD_CR;
  if (!(command_ & PxCMD_ST) && late_reads_ > 0 && late_reads_ != until_link_ends) late_reads_--;
  return value;
}

uint32_t ahci_port::link_status() const {
  constexpr uint32_t detected = 1;
  constexpr uint32_t active = 0x103;
  if (link_ == link::down) return 0;
  const bool away = flicker_end_ != never && (now() - flicker_start_) / flicker_period % 2 == 0;
  if (link_ == link::unrecognized || away) return detected;
  return active | drive_->link_speed() << 4;
}

void ahci_port::write_command_register(uint32_t value) {
  const uint32_t before = command_;
  if (value & ~before & PxCMD_ST) check_start();
  command_ = value & kept_in_command_register;
  if (!controller_.options().staggered_spin_up) command_ |= PxCMD_SUD;
  if (command_ & PxCMD_ST && !(command_ & PxCMD_FRE)) {
    complain("the command engine starts while no FIS can be received");
    command_ &= ~PxCMD_ST;
  }
  const uint32_t begun = command_ & ~before;
  if (before & ~command_ & PxCMD_ST) stop();
  if (begun & PxCMD_ST && !device_memory(command_list_, 32 * sizeof(command_header)))
    refuse("the command list lies outside the memory that the host handed out");
  if (begun & PxCMD_FRE && !device_memory(received_, sizeof(received_fises)))
    refuse("the area for received FISes lies outside the memory that the host handed out");
  if (begun & PxCMD_SUD && drive_) begin_link(now());
  look_at(next_due());
}

void ahci_port::check_start() const {
  if (engine_runs()) complain("the command engine starts before it has stopped");
  if (task_file_ & status_busy) complain("the command engine starts while the drive is busy");
}

void ahci_port::write_link_control(uint32_t value, lock& hold) {
  const bool resets = (value & link_control_action) == link_reset;
  // Else a command from before the reset would begin after it, and the drive remember its error.
  if (resets) await_transfer(hold);
  const bool did_reset = (link_control_ & link_control_action) == link_reset;
  if (resets && command_ & PxCMD_ST) complain("the link is reset while the command engine runs");
  if (resets && !did_reset) reset_start_ = now();
  if (resets) {
    late_reads_ = 0;
    stopping_until_ = {};
  }
  if (did_reset && !resets && now() - reset_start_ < shortest_reset)
    complain("the reset of the link is too short");
  link_control_ = value;
  // A drive that isn't quite plugged in yet doesn't notice.
  if (resets && link_ != link::down) {
    abandon_commands();
    abandoned_.clear();
    lost_ = issued_;
    link_ = link::down;
    resetting_ = true;
    task_file_ = status_busy;
    raise_link_error(PxSERR_N);
    drive_->reset_link();
  } else if (!resets && std::exchange(resetting_, false)) {
    begin_link(now());
  }
}

void ahci_port::issue(uint32_t slots) {
  if (const uint32_t used = slots & running_ & ~issued_) {
    complain("slot " + std::to_string(std::countr_zero(used)) + " still has a queued command");
    slots &= ~used;
  }
  if (uint64_t{slots} >> controller_.options().command_slots)
    return complain("a command in a slot that the port doesn't have");
  // As long as the driver doesn't know that the drive went, it can't help it.
  if (!drive_ && !(link_errors_ & PxSERR_N)) complain("a command for a drive that isn't there");
  // An idle port begins with the first command that it gets, wherever it is, even if the port's
  // thread takes a while to come.
  if (!unsent() && slots) next_slot_ = first_slot(slots, next_slot_);
  if (watches_buffers_ && drive_)
    for (uint32_t left = slots & ~issued_; left; left &= left - 1)
      take_buffer(std::countr_zero(left));
  issued_ |= slots;
  look_at({});
}

void ahci_port::stop() {
  const bool works = running_ || issued_;
  abandon_commands();
  for (std::vector<uint8_t>& data : issued_data_) put_away(data);
  issued_ = queued_ = lost_ = 0;
  current_slot_ = 0;
  next_slot_ = 0;
  halted_ = false;
  late_reads_ = std::exchange(reads_of_next_stop_, 0);
  // Mostly the engine is between two transfers, and stops at once.
  const nanoseconds longest = controller_.options().longest_stop;
  if (works && longest > 0ns && random_() % 4 == 0)
    stopping_until_ = now() + longest / 1024 * static_cast<int>(random_() % 1024);
}

void ahci_port::stop_late(unsigned reads) {
  const std::lock_guard hold(guard_);
  reads_of_next_stop_ = reads;
}

// The link

void ahci_port::attach(sata_drive& drive, nanoseconds later) {
  const std::lock_guard hold(guard_);
  if (drive_ == &drive) return;
  if (drive_) fail("There are two drives behind %s.", name_.c_str());
  drive_ = &drive;
  const bool has_power = current_machine().powered();  // else reset() begins, once the server is on
  if (has_power && command_ & PxCMD_SUD) begin_link(now() + later);
}

void ahci_port::detach(const sata_drive& drive) {
  lock hold(guard_);
  if (drive_ != &drive) return;
  lose_power_of_drive(hold);
  lost_ = issued_;
  drive_ = nullptr;
  resetting_ = false;
  link_due_ = signature_due_ = flicker_end_ = flicker_change_ = never;
  late_reads_ = 0;
  stopping_until_ = {};
  task_file_ = no_drive;
  signature_ = ~0u;
  if (std::exchange(link_, link::down) != link::down) raise_link_error(PxSERR_N);
}

uint32_t ahci_port::seed() const {
  return static_cast<uint32_t>((current_machine().options().seed * 100 + number_) * 0x9E3779B9);
}

const sata_drive* ahci_port::attached() const {
  const std::lock_guard hold(guard_);
  return drive_;
}

void ahci_port::flicker(nanoseconds time) {
  const std::lock_guard hold(guard_);
  if (link_ != link::up) return;
  flicker_start_ = now();
  flicker_end_ = flicker_start_ + time;
  flicker_change_ = flicker_start_ + flicker_period;
  raise_link_error(PxSERR_N);
  look_at(flicker_change_);
}

void ahci_port::wake() {
  const std::lock_guard hold(guard_);
  // The driver may have given up the command that kept the drive busy.
  const bool works = busy_ || std::ranges::count(abandoned_, 0u, &abandoned_command::tag) > 0;
  if (can_talk() && !works && !halted_ && task_file_ & status_busy) task_file_ = status_ready;
  look_at({});
}

void ahci_port::release() {
  const std::lock_guard hold(guard_);
  for (running_command& command : commands_)
    if (command.due == until_released) command.due = {};
  for (abandoned_command& command : abandoned_)
    if (command.due == until_released) command.due = {};
  look_at({});
}

unsigned ahci_port::held() const {
  const std::lock_guard hold(guard_);
  auto count = std::ranges::count(abandoned_, until_released, &abandoned_command::due);
  for (uint32_t left = running_; left; left &= left - 1)
    count += commands_[std::countr_zero(left)].due == until_released;
  return static_cast<unsigned>(count);
}

void ahci_port::begin_link(nanoseconds start) {
  const auto [link, signature] = drive_->start(start);
  link_due_ = link;
  signature_due_ = signature;
  look_at(link_due_);
}

// Does what is due to happen on the link; false when nothing is.
bool ahci_port::settle_link() {
  const nanoseconds time = now();
  if (flicker_end_ <= time) {
    flicker_end_ = flicker_change_ = never;
    raise_link_error(PxSERR_N);
  } else if (flicker_change_ <= time) {
    flicker_change_ = time + flicker_period - (time - flicker_start_) % flicker_period;
    raise_link_error(PxSERR_N);
  } else if (link_due_ <= time) {
    establish_link();
  } else if (link_ == link::up && signature_due_ <= time && !drive_->hangs()) {
    take_signature();
  } else {
    return false;
  }
  return true;
}

void ahci_port::establish_link() {
  if (drive_->pace().repeats_handshake && !std::exchange(handshake_repeated_, true)) {
    link_due_ = now() + 10ms;
    return raise_link_error(PxSERR_X);
  }
  const nanoseconds handshake = drive_->pace().handshake;
  if (handshake > 0ns && link_ == link::down) {
    link_ = link::unrecognized;
    link_due_ = now() + handshake;
    return raise_link_error(PxSERR_X);
  }
  handshake_repeated_ = false;
  link_due_ = never;
  if (drive_->speaks_sata()) {
    link_ = link::up;
    task_file_ = status_busy;
  } else {
    link_ = link::unrecognized;
    signature_due_ = never;
  }
  raise_link_error(PxSERR_N | (handshake > 0ns ? 0 : PxSERR_X));
}

void ahci_port::take_signature() {
  constexpr uint8_t self_test_passed = 1;
  signature_due_ = never;
  signature_ = drive_->signature();
  drive_->forget_slow_start();
  answer({.error = self_test_passed, .lba = signature_ >> 8, .count = 1}, false);
}

void ahci_port::raise_link_error(uint32_t errors) {
  link_errors_ |= errors;
  raise(0);
  controller_.interrupt_soon({});
}

void ahci_port::lose_power() {
  lock hold(guard_);
  lose_power_of_drive(hold);
}

// The firmware of the platform has mostly brought the links up long before the driver starts.
void ahci_port::reset(nanoseconds firmware_waits) {
  lock hold(guard_);
  await_transfer(hold);
  command_list_ = received_ = 0;
  interrupts_ = enabled_ = link_control_ = link_errors_ = 0;
  command_ = controller_.options().staggered_spin_up ? 0 : PxCMD_SUD;
  stop();
  abandoned_.clear();
  late_reads_ = 0;
  stopping_until_ = {};
  resetting_ = false;
  flicker_end_ = flicker_change_ = never;
  link_ = link::down;
  link_due_ = signature_due_ = never;
  if (!drive_ || !(command_ & PxCMD_SUD)) return;
  begin_link(now() - firmware_waits);
  if (link_due_ > now()) return;
  handshake_repeated_ = true;
  link_ = link::unrecognized;
  establish_link();
  link_errors_ = 0;
  if (signature_due_ <= now() && !drive_->hangs()) take_signature();
}

// What the drive was doing ends somewhere, and nobody hears of it.
void ahci_port::lose_power_of_drive(lock& hold) {
  uint32_t left = running_;
  forget_commands();
  abandoned_.clear();
  await_transfer(hold);
  if (!drive_) return;
  for (bool last = drive_->hangs(); left && !last;) {
    const unsigned slot = first_slot(left, random_());
    left &= ~bit(slot);
    if (commands_[slot].due == until_released) continue;
    last = random_() % 2;
    dma_buffer data(commands_[slot].descriptors);
    if (last)
      drive_->run_until_power_fails(commands_[slot].command, data);
    else
      drive_->run(commands_[slot].command, data);
  }
  drive_->reset_link();
  drive_->lose_power();
}

void ahci_port::abandon_commands() {
  for (uint32_t left = running_; left; left &= left - 1) {
    const unsigned slot = std::countr_zero(left);
    const running_command& running = commands_[slot];
    if (running.command.writes_blocks() && watches_buffers_)
      drive_->land_in_part(running.command, issued_data_[slot]);
    constexpr nanoseconds time_of_a_queue = 150ms;
    abandoned_.push_back(
        {taken_ & bit(slot), running.due == until_chosen ? now() + time_of_a_queue : running.due});
  }
  forget_commands();
}

void ahci_port::end_abandoned_commands() {
  if (abandoned_.empty() || drive_->hangs()) return;
  std::erase_if(abandoned_, [this](const abandoned_command& command) {
    if (command.due > now()) return false;
    if (command.tag == 0) task_file_ = status_ready;
    return true;
  });
}

uint32_t ahci_port::abandoned_tags() const {
  uint32_t tags = 0;
  for (const abandoned_command& command : abandoned_) tags |= command.tag;
  return tags;
}

void ahci_port::forget_commands() {
  life_++;
  running_ = taken_ = 0;
  busy_ = false;
}

// Never long, and never at all on the simulated clock.
void ahci_port::await_transfer(lock& hold) {
  pausing_ = true;
  while (moving_) {
    hold.unlock();
    std::this_thread::yield();
    hold.lock();
  }
  pausing_ = false;
}

// The port's thread

void ahci_port::look_at(nanoseconds time) {
  if (working_ || time >= std::min(next_look_, until_chosen)) return;
  engine_.cancel(look_);
  next_look_ = time;
  look_ = engine_.add(time, [this] { work(); });
}

void ahci_port::work() {
  lock hold(guard_);
  next_look_ = never;
  working_ = true;
  while (current_machine().powered() && proceed(hold)) {
    if (!controller_.interrupt_due()) continue;
    hold.unlock();
    controller_.interrupt_now();
    hold.lock();
  }
  working_ = false;
  if (current_machine().powered()) look_at(next_due());
}

// Does something that is due; false when nothing is.
bool ahci_port::proceed(lock& hold) {
  if (settle_link()) return true;
  if (!can_run()) return false;
  end_abandoned_commands();
  const bool hangs = drive_->hangs();
  send_commands(hangs);
  if (hangs) return false;
  let_drive_choose();
  return run_due(now(), hold);
}

bool ahci_port::can_talk() const { return link_ == link::up && signature_due_ == never; }

bool ahci_port::can_run() const {
  return command_ & PxCMD_ST && !halted_ && !pausing_ && can_talk() && !(link_errors_ & PxSERR_X);
}

nanoseconds ahci_port::next_due() const {
  nanoseconds due = std::min({flicker_end_, flicker_change_, link_due_});
  if (link_ != link::up || drive_->hangs()) return due;
  due = std::min(due, signature_due_);
  if (!can_run()) return due;
  for (uint32_t left = running_; left; left &= left - 1)
    due = std::min(due, commands_[std::countr_zero(left)].due);
  return due;
}

// Commands

// A command that isn't queued keeps the drive from taking others.
void ahci_port::send_commands(bool drive_hangs) {
  while (const uint32_t waiting = unsent()) {
    if (busy_ || halted_) return;
    current_slot_ = first_slot(waiting, next_slot_);
    if (drive_hangs) {
      task_file_ |= status_busy;
      return;
    }
    next_slot_ = current_slot_ + 1;
    if (fetch(current_slot_)) accept(current_slot_);
  }
}

// Returns what is wrong with the slot, or null.
const char* ahci_port::read_slot(unsigned slot, running_command& command) const {
  const uint64_t header_address = command_list_ + slot * sizeof(command_header);
  auto* const header =
      static_cast<command_header*>(device_memory(header_address, sizeof(command_header)));
  if (!header) return "the command list is no longer in memory";
  const size_t descriptors = header->descriptors;
  if (header->table % 128) return "the command table isn't aligned to 128 bytes";
  const auto* const table = static_cast<const command_table*>(
      device_memory(header->table, sizeof(command_table) + descriptors * sizeof(descriptor)));
  if (!table) return "the command table lies outside the memory that the host handed out";
  constexpr uint32_t length = sizeof(register_fis) / 4;
  if ((header->flags & header_length) != length || table->fis.type != register_fis{}.type ||
      !(table->fis.flags & register_fis{}.flags))
    return "the command table doesn't begin with a command FIS of 5 double words";

  command.command = read_command(*table);
  command.header = header;
  command.descriptors = {reinterpret_cast<const descriptor*>(table + 1), descriptors};
  if ((command.command.opcode == ata_packet) != !!(header->flags & header_packet))
    return "the header and the FIS differ on whether this is a packet command";
  return nullptr;
}

size_t ahci_port::bytes_of_blocks(const ata_command& command) const {
  return size_t{command.blocks()} * drive_->block_size();
}

// The buffer belongs to the drive from now on, which may move the data at any moment.
void ahci_port::take_buffer(unsigned slot) {
  put_away(issued_data_[slot]);
  running_command issued;
  if (read_slot(slot, issued)) return;
  dma_buffer data(issued.descriptors);
  if (issued.command.reads_blocks()) data.scribble(bytes_of_blocks(issued.command));
  if (!issued.command.writes_blocks()) return;
  issued_data_[slot] = take_spare_buffer();
  data.append_to(issued_data_[slot], bytes_of_blocks(issued.command));
}

void ahci_port::check_buffer(unsigned slot) {
  const auto descriptors = commands_[slot].descriptors;
  const bool may_change = !descriptors.empty() && cache_module::holds(descriptors.front().address);
  if (!may_change && !dma_buffer(descriptors).begins_with(issued_data_[slot]))
    complain("the data of the write to block " + std::to_string(commands_[slot].command.lba) +
             " changed after its issue");
  put_away(issued_data_[slot]);
}

bool ahci_port::fetch(unsigned slot) {
  if (const char* const problem = read_slot(slot, commands_[slot])) return refuse(problem);
  const ata_command& command = commands_[slot].command;
  if (command.names_blocks() && !(command.device & addresses_by_lba))
    complain("a command for blocks without the LBA bit");
  return true;
}

void ahci_port::accept(unsigned slot) {
  running_command& running = commands_[slot];
  ata_command& command = running.command;
  if (command.queued && !controller_.options().queued_commands)
    complain("a queued command for a controller that has no queues");
  command.queued &= drive_->takes_queued_commands();
  command.among_queued =
      !command.queued && (taken_ || (abandoned_tags() && !command.asks_for_queue_error()));
  running.due = drive_->receive(command);
  running_ |= bit(slot);
  chosen_ &= ~bit(slot);
  if (running.due == until_chosen) running.received = now();
  if (!command.queued) {
    if (command.among_queued) complain("a command that isn't queued came among queued ones");
    busy_ = true;
    task_file_ |= status_busy;
    return;
  }
  if (!(queued_ & bit(slot))) complain("a queued command without its bit in PxSACT");
  if (command.count >> 3 != slot) complain("a queued command with the tag of another slot");
  if (abandoned_tags() & bit(slot))
    complain("a queued command with a tag that the drive still has");
  taken_ |= bit(slot);
  answer({}, false);
  issued_ &= ~bit(slot);
}

void ahci_port::let_drive_choose() {
  if (running_ & chosen_) return;
  std::array<waiting_command, 32> waiting;
  std::array<unsigned, 32> slots;
  size_t count = 0;
  for (uint32_t left = running_; left; left &= left - 1) {
    const unsigned slot = std::countr_zero(left);
    if (commands_[slot].due != until_chosen) continue;
    waiting[count] = {&commands_[slot].command, commands_[slot].received};
    slots[count++] = slot;
  }
  if (count == 0) return;
  const chosen_command chosen = drive_->choose(std::span(waiting).first(count));
  commands_[slots[chosen.index]].due = chosen.end;
  chosen_ = bit(slots[chosen.index]);
}

// Queued commands end in any order, and now and then several at once.
bool ahci_port::run_due(nanoseconds time, lock& hold) {
  uint32_t finished = 0;
  uint32_t due = due_commands(time);
  if (!due) return false;
  for (unsigned left = 1 + random_() % 4; left > 0 && due && !halted_; left--) {
    const unsigned slot = first_slot(due, random_());
    if (const uint32_t fault = drive_->take_transfer_fault()) {
      raise(fault);
      if (fault != PxIS_INFS) halt();
      break;
    }

    check_buffer(slot);
    const uint32_t life = life_;
    dma_buffer data(commands_[slot].descriptors);
    const ata_outcome outcome = carry_out(commands_[slot].command, data, hold);
    if (life != life_) return true;  // the driver stopped the engine, or the drive is gone

    running_ &= ~bit(slot);
    check_direction(slot, data);
    if (data.problem() == dma_buffer::fault::none && commands_[slot].command.queued &&
        !outcome.failed()) {
      finished |= bit(slot);
    } else {
      finish_queued(std::exchange(finished, 0), {});
      finish(slot, outcome, data);
    }
    due = due_commands(time);
  }
  finish_queued(finished, {});
  return true;
}

uint32_t ahci_port::due_commands(nanoseconds time) const {
  uint32_t due = 0;
  for (uint32_t left = running_; left; left &= left - 1) {
    const int slot = std::countr_zero(left);
    if (commands_[slot].due <= time) due |= bit(slot);
  }
  return due;
}

// Data moves without the guard: drives work side by side with the driver and each other.
ata_outcome ahci_port::carry_out(const ata_command& command, dma_buffer& data, lock& hold) {
  sata_drive& drive = *drive_;
  moving_ = true;
  hold.unlock();
  const ata_outcome outcome = drive.run(command, data);
  hold.lock();
  moving_ = false;
  return outcome;
}

void ahci_port::check_direction(unsigned slot, const dma_buffer& data) const {
  const running_command& running = commands_[slot];
  if (data.moved() > 0 && !!(running.header->flags & header_write) != running.command.brings_data())
    complain("the header and the FIS differ on the direction of the data");
}

// The end of every command but a queued one that went well.
void ahci_port::finish(unsigned slot, const ata_outcome& outcome, const dma_buffer& data) {
  const ata_command& command = commands_[slot].command;
  if (command.queued) abandoned_.push_back({bit(slot), never});
  if (outcome.failed() && command.reads_blocks())
    dma_buffer(commands_[slot].descriptors).scribble(bytes_of_blocks(command));
  switch (data.problem()) {
    case dma_buffer::fault::none:
      break;
    case dma_buffer::fault::too_short:
      complain("the descriptors are too short for the data");
      raise(PxIS_OFS);
      return halt();
    case dma_buffer::fault::odd:
      refuse("a descriptor has an odd address or length");
      return;
    case dma_buffer::fault::unreachable:
      refuse("a descriptor lies outside the memory that the host handed out");
      return;
  }
  if (command.queued) return finish_queued(0, outcome);
  busy_ = false;
  if (outcome.failed()) {
    answer(outcome, true);
    raise(PxIS_TFES);
    return halt();
  }
  if (command.asks_for_queue_error()) abandoned_.clear();
  commands_[slot].header->bytes_moved = data.moved();
  outcome.programmed_io ? end_transfer(outcome, data.moved()) : answer(outcome, true);
  issued_ &= ~bit(slot);  // last: a driver that looks just now reads the answer
}

// A programmed transfer ends with its data: no last FIS tells of it.
void ahci_port::end_transfer(const ata_outcome& outcome, uint32_t length) {
  task_file_ = outcome.status;
  if (received_fises* const area = received()) {
    area->pio_setup = make_answer(0x5F, outcome, true);
    area->pio_setup.end_status = outcome.status;
    area->pio_setup.length = static_cast<uint16_t>(length);
  }
  raise(PxIS_PSS);
}

void ahci_port::finish_queued(uint32_t slots, const ata_outcome& outcome) {
  if (!slots && !outcome.failed()) return;
  taken_ &= ~slots;
  task_file_ = outcome.status | outcome.error << 8;
  if (received_fises* const area = received())
    area->device_bits = {0xA1, interrupting, outcome.status, outcome.error, slots};
  queued_ &= ~slots;
  raise(PxIS_SDBS | (outcome.failed() ? PxIS_TFES : 0));
  if (outcome.failed()) halt();
}

void ahci_port::answer(const ata_outcome& outcome, bool interrupt) {
  task_file_ = outcome.status | outcome.error << 8;
  if (received_fises* const area = received()) area->answer = make_answer(0x34, outcome, interrupt);
  if (interrupt) raise(PxIS_DHRS);
}

received_fises* ahci_port::received() const {
  if (!(command_ & PxCMD_FRE)) return nullptr;
  void* const area = device_memory(received_, sizeof(received_fises));
  if (!area) complain("the area for received FISes is no longer in memory");
  return static_cast<received_fises*>(area);
}

void ahci_port::raise(uint32_t interrupts) {
  interrupts_ |= interrupts;
  if (interrupt_status() & enabled_) controller_.raise(number_);
}

// After an error none of the drive's commands ends by itself.
void ahci_port::halt() {
  abandon_commands();
  for (abandoned_command& command : abandoned_) command.due = never;
  halted_ = true;
}

void ahci_port::complain(const std::string& what) const {
  controller_.complain(name_ + ": " + what);
}

bool ahci_port::refuse(const std::string& what) {
  complain(what);
  raise(PxIS_HBFS);
  halt();
  return false;
}

}  // namespace host
