#include "host/hardware/sata_drive.h"

#include <algorithm>
#include <utility>

#include "host/hardware/ahci_port.h"
#include "host/kernel/machine.h"

namespace host {

using namespace std::chrono_literals;

namespace {
constexpr size_t trace_limit = 100'000;

// On the wall clock, drives are as fast as they can.
nanoseconds usual_latency() {
  return current_machine().options().clock == clock_kind::simulated ? 100us : nanoseconds{};
}

}  // namespace

sata_drive::sata_drive(ahci_port& bay)
    : random_(bay.seed()), bay_(&bay), latency_(usual_latency()), signature_delay_(150us) {}

void sata_drive::plug(nanoseconds later) { bay_.load()->attach(*this, later); }
void sata_drive::unplug() { bay_.load()->detach(*this); }
bool sata_drive::plugged() const { return bay_.load()->attached() == this; }

void sata_drive::move_to(ahci_port& bay, nanoseconds later) {
  unplug();
  bay_ = &bay;
  plug(later);
}

void sata_drive::lose_contact(nanoseconds time) {
  unplug();
  plug(time);
}

void sata_drive::restart(nanoseconds time) {
  unplug();
  {
    const std::lock_guard hold(guard_);
    motor_stands_ = false;
  }
  plug(time);
}

void sata_drive::flicker(nanoseconds time) { bay_.load()->flicker(time); }

void sata_drive::stop_late(unsigned reads) { bay_.load()->stop_late(reads); }

void sata_drive::hang(cure least) {
  const std::lock_guard hold(guard_);
  hangs_ = true;
  cure_ = least;
}

void sata_drive::wake() {
  hangs_ = false;
  bay_.load()->wake();
}

void sata_drive::reset_link() {
  const std::lock_guard hold(guard_);
  if (cure_ == cure::link_reset) hangs_ = false;
}

void sata_drive::delay(nanoseconds more) {
  const std::lock_guard hold(guard_);
  delay_ = more;
}

void sata_drive::delay_signature(nanoseconds time) {
  const std::lock_guard hold(guard_);
  signature_delay_ = time;
}

void sata_drive::start_slowly(nanoseconds time) {
  const std::lock_guard hold(guard_);
  start_delay_ = time;
}

sata_drive::start_times sata_drive::start(nanoseconds start) {
  const drive_pace pace = this->pace();
  const std::lock_guard hold(guard_);
  if (std::exchange(motor_stands_, false)) {
    link_ready_at_ = start + pace.first_link;
    spun_up_at_ = start + pace.spin_up;
  }
  // Each time a little different.
  nanoseconds more{};
  if (pace.link > 1ms) more = pace.link / 4096 * static_cast<int>(random_() % 1024);
  const nanoseconds link = std::max(start, link_ready_at_) + pace.link + more;
  return {link, std::max({link + pace.signature, start + signature_delay_, start + start_delay_,
                          spun_up_at_, busy_until_})};
}

nanoseconds sata_drive::time_lost() const {
  const std::lock_guard hold(guard_);
  return time_lost_ - std::max(busy_until_ - now(), nanoseconds{});
}

void sata_drive::forget_work() {
  if (busy_until_ == nanoseconds{}) return;
  time_lost_ -= std::max(busy_until_ - now(), nanoseconds{});
  busy_until_ = {};
  work_ends_.clear();
}

void sata_drive::forget_waiting_work() {
  const auto current = std::ranges::upper_bound(work_ends_, now());
  if (current == work_ends_.end()) return;
  time_lost_ -= busy_until_ - *current;
  busy_until_ = *current;
  work_ends_.erase(current + 1, work_ends_.end());
}

nanoseconds sata_drive::keep_busy(nanoseconds time) {
  if (busy_until_ <= now()) work_ends_.clear();
  time_lost_ += time;
  busy_until_ = std::max(busy_until_, now()) + time;
  work_ends_.push_back(busy_until_);
  return busy_until_;
}

void sata_drive::forget_slow_start() { start_slowly({}); }

bool drive_rule::covers(const ata_command& command) const {
  const bool named = opcodes.empty() ? !command.asks_for_queue_error()
                                     : std::ranges::count(opcodes, command.opcode) > 0;
  if (!named) return false;
  if (!command.names_blocks()) return first == 0 && count == all_blocks;
  return command.lba < first ? first - command.lba < command.blocks() : command.lba - first < count;
}

void sata_drive::add_rule(const drive_rule& rule) {
  const std::lock_guard hold(guard_);
  if (rule.times > 0) rules_.push_back(rule);
}

void sata_drive::release() {
  {
    const std::lock_guard hold(guard_);
    std::erase_if(rules_, [](const drive_rule& rule) { return rule.action == rule_action::hold; });
  }
  if (plugged()) bay_.load()->release();
}

void sata_drive::clear_rules() {
  {
    const std::lock_guard hold(guard_);
    rules_.clear();
  }
  release();
}

unsigned sata_drive::held() const { return plugged() ? bay_.load()->held() : 0; }

uint64_t sata_drive::rules_applied() const {
  const std::lock_guard hold(guard_);
  return rules_applied_;
}

std::optional<drive_rule> sata_drive::apply_rule(rule_action action, const ata_command& command) {
  const auto found = std::ranges::find_if(rules_, [&](const drive_rule& rule) {
    return rule.action == action && rule.covers(command);
  });
  if (found == rules_.end()) return std::nullopt;
  const drive_rule rule = *found;
  rules_applied_++;
  if (found->times != always && --found->times == 0) rules_.erase(found);
  return rule;
}

std::optional<ata_outcome> sata_drive::planned_failure(const ata_command& command) {
  const std::optional<drive_rule> rule = apply_rule(rule_action::fail, command);
  if (!rule) return std::nullopt;
  return ata_outcome{
      .status = rule->status, .error = rule->error, .lba = std::max(command.lba, rule->first)};
}

void sata_drive::spoil_delivery(const ata_command& command, dma_buffer from_start,
                                uint32_t delivered) {
  if (delivered == 0 || command.brings_data()) return;
  const std::optional<drive_rule> rule = apply_rule(rule_action::wrong_byte, command);
  if (!rule) return;
  // In the first block that the rule covers.
  if (rule->first > command.lba) from_start.skip((rule->first - command.lba) * block_size());
  from_start.skip(random_() % std::min(delivered, block_size()));
  for (uint8_t& byte : from_start.next(1)) byte = ~byte;
}

void sata_drive::run_until_power_fails(const ata_command& command, dma_buffer& data) {
  {
    const std::lock_guard hold(guard_);
    data.stop_after(random_() % (data.size() / block_size() + 1) * block_size());
  }
  run(command, data);
}

void sata_drive::break_next_transfer(uint32_t interrupt) { transfer_fault_ = interrupt; }

nanoseconds sata_drive::receive(const ata_command& command) {
  const std::lock_guard hold(guard_);
  counts_[command.opcode]++;
  if (trace_.size() == trace_limit) trace_.pop_front();
  trace_.push_back({.time = now(),
                    .opcode = command.opcode,
                    .packet = command.packet[0],
                    .lba = command.lba,
                    .count = command.length()});
  if (apply_rule(rule_action::hold, command)) return until_released;
  const nanoseconds end = end_of(command);
  return end == until_chosen ? end : delayed(end);
}

nanoseconds sata_drive::end_of(const ata_command&) {
  if (latency_ == nanoseconds{}) return {};  // at once, without a look at the clock
  return now() + latency_ / 2 + latency_ * (random_() % 1024) / 1024;
}

nanoseconds sata_drive::delayed(nanoseconds end) const {
  return delay_ == nanoseconds{} ? end : std::max(end, now()) + delay_;
}

std::vector<received_command> sata_drive::trace() {
  const std::lock_guard hold(guard_);
  const std::deque<received_command> commands = std::exchange(trace_, {});
  return {commands.begin(), commands.end()};
}

block_ranges sata_drive::written_since(nanoseconds time) const {
  const std::lock_guard hold(guard_);
  block_ranges written;
  for (const received_command& command : trace_) {
    if (command.time >= time && std::ranges::count(ata_writes, command.opcode)) {
      written.add(command.lba, command.count);
    }
  }
  return written;
}

uint64_t sata_drive::received(uint8_t opcode) const {
  const std::lock_guard hold(guard_);
  return counts_[opcode];
}

}  // namespace host
